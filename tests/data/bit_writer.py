"""Bits as the writers of test streams put them down: text of 0 and 1."""
import re


class Bits:
    def __init__(self):
        self.parts = []
        self.size = 0

    def put(self, text):
        self.parts.append(text)
        self.size += len(text)

    def u(self, count, value):
        assert 0 <= value < 1 << count
        if count:
            self.put(format(value, f"0{count}b"))

    def ue(self, value, order=0):
        text = format(value + (1 << order), "b")
        self.put("0" * (len(text) - 1 - order) + text)

    def se(self, value):
        self.ue(signed_code(value))

    def align(self, bit):
        self.put(bit * (-self.size % 8))

    def payload(self):
        """With the stop bit behind what was put."""
        text = "".join(self.parts) + "1"
        text += "0" * (-len(text) % 8)
        return int(text, 2).to_bytes(len(text) // 8, "big")


def signed_code(value):
    return 2 * value - 1 if value > 0 else -2 * value


def escaped(data):
    """With the bytes that keep start codes out of a unit."""
    return re.sub(b"\0\0(?=[\0-\3])", b"\0\0\3", data)
