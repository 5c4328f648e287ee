"""Makes the shapes of cliffs, dykes, heaps, towers and stacked freight. They fill the boxes that stop mechs and shots, so
that what looks like cover is cover."""

import math
import random

from shapes import Clutter, cross, faceted, facing, facing_out, smooth, unit, write


GREY_LINE = (0.5, 0.52, 0.52)
CORRUGATED = 0.875  # the roughness to which the renderer gives upright ribs


def split(mesh, height):
    """What of a mesh lies below a height, and what above it."""
    points, normals, triangles = mesh
    halves = []
    for side in (-1, 1):
        corners, facings, faces, known = [], [], [], {}

        def corner(a, b):
            """A point of the mesh, or the one between two where they pass the height."""
            ends = min(a, b), max(a, b)
            if ends not in known:
                known[ends] = len(corners)
                t = 0 if a == b else (height - points[a][1]) / (points[b][1] - points[a][1])
                corners.append(tuple(p + (q - p) * t for p, q in zip(points[a], points[b])))
                facings.append(unit([p + (q - p) * t for p, q in zip(normals[a], normals[b])]))
            return known[ends]

        for triangle in triangles:
            kept = []
            for a, b in zip(triangle, triangle[1:] + triangle[:1]):
                above, after = ((points[k][1] - height) * side for k in (a, b))
                if above >= 0:
                    kept.append(corner(a, a))
                if above * after < 0:
                    kept.append(corner(a, b))
            faces += [(kept[0], kept[k], kept[k + 1]) for k in range(1, len(kept) - 1)]
        halves.append((corners, facings, faces))
    return halves


def with_line(meshes, height):
    """The same with the grey line that the sea left from 9.2 to 10 m, for a shape so high in metres."""
    parts = []
    for mesh in meshes:
        below, rest = split(mesh, 9.2 / height - 0.5)
        line, above = split(rest, 10 / height - 0.5)
        parts += [below, above, (*line, (GREY_LINE, 0.95))]
    return [part for part in parts if part[2]]


def cliff_outline(width, depth, chance):
    """The edge of a rock from above, in metres: blocks with clefts between them. Each point has its place, the way in from
    there, a metre long, and the number of its block."""
    corner = min(3.5, 0.2 * min(width, depth))
    around = 2 * (width + depth) - (8 - 2 * math.pi) * corner

    def edge(way):
        """A point of the box's edge, whose corners are round, and the way in."""
        for turn, long, wide in ((0, width, depth), (1, depth, width), (2, width, depth), (3, depth, width)):
            straight = long - 2 * corner
            if turn == 3 or way < straight + corner * math.pi / 2:
                break
            way -= straight + corner * math.pi / 2
        angle = max(0, way - straight) / corner
        x, z = min(way, straight) - straight / 2 + math.sin(angle) * corner, wide / 2 - (1 - math.cos(angle)) * corner
        point = x, z, -math.sin(angle), -math.cos(angle)
        for _ in range(turn):
            point = point[1], -point[0], point[3], -point[2]
        return point

    outline, way, block = [], chance.uniform(0, 5), 0
    end = way + around - 4
    while way < end:
        long = min(end + 4 - way, chance.uniform(0.5, 1.5) * min(17, 5 + 0.022 * around))
        for share in (0, 0.5, 1) if long > 9 else (0, 1):
            outline.append((*edge((way + share * (long - 1)) % around), block))
        way, block = way + long, block + 1
    return outline


