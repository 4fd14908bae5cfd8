"""Reference pictures as an encoder keeps them: initial lists (clause 8.2.4) and marking (clause 8.2.5)."""

TOP, BOTTOM, FRAME = 1, 2, 3


class Frame:
    def __init__(self, number):
        self.number = number  # frame_num
        self.long = None  # LongTermFrameIdx
        self.marks = 0  # fields that are references
        self.poc = {}  # by field
        self.seen = {}  # by field (FRAME: the frame): what its slices refer to
        self.exists = True  # False: stands for a frame left out


def order_count(frame):
    return min(frame.poc.values())


class References:
    def __init__(self, limit, max_frame_num):
        self.limit, self.max_frame_num = limit, max_frame_num
        self.frames = []  # newest first
        self.long_limit = 0  # MaxLongTermFrameIdx + 1

    def short(self):
        return [f for f in self.frames if f.marks and f.long is None]

    def long(self):
        return sorted((f for f in self.frames if f.marks and f.long is not None), key=lambda f: f.long)

    def wrapped(self, frame, current):
        return frame.number - (self.max_frame_num if frame.number > current else 0)

    def lists(self, kind, structure, frame_num, poc, current=None):
        """Both initial lists of (frame, structure)."""
        by_number = sorted(self.short(), key=lambda f: -self.wrapped(f, frame_num))
        if kind == "P":
            orders = [by_number]
        else:
            own = lambda f: f is current or order_count(f) < poc
            before = sorted((f for f in self.short() if own(f)), key=order_count, reverse=True)
            after = sorted((f for f in self.short() if not own(f)), key=order_count)
            orders = [before + after, after + before]
        lists = []
        for order in orders:
            entries = []
            for group in (order, self.long()):
                if structure == FRAME:
                    entries += [(f, FRAME) for f in group if f.marks == FRAME]
                else:
                    entries += self.alternate(group, structure)
            lists.append(entries)
        if len(lists) == 2 and len(lists[0]) > 1 and lists[0] == lists[1]:
            lists[1] = [lists[1][1], lists[1][0]] + lists[1][2:]
        return lists

    @staticmethod
    def alternate(frames, structure):
        same = [(f, structure) for f in frames if f.marks & structure]
        other = [(f, FRAME - structure) for f in frames if f.marks & (FRAME - structure)]
        entries = []
        while same and other:
            entries.append(same.pop(0))
            same, other = other, same
        return entries + same + other

    def number_of(self, entry, structure, frame_num):
        """PicNum or LongTermPicNum of a list entry, and whether it is a long-term one."""
        frame, parity = entry
        number = self.wrapped(frame, frame_num) if frame.long is None else frame.long
        if structure != FRAME:
            number = 2 * number + (parity == structure)
        return number, frame.long is not None

    def leave_out(self, number):
        """A frame_num that no picture has."""
        self.slide()
        frame = Frame(number)
        frame.exists = False
        frame.poc[FRAME] = -1
        self.add(frame, FRAME)

    def slide(self, current=None):
        """The oldest short-term frame goes when there is no room for another."""
        if sum(f.marks > 0 for f in self.frames if f is not current) < self.limit:
            return
        oldest = [f for f in self.short() if f is not current][-1]
        oldest.marks = 0

    def add(self, frame, structure):
        frame.marks |= structure
        if frame not in self.frames:
            self.frames.insert(0, frame)
        self.frames = [f for f in self.frames if f.marks]
