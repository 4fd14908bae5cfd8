"""Writes an H.264 stream of random syntax, for what no common encoder makes.

    random_stream.py SEED OUT.264 [NAME=VALUE...]

Values that are not given are drawn: fields, cabac, transform8, b, weighted, poc_type, refs, constrained_intra, scaling,
slices, marking, width, height, pictures, direct_8x8_inference. Off unless given: gaps; unannounced, which leaves out
how far pictures are reordered; redundant, which puts spare copies of slices into the stream (2) or, for a decoder that
can't do with them, just leaves their place (1); watermark, which hides a record in the first picture, in its chroma (1)
or in its modes (2). The pictures are noise; equality with another decoder is what counts.
"""
import random
import sys

import codes
from macroblock import MacroblockWriter
from references import BOTTOM, FRAME, TOP, References, Frame, order_count


class Settings:
    """What the parameter sets say."""

    def __init__(self, rng, given):
        draw = {
            "fields": rng.random() < 0.4, "cabac": rng.random() < 0.6, "transform8": rng.random() < 0.5,
            "b": rng.random() < 0.7, "weighted": rng.randrange(3), "poc_type": rng.choice((0, 0, 1, 2)),
            "refs": rng.randint(1, 5), "constrained_intra": rng.random() < 0.3, "scaling": rng.random() < 0.3,
            "slices": rng.randint(1, 4), "marking": rng.random() < 0.5, "width": rng.randint(4, 6),
            "height": rng.choice((4, 6)), "pictures": 10, "direct_8x8_inference": rng.random() < 0.6,
            "redundant": 0, "gaps": 0, "unannounced": 0, "watermark": 0,
        }
        draw.update(given)
        self.__dict__.update(draw)
        self.b = self.b and self.poc_type != 2 and not self.gaps
        self.direct_8x8_inference = self.direct_8x8_inference or self.fields
        self.high = self.transform8 or self.scaling
        self.profile = 100 if self.high else 77
        self.level_budget = 150 if self.scaling else 300
        self.long_levels = self.high and not self.scaling  # other profiles have no codes for them
        self.log2_frame_num = 4
        self.log2_poc = rng.choice((5, 8))
        self.chroma_offsets = [rng.randint(-12, 12) for _ in range(2)] if self.high else [rng.randint(-12, 12)] * 2
        self.cycle = [rng.randint(1, 4) for _ in range(rng.randrange(1, 4))]
        self.non_ref_offset = -1


def write_scaling(bits, rng, count):
    """Lists that are absent, the default, cut short or whole."""
    for i in range(count):
        present = rng.random() < 0.6
        bits.u(1, present)
        if not present:
            continue
        last = 8
        if rng.random() < 0.15:
            bits.se(-8)
            continue
        stop = rng.choice((4, 16, 64))
        for k in range(16 if i < 6 else 64):
            if k == stop:
                bits.se(-last)
                break
            value = rng.randint(6, 30)
            bits.se(value - last)
            last = value


