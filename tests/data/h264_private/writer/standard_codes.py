"""What the H.264 writer has already: bits, NAL units and CAVLC."""
import pathlib
import sys

sys.path.append(str(pathlib.Path(__file__).resolve().parents[2] / "avc/writer"))
from codes import Bits, nal_unit, write_level_block  # noqa: E402, F401
