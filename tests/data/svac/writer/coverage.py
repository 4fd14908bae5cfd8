"""What the streams written by this process have reached, so that a search can show that it proved something."""
import collections

seen = collections.defaultdict(set)

# Of the 332 contexts, 15 belong to no bin.
WANTED = {
    "run-level code": 19 * 58, "end of block": 19, "escape": 19, "scan position": 160, "pattern code": 2 * 64 + 3 * 16,
    "arithmetic pattern": 64, "context": 317, "qp": 56, "luma mode": 2 * 8, "chroma mode": 7, "luma phase": 16,
    "chroma phase": 64, "reference": 2 + 4 + 4, "neighbours": 16, "filtered": 2 * 3, "background": 4,
    "slice": 2 * 3 * 2 * 2 * 2,
}


def note(what, which):
    seen[what].add(which)


def report():
    """Prints the counts, and says whether all was reached."""
    for what, wanted in WANTED.items():
        print(f"{what}: {len(seen[what])} of {wanted}")
    return all(len(seen[what]) >= wanted for what, wanted in WANTED.items())