def sequence_set(s, rng):
    b = codes.Bits()
    b.u(8, s.profile)
    b.u(8, 0)
    b.u(8, 30)
    b.ue(0)
    if s.high:
        for value in (1, 0, 0):
            b.ue(value)
        b.u(1, 0)
        matrix = s.scaling and rng.random() < 0.7
        b.u(1, matrix)
        if matrix:
            write_scaling(b, rng, 8)
    b.ue(s.log2_frame_num - 4)
    b.ue(s.poc_type)
    if s.poc_type == 0:
        b.ue(s.log2_poc - 4)
    if s.poc_type == 1:
        b.u(1, 0)
        b.se(s.non_ref_offset)
        b.se(1)  # bottom field behind its top field
        b.ue(len(s.cycle))
        for offset in s.cycle:
            b.se(offset)
    b.ue(s.refs)
    b.u(1, s.gaps)
    b.ue(s.width - 1)
    b.ue((s.height // 2 if s.fields else s.height) - 1)
    b.u(1, not s.fields)
    if s.fields:
        b.u(1, 0)
    b.u(1, s.direct_8x8_inference)
    b.u(1, 0)
    b.u(1, not s.unannounced)  # VUI: only how far pictures are reordered
    if not s.unannounced:
        b.u(8, 0)
        b.u(1, 1)
        b.u(1, 1)
        for value in (0, 0, 10, 10, 3 if s.b else 0, 16):
            b.ue(value)
    return codes.nal_unit(3, 7, b.payload())


def picture_set(s, rng):
    b = codes.Bits()
    b.ue(0)
    b.ue(0)
    b.u(1, s.cabac)
    b.u(1, 0)
    b.ue(0)
    b.ue(0)
    b.ue(0)
    b.u(1, s.weighted > 0)
    b.u(2, s.weighted)
    b.se(0)
    b.se(0)
    b.se(s.chroma_offsets[0])
    b.u(1, 1)
    b.u(1, s.constrained_intra)
    b.u(1, s.redundant > 0)
    if s.high:
        b.u(1, s.transform8)
        matrix = s.scaling and rng.random() < 0.7
        b.u(1, matrix)
        if matrix:
            write_scaling(b, rng, 8 if s.transform8 else 6)
        b.se(s.chroma_offsets[1])
    return codes.nal_unit(3, 8, b.payload())


class Slice:
    pass


class StreamWriter:
    def __init__(self, seed, given):
        self.rng = random.Random(seed)
        self.s = Settings(self.rng, given)
        self.refs = References(self.s.refs, 1 << self.s.log2_frame_num)
        self.frame_num = 0
        self.prev_offset = 0
        self.prev_frame_num = 0
        self.first_place = 0  # where order counts began
        self.restarted = None  # the frame that began them, unless it was the first
        self.out = bytearray(sequence_set(self.s, self.rng) + picture_set(self.s, self.rng))

    def run(self):
        """Groups of a reference picture and the pictures shown before it."""
        shown = 0
        while shown < self.s.pictures:
            idr = shown == 0
            between = self.rng.randrange(3) if self.s.b and not idr else 0
            self.last_shown = between == 0  # nothing to come is shown before it
            self.write_picture(idr, shown + between, True)
            self.last_shown = False
            places = list(range(shown, shown + between))
            self.rng.shuffle(places)
            for place in places:
                self.write_picture(False, place, self.rng.random() < 0.5)
            shown += between + 1
        return bytes(self.out)

    def write_picture(self, idr, place, reference):
        s, rng = self.s, self.rng
        # Pictures without references to them can't follow each other in output order type 2.
        reference = reference or s.poc_type == 2
        frame = Frame(0 if idr else self.frame_num)
        if idr:
            self.refs.frames = []
        if s.redundant:
            self.out += codes.nal_unit(0, 9, b"\xf0")
        structures = (TOP, BOTTOM) if s.fields else (FRAME,)
        for structure in structures:
            field_idr = idr and structure != BOTTOM
            poc = 2 * (place - self.first_place) + (structure == BOTTOM)
            frame.poc[structure] = poc
            marking = self.plan_marking(frame, structure, field_idr, place) if reference else None
            self.write_structure(frame, structure, field_idr, poc, reference, marking)
            if reference:
                self.mark(frame, structure, field_idr, marking)
            if marking == [(5,)]:
                self.first_place = place
                self.prev_offset = self.prev_frame_num = frame.number = frame.poc[structure] = 0
                self.restarted = frame
        if not reference:
            return
        self.frame_num = (frame.number + 1) % (1 << s.log2_frame_num)
        if s.gaps and rng.random() < 0.4 and self.refs.short():
            for _ in range(rng.randrange(min(3, s.refs))):
                self.refs.leave_out(self.frame_num)
                self.frame_num = (self.frame_num + 1) % (1 << s.log2_frame_num)

    # --- marking

    def plan_marking(self, frame, structure, idr, place):
        """Operations that leave room for the picture, or None for the sliding window."""
        s, rng = self.s, self.rng
        if idr:
            # ffmpeg 5 loses a first field that begins as a long-term reference.
            return {"long": s.marking and not s.fields and rng.random() < 0.3}
        if structure == BOTTOM and frame.long is not None:
            return [(6, frame.long)]
        if not s.marking or (rng.random() < 0.4 and self.refs.short()):
            return None
        # Everything restarts, far enough from the first picture for the fall of the order count to show it.
        if self.last_shown and structure == FRAME and not self.first_place and place > 11 and rng.random() < 0.4:
            return [(5,)]
        operations = []
        others = lambda: [f for f in self.refs.frames if f.marks and f is not frame]
        drop = lambda f: operations.append((2 if f.long is not None else 1, f))
        if rng.random() < 0.5 and self.refs.short() and s.refs > 1:
            if not self.refs.long_limit:
                operations.append((4, s.refs - 1))
            candidates = [f for f in self.refs.short() if f is not frame]
            if candidates:
                target = rng.choice(candidates)
                index = rng.randrange(self.refs.long_limit or s.refs - 1)
                operations.append((3, target, index))
        gone = {id(o[1]) for o in operations if o[0] in (1, 2)}
        taken = {o[2] for o in operations if o[0] == 3}
        moved = {id(o[1]) for o in operations if o[0] == 3}
        left = [f for f in others() if id(f) not in gone and (id(f) in moved or f.long is None or f.long not in taken)]
        free = [f for f in left if id(f) not in moved]
        need = len(left) + (structure != BOTTOM) - s.refs if structure != BOTTOM else 0
        rng.shuffle(free)
        if structure == FRAME and self.refs.long_limit and not taken and rng.random() < 0.3:
            index = rng.randrange(self.refs.long_limit)
            held = [f for f in left if f.long == index]
            free = [f for f in free if f not in held]
            need -= len(held)
            operations.append((6, index))
        while need > 0 or (free and rng.random() < 0.15):
            if not free:
                return None
            drop(free.pop())
            need -= 1
        return operations

    def numbers(self, target, structure, frame_num):
        """The picture numbers of a frame's marked fields, the current parity first."""
        if structure == FRAME:
            return [self.refs.number_of((target, FRAME), FRAME, frame_num)[0]]
        return [self.refs.number_of((target, p), structure, frame_num)[0]
                for p in (structure, FRAME - structure) if target.marks & p]

    def write_marking(self, b, frame, structure, idr, marking):
        if idr:
            b.u(1, 0)
            b.u(1, marking["long"])
            return
        b.u(1, marking is not None)
        if marking is None:
            return
        current = frame.number if structure == FRAME else 2 * frame.number + 1
        for operation in marking:
            kind = operation[0]
            if kind in (1, 2, 3):
                for number in self.numbers(operation[1], structure, frame.number):
                    b.ue(kind)
                    b.ue(number if kind == 2 else current - number - 1)
                    if kind == 3:
                        b.ue(operation[2])
            else:
                b.ue(kind)
                if kind != 5:
                    b.ue(operation[1])
        b.ue(0)

    def mark(self, frame, structure, idr, marking):
        refs = self.refs
        if idr:
            frame.long = 0 if marking["long"] else None
            refs.long_limit = int(marking["long"])
        elif marking is None:
            if structure != BOTTOM:
                refs.slide(frame)
        else:
            for operation in marking:
                kind = operation[0]
                if kind in (1, 2):
                    operation[1].marks = 0
                elif kind == 3:
                    for f in refs.frames:
                        if f.long == operation[2] and f is not operation[1]:
                            f.marks = 0
                    operation[1].long = operation[2]
                elif kind == 4:
                    refs.long_limit = operation[1]
                elif kind == 5:
                    refs.frames = []
                    refs.long_limit = 0
                elif frame.long is None:
                    for f in refs.frames:
                        if f.long == operation[1]:
                            f.marks = 0
                    frame.long = operation[1]
        refs.add(frame, structure)

    # --- slices

    def write_structure(self, frame, structure, idr, poc, reference, marking):
        s, rng = self.s, self.rng
        rows = s.height // 2 if s.fields else s.height
        total = rows * s.width
        starts = [0] + sorted(rng.sample(range(1, total), s.slices - 1))
        picture = {}
        kinds = set()
        frame.seen[structure] = []
        for index, (start, end) in enumerate(zip(starts, starts[1:] + [total])):
            slice_ = self.make_slice(frame, structure, idr, poc, index)
            slice_.behind_b = "B" in kinds
            kinds.add(slice_.type)
            b = codes.Bits()
            self.write_header(b, slice_, start, frame, structure, idr, poc, reference, marking)
            cabac = None
            if s.cabac:
                b.align("1")
                contexts = codes.CONTEXTS_I if slice_.type == "I" else codes.CONTEXTS_PB[slice_.cabac_init]
                cabac = codes.Cabac(b, contexts, slice_.qp)
            writer = MacroblockWriter(rng, slice_, picture, b, cabac)
            for at in range(start, end):
                writer.write(writer.make(at % s.width, at // s.width), at == end - 1)
            self.out += codes.nal_unit(2 if reference else 0, 5 if idr else 1, b.payload())
            if s.redundant == 2:
                b = codes.Bits()
                state = rng.getstate()
                self.write_header(b, slice_, start, frame, structure, idr, poc, reference, marking, copy=1)
                rng.setstate(state)
                b.put("0110" * 10)
                self.out += codes.nal_unit(2 if reference else 0, 5 if idr else 1, b.payload())

    def make_slice(self, frame, structure, idr, poc, index):
        s, rng = self.s, self.rng
        slice_ = Slice()
        slice_.id, slice_.sps, slice_.pps = index, s, s
        slice_.field = structure != FRAME
        slice_.qp = rng.randint(10, 40)
        slice_.cabac_init = rng.randrange(3)
        slice_.active = [0, 0]
        slice_.mark = None
        if idr and s.watermark:
            payload = b"sign" if s.watermark == 1 else b"yes"
            slice_.mark = list(b"ZWMI" + bytes([len(payload), 0]) + payload + bytes(200))
            slice_.mark_modes = s.watermark == 2
        slice_.lists = []
        slice_.spatial = 1
        lists = {kind: self.refs.lists(kind, structure, frame.number, poc, frame) for kind in "PB"}
        kinds = ["I"]
        if any(f.exists for f, _ in lists["P"][0]):
            # ffmpeg 5 orders the lists of B slices by the count that a restarting frame had before.
            kinds += ["P"] * 4 + ["B"] * 6 * (s.b and self.restarted not in self.refs.short())
        slice_.type = "I" if idr else rng.choice(kinds)
        if slice_.type == "I":
            return slice_
        slice_.changes = []
        for which, entries in enumerate(lists[slice_.type]):
            count = rng.randint(1, len(entries))
            real = [e for e in entries if e[0].exists]
            changes = [rng.choice(real) for _ in range(rng.randint(1, count))] if rng.random() < 0.3 else []
            if not changes and not entries[0][0].exists:
                changes = [rng.choice(real)]
            for place, entry in enumerate(changes):
                rest = [e for e in entries[place:] if e != entry]
                entries = entries[:place] + [entry] + rest
            slice_.changes.append(changes)
            slice_.active[which] = count
            slice_.lists.append(entries[:count])
        if slice_.type == "B":
            # Temporal prediction needs the pictures that the co-located one refers to. ffmpeg 5 remembers the lists of
            # one slice only.
            col, parity = slice_.lists[1][0]
            if col is frame:
                # ffmpeg 5 doesn't find the motion of a first field when the second one's is derived from it.
                return self.make_slice(frame, structure, idr, poc, index)
            lists = col.seen[parity]
            known = len(lists) == 1 and {entry for part in lists[0] for entry in part} <= set(slice_.lists[0])
            slice_.spatial = int(not known or rng.random() < 0.4)
        if slice_.lists not in frame.seen[structure]:
            frame.seen[structure].append(slice_.lists)
        return slice_

    def write_header(self, b, slice_, start, frame, structure, idr, poc, reference, marking, copy=0):
        s, rng = self.s, self.rng
        b.ue(start)
        b.ue({"P": 0, "B": 1, "I": 2}[slice_.type])
        b.ue(0)
        b.u(s.log2_frame_num, frame.number)
        if s.fields:
            b.u(1, 1)
            b.u(1, structure == BOTTOM)
        if idr:
            b.ue(0)
        if s.poc_type == 0:
            b.u(s.log2_poc, poc % (1 << s.log2_poc))
        elif s.poc_type == 1:
            b.se(poc - self.expected_order(frame, structure, idr, reference))
        if s.redundant:
            b.ue(copy)
        if slice_.type == "B":
            b.u(1, slice_.spatial)
        if slice_.type != "I":
            self.write_lists(b, slice_, frame, structure)
            if s.weighted and (slice_.type == "P" or s.weighted == 1):
                self.write_weights(b, slice_)
        if reference:
            self.write_marking(b, frame, structure, idr, marking)
        if s.cabac and slice_.type != "I":
            b.ue(slice_.cabac_init)
        b.se(slice_.qp - 26)
        # What ffmpeg 5 gets wrong: the corner sample of chroma in fields that are filtered within slices only, and the
        # border between a P slice and an earlier B slice, where it compares list 0 alone.
        modes = [1] + [2] * (not s.fields) + [0, 0, 0] * (not (slice_.type == "P" and slice_.behind_b))
        deblocking = rng.choice(modes)
        b.ue(deblocking)
        if deblocking != 1:
            b.se(rng.randint(-6, 6))
            b.se(rng.randint(-6, 6))

    def expected_order(self, frame, structure, idr, reference):
        """expectedPicOrderCnt of type 1, with what the sequence set adds to it."""
        s = self.s
        if structure != BOTTOM and not getattr(frame, "offset", None):
            offset = 0 if idr else self.prev_offset + (frame.number < self.prev_frame_num) * (1 << s.log2_frame_num)
            frame.offset = (offset,)
            self.prev_offset, self.prev_frame_num = offset, frame.number
        count = frame.offset[0] + frame.number - (not reference and frame.offset[0] + frame.number > 0)
        expected = 0
        if count > 0:
            cycles, rest = divmod(count - 1, len(s.cycle))
            expected = cycles * sum(s.cycle) + sum(s.cycle[:rest + 1])
        expected += 0 if reference else s.non_ref_offset
        return expected + (structure == BOTTOM)

    def write_lists(self, b, slice_, frame, structure):
        count = len(slice_.lists)
        b.u(1, 1)
        for active in slice_.active[:count]:
            b.ue(active - 1)
        max_num = self.refs.max_frame_num << (structure != FRAME)
        for changes in slice_.changes:
            predicted = frame.number if structure == FRAME else 2 * frame.number + 1
            b.u(1, bool(changes))
            if not changes:
                continue
            for entry in changes:
                number, long_term = self.refs.number_of(entry, structure, frame.number)
                if long_term:
                    b.ue(2)
                    b.ue(number)
                    continue
                difference = (number - predicted) % max_num or max_num
                add = self.rng.random() < 0.5
                b.ue(int(add))
                b.ue((difference if add else max_num - difference or max_num) - 1)
                predicted = number
            b.ue(3)

    def write_weights(self, b, slice_):
        rng = self.rng
        denominators = [rng.randrange(7) for _ in range(2)]
        for value in denominators:
            b.ue(value)
        for active in slice_.active:
            for _ in range(active):
                for component, parts in ((0, 1), (1, 2)):
                    present = rng.random() < 0.6
                    b.u(1, present)
                    for _ in range(parts * present):
                        near = 1 << denominators[component]
                        b.se(rng.choice((rng.randint(-63, 63), min(near + rng.randint(-5, 5), 63))))
                        b.se(rng.choice((0, rng.randint(-20, 20), rng.randint(-128, 127))))


def main():
    given = dict(a.split("=") for a in sys.argv[3:])
    stream = StreamWriter(int(sys.argv[1]), {k: int(v) for k, v in given.items()}).run()
    open(sys.argv[2], "wb").write(stream)


if __name__ == "__main__":
    main()
