"""Paints what ground looks like at one's feet: a tile of dried soil that repeats in all directions.

Red is the light that reaches a place, less in cracks. Green is the grain, with its stones; 128 is the soil's own colour.
"""

import math
import random

from painting import write_png

SIZE = 512  # pixels


def waves(cells, seed):
    """Smooth noise from -1 to 1 that repeats with the tile."""
    chance = random.Random(seed)
    values = [[chance.uniform(-1, 1) for _ in range(cells)] for _ in range(cells)]

    def value(x, y):
        column, row = (place * cells / SIZE for place in (x, y))
        s, t = (u * u * (3 - 2 * u) for u in (column % 1, row % 1))
        left, right, low, high = (math.floor(k) % cells for k in (column, column + 1, row, row + 1))
        near = values[low][left] * (1 - s) + values[low][right] * s
        return near * (1 - t) + (values[high][left] * (1 - s) + values[high][right] * s) * t

    return value


def plates(cells, seed, width, bend):
    """For each pixel how deep it lies in a crack so wide, from 0 to 1, and the tone of its plate of dried mud."""
    chance, cell = random.Random(seed), SIZE / cells
    bends = waves(24, seed + 1), waves(24, seed + 2)
    middles = {(i, j): ((i + chance.uniform(0.12, 0.88)) * cell, (j + chance.uniform(0.12, 0.88)) * cell,
                        chance.uniform(-1, 1)) for j in range(cells) for i in range(cells)}
    around = {}  # the middles near each cell, those beyond the tile's edge moved there
    for i, j in ((i, j) for j in range(-1, cells + 1) for i in range(-1, cells + 1)):
        around[i, j] = [(x + (a - a % cells) * cell, y + (b - b % cells) * cell, tone)
                        for a in (i - 1, i, i + 1) for b in (j - 1, j, j + 1)
                        for x, y, tone in [middles[a % cells, b % cells]]]

    def pixel(x, y):
        x, y = x + bend * bends[0](x, y), y + bend * bends[1](x, y)
        (ax, ay, tone), (bx, by, _) = sorted(around[math.floor(x / cell), math.floor(y / cell)],
                                             key=lambda m: (m[0] - x) ** 2 + (m[1] - y) ** 2)[:2]
        edge = abs((x - (ax + bx) / 2) * (bx - ax) + (y - (ay + by) / 2) * (by - ay)) / math.dist((ax, ay), (bx, by))
        return max(0, 1 - edge / width), tone

    return [[pixel(x, y) for x in range(SIZE)] for y in range(SIZE)]


def stones(count, seed):
    """Pebbles lit from one side, with their shade, by pixel."""
    chance, lit = random.Random(seed), {}
    for _ in range(count):
        x, y, radius = chance.uniform(0, SIZE), chance.uniform(0, SIZE), chance.choice((1.2, 1.5, 2, 2.6, 3.6, 5))
        tone, reach = chance.uniform(-0.3, 0.55), int(radius + 2)
        for b in range(-reach, reach + 1):
            for a in range(-reach, reach + 1):
                far, where = math.hypot(a, b * 1.25), (int(x + a) % SIZE, int(y + b) % SIZE)
                if far < radius:
                    lit[where] = tone - 0.3 * (a + b) / radius
                elif far < radius + 1.3 and a + b > 0:
                    lit[where] = -0.55
    return lit


def write_soil(path):
    wide, narrow, pebbles = plates(9, 1, 2.6, 7), plates(24, 9, 1.3, 3), stones(420, 5)
    grains = [(waves(cells, cells), share) for cells, share in ((64, 0.165), (128, 0.165), (256, 0.14))]

    def pixel(x, y):
        (crack, tone), (fissure, _) = wide[y][x], narrow[y][x]
        grain = pebbles.get((x, y)) or sum(share * grain(x, y) for grain, share in grains) + 0.12 * tone
        # Few steps keep the file small.
        light = 255 * (1 - max(crack, 0.55 * fissure * (0.5 + 0.5 * tone)))
        return min(255, round(light / 24) * 24), min(255, max(0, round((128 + 100 * grain) / 12) * 12)), 0

    write_png(path, SIZE, (bytes(c for x in range(SIZE) for c in pixel(x, y)) for y in range(SIZE)))
