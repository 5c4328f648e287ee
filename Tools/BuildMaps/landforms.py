"""Makes the shapes of cliffs, dykes, heaps, towers and stacked freight. They fill the boxes that stop mechs and shots, so
that what looks like cover is cover."""

import math
import random

from shapes import Clutter, cross, faceted, facing, facing_out, smooth, unit, write


CORRUGATED = 0.875  # the roughness to which the renderer gives upright ribs


def cliff_outline(seed, corners=34):
    """The edge of a rock from above, nearly a square metre wide: columns that stand out and clefts between them."""
    chance, outline = random.Random(seed + 300), []
    for k in range(corners):
        angle = 2 * math.pi * (k + chance.uniform(-0.3, 0.3)) / corners
        x, z = math.sin(angle), math.cos(angle)
        reach = 0.5 / (abs(x) ** 9 + abs(z) ** 9) ** (1 / 9) * chance.uniform(0.955, 1.012)
        outline.append((x * reach, z * reach))
    return outline


def crag(seed):
    """A rock with upright sides and an uneven top that rises above its box."""
    outline, chance = cliff_outline(seed), random.Random(seed + 320)
    count, points = len(outline), []
    for height, size, rough in ((-0.5, 1.03, 0), (-0.36, 1, 0), (0.45, 1, 0.07), (0.56, 0.9, 0.09), (0.66, 0.66, 0.15),
                                (0.7, 0.36, 0.12)):
        points += [(x * size, height + chance.uniform(-rough, rough), z * size) for x, z in outline]
    points.append((0, 0.66, 0))
    triangles = []
    for row in range(5):
        for k in range(count):
            low, after = row * count + k, row * count + (k + 1) % count
            triangles += [(low, after, after + count), (low, after + count, low + count)]
    triangles += [(5 * count + k, 5 * count + (k + 1) % count, 6 * count) for k in range(count)]
    triangles = facing_out(points, triangles)
    # Wind and birds have rounded the top.
    top = [tuple(c - 2 * count for c in t) for t in triangles if min(t) >= 2 * count]
    above = points[2 * count:]
    return [faceted(points, [t for t in triangles if min(t) < 2 * count]), (above, smooth(above, top), top)]


def crag_line(seed):
    """A band around that rock's sides."""
    outline = [(x * 1.003, z * 1.003) for x, z in cliff_outline(seed)]
    points = [(x, height, z) for height in (-0.5, 0.5) for x, z in outline]
    count = len(outline)
    triangles = [t for k in range(count) for t in ((k, (k + 1) % count, (k + 1) % count + count),
                                                   (k, (k + 1) % count + count, k + count))]
    return [faceted(points, facing_out(points, triangles))]


def dyke(seed, low=-0.5, high=0.5, grown=0.0, sections=26):
    """A wall of earth along z with washed-out sides; the second lies along x. With other heights it is only a part."""
    chance = random.Random(77)
    wash = [[chance.uniform(-0.05, 0.05) for _ in range(3)] for _ in range(sections + 1)]
    rows = [h for h in (-0.5, -0.3, 0.1, 0.5) if low < h < high]
    rows = [low, *rows, high]

    def half(height, section):
        """How far the side reaches at a height."""
        steps = [(h, wide + wash[section][k % 3])
                 for k, (h, wide) in enumerate(((-0.5, 0.86), (-0.3, 0.62), (0.1, 0.5), (0.5, 0.33)))]
        for (a, wide), (b, narrow) in zip(steps, steps[1:]):
            if height <= b:
                return wide + (narrow - wide) * (height - a) / (b - a) + grown

    points, triangles = [], []
    count = 2 * len(rows)
    for s in range(sections + 1):
        along = (s / sections - 0.5) * (1 + grown / 10)
        sag = wash[s][2] * 0.7 if high == 0.5 else 0
        side = [(half(h, s), h + (sag if h == 0.5 else 0)) for h in rows]
        points += [(x, y, along) for x, y in side] + [(-x, y, along) for x, y in reversed(side)]
    for s in range(sections):
        for k in range(count - 1):
            if high != 0.5 and k == len(rows) - 1:
                continue  # the band is open above
            a, b = s * count + k, (s + 1) * count + k
            triangles += [(a, b + 1, b), (a, a + 1, b + 1)]
    last = sections * count
    triangles += [t for k in range(1, count - 1) for t in ((0, k + 1, k), (last, last + k, last + k + 1))]
    if seed == 1:
        points, triangles = [(z, y, x) for x, y, z in points], [(a, c, b) for a, b, c in triangles]
    return [faceted(points, triangles)]


