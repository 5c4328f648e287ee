"""Letters of signs and names, made of the fewest bars."""

from shapes import write

# Five dots wide and seven tall, each row a number.
LETTERS = {"A": (14, 17, 17, 31, 17, 17, 17), "B": (30, 17, 17, 30, 17, 17, 30), "C": (14, 17, 16, 16, 16, 17, 14),
           "D": (30, 17, 17, 17, 17, 17, 30), "E": (31, 16, 16, 30, 16, 16, 31), "F": (31, 16, 16, 30, 16, 16, 16),
           "G": (14, 17, 16, 23, 17, 17, 15), "H": (17, 17, 17, 31, 17, 17, 17), "I": (14, 4, 4, 4, 4, 4, 14),
           "K": (17, 18, 20, 24, 20, 18, 17), "L": (16, 16, 16, 16, 16, 16, 31), "M": (17, 27, 21, 21, 17, 17, 17),
           "N": (17, 25, 21, 19, 17, 17, 17), "O": (14, 17, 17, 17, 17, 17, 14), "P": (30, 17, 17, 30, 16, 16, 16),
           "R": (30, 17, 17, 30, 20, 18, 17), "S": (15, 16, 16, 14, 1, 1, 30), "T": (31, 4, 4, 4, 4, 4, 4),
           "U": (17, 17, 17, 17, 17, 17, 14), "V": (17, 17, 17, 17, 17, 10, 4), "W": (17, 17, 17, 21, 21, 21, 10),
           "Y": (17, 17, 10, 4, 4, 4, 4), "7": (31, 1, 2, 4, 4, 4, 4), " ": (0,) * 7}


def bars(text):
    """Each bar of a line of text as its left, low, right and high edge in dots, from the line's lower left corner."""
    for k, letter in enumerate(text):
        begun = {}  # bars that the row above ended with, and the row that they begin in
        for row, dots in enumerate((*LETTERS[letter], 0)):
            edges = [column for column in range(6) if (dots << 1 >> column & 1) != (dots << 1 >> column + 1 & 1)]
            ends = {(5 - right, 5 - left) for left, right in zip(edges[::2], edges[1::2])}
            for left, right in sorted(begun.keys() - ends):
                yield 6 * k + left, 7 - row, 6 * k + right, 7 - begun.pop((left, right))
            begun |= {bar: row for bar in ends - begun.keys()}


def write_lettering(path, lines, size, thick, paint, stretch=1.0, bold=0.04, along_z=False):
    """Lines of text, painted on both sides of something so thick; they stand on the middle of its foot. The size is that of
    a letter in metres, the stretch its width against that; bold ones have upright strokes wider by that share."""
    sides, dot = [], size / 7
    for side in (-1, 1):
        points, triangles = [], []
        for row, line in enumerate(reversed(lines)):
            for left, low, right, high in bars(line):
                # Neighbours overlap a little, or the wall would show between them.
                a, b = (side * (edge + 0.5 - 3 * len(line)) * dot * stretch for edge in (left - bold / 2, right + bold / 2))
                low, high = ((edge + 9 * row) * dot for edge in (low - 0.02, high + 0.02))
                first, out = len(points), side * thick / 2
                corners = (a, low, out), (b, low, out), (b, high, out), (a, high, out)
                points += [(z, y, -x) for x, y, z in corners] if along_z else corners
                triangles += [(first, first + 1, first + 2), (first, first + 2, first + 3)]
        sides.append((points, [(side, 0, 0) if along_z else (0, 0, side)] * len(points), triangles, paint))
    write(path, sides)