def crag(width, height, depth):
    """A rock for a box of that size: worn layers of stone, each with a ledge on it, under an uneven top. Ledges and clefts are
    shallow up to where mechs shoot, or shots would stop in the air."""
    chance = random.Random(f"{width} {height} {depth}")
    outline, points = cliff_outline(width, depth, chance), []
    count, blocks = len(outline), outline[-1][-1] + 1
    own = [chance.uniform(0, 0.8) for _ in range(blocks)]
    dip = chance.uniform(-0.015, 0.015), chance.uniform(-0.015, 0.015)  # the layers aren't level

    def ring(levels, insets, rough=0.25):
        """A row of points: the height and the depth within the box of each block."""
        for x, z, across, along, block in outline:
            level = levels[block] + chance.uniform(-rough, rough)
            inset = min(1.5 + 0.25 * max(0, level - 16), own[block] + insets[block] + chance.uniform(-rough, rough))
            level += (x * dip[0] + z * dip[1]) * min(1, max(0, level / 8))
            points.append((x + across * inset, level, z + along * inset))

    ring([-1] * blocks, [-2] * blocks)
    ring([chance.uniform(0.6, 2) for _ in range(blocks)], [-0.2] * blocks)
    layers, thick = max(1, round(height / 6)), height / max(1, round(height / 6))
    for layer in range(1, layers):
        level, most = thick * (layer + chance.uniform(-0.15, 0.15)), 1.1 + 0.15 * max(0, thick * layer - 14)
        levels = [level + thick * chance.uniform(-0.2, 0.2) for _ in range(blocks)]
        ledges = [most * chance.choice((0.1, 0.6, 0.9, 1.2)) for _ in range(blocks)]
        ring([level - chance.uniform(0.5, 1) for level in levels], [0.6 * (most - 1.1)] * blocks)
        ring(levels, [0.6 * (most - 1.1) + ledge for ledge in ledges])
    high = max(0, height - 14)
    ring([height - chance.uniform(-0.3, 0.3 + 0.18 * high) for _ in range(blocks)], [0.08 * high] * blocks)
    sides, rise = len(points) // count, min(5, 0.04 * min(width, depth) + 1)
    for share, up in ((0.9, 0.35), (0.62, 0.8), (0.3, 1)):
        points += [(x * share, height + rise * (up + chance.uniform(-0.3, 0.3)), z * share) for x, z, *_ in outline]
    points.append((0, height + rise, 0))
    triangles = []
    for row in range(sides + 2):
        for k in range(count):
            low, after = row * count + k, row * count + (k + 1) % count
            triangles += [(low, after, after + count), (low, after + count, low + count)]
    last = (sides + 2) * count
    triangles += [(last + k, last + (k + 1) % count, last + count) for k in range(count)]
    points = [(x / width, y / height - 0.5, z / depth) for x, y, z in points]
    # Wind and birds have rounded the top.
    first = (sides - 1) * count
    top, above = [tuple(c - first for c in t) for t in triangles if min(t) >= first], points[first:]
    return [faceted(points, [t for t in triangles if min(t) < first]), (above, smooth(above, top), top)]


def dyke(seed, sections=26):
    """A wall of earth along z with washed-out sides, 14 m tall; the second lies along x."""
    chance = random.Random(77)
    wash = [[chance.uniform(-0.05, 0.05) for _ in range(4)] for _ in range(sections + 1)]
    rows = ((-0.5, 0.86), (-0.3, 0.62), (0.1, 0.5), (0.5, 0.33))
    points, triangles, count = [], [], 2 * len(rows)
    for s, washed in enumerate(wash):
        side = [(wide + out, height + (washed[2] * 0.7 if height == 0.5 else 0)) for (height, wide), out in zip(rows, washed)]
        points += [(x, y, s / sections - 0.5) for x, y in side] + [(-x, y, s / sections - 0.5) for x, y in reversed(side)]
    for s in range(sections):
        for k in range(count - 1):
            a, b = s * count + k, (s + 1) * count + k
            triangles += [(a, b + 1, b), (a, a + 1, b + 1)]
    last = sections * count
    triangles += [t for k in range(1, count - 1) for t in ((0, k + 1, k), (last, last + k, last + k + 1))]
    if seed == 1:
        points, triangles = [(z, y, x) for x, y, z in points], [(a, c, b) for a, b, c in triangles]
    return with_line([(points, smooth(points, triangles), triangles)], 14)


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
    for kind, shape, count in (("Dyke", dyke, 2), ("Heap", heap, 2), ("Tower", tower, 2), ("Tetrapods", tetrapods, 2)):
        for k in range(count):
            write(folder / f"{kind}{k + 1}.glb", shape(k))