def dyke_line(seed):
    """The line on a dyke 14 m tall, from 9.2 to 10 m."""
    return dyke(seed, 9.2 / 14 - 0.5, 10 / 14 - 0.5, 0.02)


def heap(seed, corners=16):
    """What was tipped here: steep at its foot, round on top."""
    chance, points = random.Random(seed + 400), []
    rows = ((-0.5, 1.16), (-0.2, 1.0), (0.2, 0.86), (0.5, 0.66), (0.72, 0.4), (0.83, 0.16))
    for height, size in rows:
        for k in range(corners):
            angle = 2 * math.pi * k / corners
            x, z = math.sin(angle), math.cos(angle)
            reach = 0.5 / (abs(x) ** 4 + abs(z) ** 4) ** 0.25 * size * chance.uniform(0.94, 1.05)
            points.append((x * reach, height, z * reach))
    points.append((0, 0.86, 0))
    triangles = []
    for row in range(len(rows) - 1):
        for k in range(corners):
            low, after = row * corners + k, row * corners + (k + 1) % corners
            triangles += [(low, after, after + corners), (low, after + corners, low + corners)]
    last = (len(rows) - 1) * corners
    triangles += [(last + k, last + (k + 1) % corners, len(points) - 1) for k in range(corners)]
    triangles = facing_out(points, triangles)
    return [(points, smooth(points, triangles), triangles)]


def tower(seed, sides=14):
    """A round post a metre wide; the second gets narrower towards its top."""
    top = 0.86 if seed == 1 else 1
    points = [(math.sin(2 * math.pi * k / sides) * size / 2, height, math.cos(2 * math.pi * k / sides) * size / 2)
              for height, size in ((-0.5, 1), (0.5, top)) for k in range(sides)]
    side = facing_out(points, [t for k in range(sides) for t in ((k, (k + 1) % sides, (k + 1) % sides + sides),
                                                                 (k, (k + 1) % sides + sides, k + sides))])
    normals = smooth(points, side)
    lid = [(x, y, z) for x, y, z in points[sides:]]
    cap = [(2 * sides, 2 * sides + k, 2 * sides + k + 1) for k in range(1, sides - 1)]
    if facing(points + lid, *cap[0])[1] < 0:
        cap = [(a, c, b) for a, b, c in cap]
    return [(points + lid, normals + [(0, 1, 0)] * sides, side + cap)]


def tetrapods(seed):
    """Blocks of four thick legs that break waves, tipped on a heap that fills its box."""
    chance, points, triangles = random.Random(seed + 700), [], []
    legs = ((0, 1, 0), (0.94, -0.33, 0), (-0.47, -0.33, 0.82), (-0.47, -0.33, -0.82))
    for k in range(15):
        layer = 0 if k < 9 else 1 if k < 14 else 2
        x, z = ((k % 3 - 1) * 0.31, (k // 3 - 1) * 0.31) if layer == 0 else (
            (chance.choice((-0.17, 0.17)), (k - 11) * 0.16) if layer == 1 else (0, 0))
        turn, tip = chance.uniform(0, 6.3), chance.uniform(-0.7, 0.7)
        for leg in legs:
            y, lx = leg[1] * math.cos(tip) - leg[0] * math.sin(tip), leg[1] * math.sin(tip) + leg[0] * math.cos(tip)
            axis = (lx * math.cos(turn) - leg[2] * math.sin(turn), y, lx * math.sin(turn) + leg[2] * math.cos(turn))
            side = unit(cross(axis, (0.3, 0.2, 0.9)))
            up, first = cross(axis, side), len(points)
            for far, thick in ((0, 0.075), (0.2, 0.05)):
                for corner in range(6):
                    a, b = (f(math.pi * corner / 3) * thick for f in (math.cos, math.sin))
                    points.append(tuple(middle + axis[c] * far + side[c] * a + up[c] * b
                                        for c, middle in enumerate((x, layer * 0.3 - 0.32, z))))
            triangles += [t for corner in range(6) for t in (
                (first + corner, first + (corner + 1) % 6, first + 6 + (corner + 1) % 6),
                (first + corner, first + 6 + (corner + 1) % 6, first + 6 + corner))]
            triangles += [(first + 6, first + 6 + corner, first + 7 + corner) for corner in range(1, 5)]
    # Their axes, sides and ups make a left-handed set or a right-handed one: all the same.
    a, b, c = triangles[0]
    if sum(n * (q - m) for n, q, m in zip(facing(points, a, b, c), points[a], (-0.31, -0.32, -0.31))) < 0:
        triangles = [(a, c, b) for a, b, c in triangles]
    return [faceted(points, triangles)]


# Paint of freight containers, as the sun has left it.
PAINTS = ((0.23, 0.085, 0.045), (0.075, 0.13, 0.19), (0.15, 0.165, 0.09), (0.26, 0.29, 0.3), (0.2, 0.06, 0.05),
          (0.36, 0.33, 0.27), (0.24, 0.17, 0.06))


def stack(seed, long, rows, levels, along_x=True):
    """Freight containers on and beside each other: a few paints, dark gaps, and none quite in line with the next."""
    chance, faces, base = random.Random(seed + 500), {}, Clutter(not along_x)
    base.box(0, 0, (1 - 0.3 / long / 6, 0.98, 1 - 0.25 / rows), -0.5)

    def face(paint, corners, out):
        points, triangles = faces.setdefault(paint, ([], []))
        first = len(points)
        if not along_x:
            corners, out = [(z, y, x) for x, y, z in corners], (out[2], out[1], out[0])
        points.extend(corners)
        turned = [(0, 1, 2), (0, 2, 3)]
        if sum(a * b for a, b in zip(facing(corners, 0, 1, 2), out)) < 0:
            turned = [(a, c, b) for a, b, c in turned]
        triangles.extend(tuple(first + corner for corner in t) for t in turned)

    for level in range(levels):
        low, high = (level + 0.03) / levels - 0.5, (level + 0.98) / levels - 0.5
        for k in range(long):
            left, right = (k + 0.012) / long - 0.5, (k + 0.988) / long - 0.5
            for side in (-1, 1):
                paint, z = chance.choice(PAINTS), side * (0.5 - chance.uniform(0, 0.06) / rows)
                face(paint, [(left, low, z), (right, low, z), (right, high, z), (left, high, z)], (0, 0, side))
                if level == levels - 1:
                    inner = side * (0.5 - 0.98 / rows)
                    face(paint, [(left, high, z), (right, high, z), (right, high, inner), (left, high, inner)],
                         (0, 1, 0))
            for row in range(1, rows - 1) if level == levels - 1 else ():
                near, far = (row + 0.03) / rows - 0.5, (row + 0.97) / rows - 0.5
                face(chance.choice(PAINTS),
                     [(left, high, near), (right, high, near), (right, high, far), (left, high, far)], (0, 1, 0))
        for row in range(rows):
            near, far = (row + 0.03) / rows - 0.5, (row + 0.97) / rows - 0.5
            for side in (-1, 1):
                x = side * (0.5 - chance.uniform(0, 0.02) / long)
                face(chance.choice(PAINTS), [(x, low, near), (x, low, far), (x, high, far), (x, high, near)],
                     (side, 0, 0))
    return [(*base.shape()[0], ((0.02, 0.02, 0.02), 0.9)),
            *((*faceted(points, triangles), (paint, CORRUGATED)) for paint, (points, triangles) in faces.items())]


def make_landforms(folder):
    for name, *size in (("High1", 5, 5, 6), ("High2", 5, 5, 6), ("High3", 5, 5, 6), ("Low1", 5, 5, 4),
                        ("Low2", 5, 5, 4), ("Long", 15, 5, 6, False), ("Freight1", 1, 3, 4, False), ("Freight2", 1, 3, 4)):
        write(folder / f"Stack{name}.glb", stack(len(name) + ord(name[-1]), *size))
    for kind, shape, count in (("Crag", crag, 3), ("CragLine", crag_line, 3), ("Dyke", dyke, 2),
                               ("DykeLine", dyke_line, 2), ("Heap", heap, 2), ("Tower", tower, 2), ("Tetrapods", tetrapods, 2)):
        for k in range(count):
            write(folder / f"{kind}{k + 1}.glb", shape(k))
