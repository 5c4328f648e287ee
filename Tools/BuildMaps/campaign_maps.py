#!/usr/bin/env python3
"""Writes the campaign's maps, Assets/Maps/*.scene.json: six places of the drained sea, most of them used twice.

Rules that the layouts keep, besides those of build_maps.py:
- Something to lean on stands within 60 m of the start.
- Wingmen walk 100, 200 and 300 m straight ahead of the start and hold there, so that line is always free.
- Whoever stands somewhere has his faction in brackets. Of several enemies only the first can use a claw.
- Each place has three boards, so that players can say where it happened.
"""

from pathlib import Path

from buildings import make_seawall
from harbour import CRANE_LEG, GAS_LEGS
from scene import BUILDINGS, IRON, shade
from seabed import (ASPHALT, BLEACHED, BLUE, BRICK, CONCRETE, DARK, EAST, GREEN, NORTH, OLIVE, PLASTER, RED, ROCK, RUST,
                    SILT, SOUTH, STEEL, STONE, TIMBER, WEST, WHITE, YELLOW, Seabed)

MAPS = Path(__file__).resolve().parents[2] / "Assets" / "Maps"

SALT = (0.7, 0.68, 0.62)
PINK_BRINE = (0.42, 0.1, 0.1)
CRANE_RED = (0.3, 0.055, 0.035)
SEAWALL = (100, 44, 18)  # a piece of it


# ---- Lantern Hill: a rock with a lighthouse on it. The fight goes round something. ----

def lantern_hill(seed):
    sea = Seabed(seed)
    sea.floor(800, "LanternHill")
    hill = sea.cliff("Lantern Hill", 0, 0, (150, 34, 110), ROCK)
    for k, (x, z, width, depth) in enumerate(((-30, -18, 60, 44), (34, 20, 50, 50), (-20, 30, 44, 30))):
        size = width, 7 + k * 3, depth
        sea.crag(sea.part(hill, "Crag", (x, 33, z), size, shade(ROCK, 1.1 + k * 0.08), roughness=STONE), size)
    for x, z, size, tone in ((0, 72, (96, 16, 34), 1.15), (0, -70, (116, 10, 30), 1.1), (-92, -8, (34, 10, 74), 1.2),
                             (92, 12, (34, 10, 80), 0.95)):
        sea.cliff("Terrace", x, z, size, shade(ROCK, tone))
    sea.post("Lighthouse foot", 8, 4, 22, 14, shade(ROCK, 1.3), 34)
    for k in range(5):
        sea.post("Lighthouse", 8, 4, 14 * 0.86 ** k, 8.6, WHITE if k % 2 else RED, 47 + k * 8.6, narrowing=True)
    sea.post("Lantern gallery", 8, 4, 10, 1, DARK, 90)
    sea.decor("Lantern", 8, 4, (6.6, 8, 6.6), (1, 0.8, 0.4), 90.4, mesh="sphere", emission=8)
    sea.post("Lantern roof", 8, 4, 7.6, 1.6, RED, 97.4, narrowing=True)

    for name, x, z, size in (("Seal Rock", -231, 40, (42, 18, 90)), ("Gull Rock", 212, -50, (40, 16, 60)),
                             ("Mussel Rock", 180, 160, (50, 14, 26))):
        rock = sea.cliff(name, x, z, size, ROCK)
        guano = sea.part(rock, "Guano", (size[0] * 0.1, size[1], -size[2] * 0.12), (size[0] * 0.5, 2.6, size[2] * 0.4),
                         WHITE)
        guano["components"]["mesh"]["model"] = "Models/Heap1.glb"
    sea.hull("Whimbrel", -208, -200, (18, 16, 64), BLUE)
    sea.building("Boathouse", -98, -240, (34, 13, 20), BRICK, lit=1.5, sign=("BOATS", 3, WHITE))
    sea.building("Keeper's house", -24, -206, (14, 8, 12), PLASTER, lit=2)
    sea.sill(60, -150, 60, 5)
    sea.sill(140, -120, 5, 50)

    sea.camp(-190, -238, 60)
    for x, z, kind, yaw in ((-66, -214, "Lorry1", 84), (-128, -222, "Supplies1", 0), (-122, -232, "Supplies3", 30)):
        sea.prop(kind, x, z, yaw)

    # The keeper's harbour, and the way up that nobody takes any more.
    sea.road(-60, -224, 120, 8, (0.2, 0.19, 0.17))
    sea.piles(-128, -262, WEST, 12)
    for x, z, color in ((-170, -250, BLUE), (-196, -270, RED), (-118, -280, GREEN), (-60, -262, WHITE)):
        sea.boat(x, z, color)
    for x in (-116, -70, -24):
        sea.street_lamp(x, -230)
    sea.prop("Stairs1", -20, -86)
    for x, z, color in ((-300, -60, RED), (-290, 170, GREEN), (290, 80, RED), (300, -200, GREEN), (60, 250, RED)):
        sea.buoy(x, z, color)
    sea.pool(-300, 60, 60, 90)
    sea.pool(240, 250, 110, 60)
    sea.board("Boathouse", -98, -214, SOUTH)
    sea.board("Seal Rock", -196, 94, EAST)
    sea.board("Mussel Rock", 150, 140, SOUTH)
    sea.surroundings("the harbour", -75, -258, 170, 130)
    sea.surroundings("Seal Rock", -175, 20, 110, 150)
    sea.surroundings("the hill's north side", 105, 125, 150, 120)
    return sea


def surveyors():
    sea = lantern_hill(21)
    sea.start(-150, -295, NORTH)
    sea.enemies(("Light", 100, 150, SOUTH), ("Light", -90, 150, SOUTH))  # the wingmen meet the second
    for k, x in enumerate((78, 104, 130)):  # what they came for
        sea.decor("Survey pole", x, 176, (0.4, 5, 0.4), WHITE if k % 2 else RED)
    sea.write(MAPS / "LanternHill.scene.json")


def clockwork():
    """The same hill in the snow, with four guns that each look a quarter further round than the last."""
    sea = lantern_hill(22)
    sea.old("Snow fence", -119, 72, (142, 10, 3), (0.5, 0.5, 0.5))
    sea.start(-305, 112, EAST)
    sea.surroundings("the west shore", -285, 100, 120, 130)
    sea.camp(-262, 146, 100)  # whoever watched the snow fence
    sea.lookout(-246, 166)
    sea.prop("Barriers1", -262, 84, 60)
    for z in (136, 154):
        sea.street_lamp(-256, z, 9)
    sea.units("corvane", ("Turret 1", 70, 110, EAST), ("Turret 2", 130, -40, SOUTH), ("Turret 3", -70, -108, WEST),
              ("Turret 4", -130, 40, NORTH))
    sea.enemies(("Heavy", 340, -340, WEST), ("Light", 340, -300, WEST))
    for x, z, width, depth in ((-260, 150, 70, 30), (110, 220, 90, 26), (-40, -150, 60, 18), (250, 30, 30, 80)):
        sea.pad("Snow drift", x, z, width, depth, (0.8, 0.83, 0.88), height=0.7)
    sea.write(MAPS / "LanternHillSnow.scene.json", ground={"surface": "snow"}, weather={"preset": "snow", "snow": 0.55, "fog": 0.14})


# ---- The Anchorage: six freighters side by side. The fight is heard before it is seen. ----

def anchorage(seed):
    sea = Seabed(seed)
    sea.floor(800, "Anchorage", (0.19, 0.165, 0.12))
    for name, x, z, length, color, height in (("Marten", -210, -30, 150, BLUE, 27), ("Plover", -130, 50, 170, RUST, 30),
                                              ("Dunlin", -50, -60, 160, STEEL, 26), ("Teal", 30, 60, 170, OLIVE, 29),
                                              ("Avocet", 110, -40, 160, BRICK, 31), ("Scoter", 190, 50, 150, BLUE, 27)):
        sea.hull(name, x, z, (24, height, length), color)
        sea.prop("Anchor1", x - 12, z - length * 0.35)
    sea.hull("Eider", 60, -215, (170, 28, 24), RUST)
    sea.hull("Curlew", -120, 230, (150, 26, 24), STEEL)
    for x, z, along in ((-188, -128, True), (-95, -45, False), (-12, 20, True), (72, -10, False), (134, 60, True),
                        (-10, -140, True), (134, -126, False)):
        width, depth = (12, 7) if along else (7, 12)
        sea.stack(x, z, (width, 10, depth), f"Freight{along + 1}", "Freight")
    for x, z in ((-90, 0), (70, -90)):
        sea.pad("Debris field", x, z, 56, 30, (0.3, 0.29, 0.28))
        for _ in range(26):
            size = sea.random.uniform(0.3, 0.9)
            sea.decor("Plate", x + sea.random.uniform(-26, 26), z + sea.random.uniform(-13, 13), (size * 3, 0.2, size * 2),
                      shade(RUST, sea.random.uniform(0.6, 1.3)), 0.1,
                      rotation=[sea.random.uniform(-20, 20), sea.random.uniform(0, 360), sea.random.uniform(-20, 20)])

    # Ships are still taken apart here.
    sea.camp(-214, -142, 30)
    sea.camp(104, 142, 200)
    sea.lookout(-120, -128)
    for x, z, kind, yaw in ((-140, -132, "Supplies2", 10), (-148, -142, "Lorry1", 50), (-152, -60, "Supplies1", 0),
                            (176, 128, "Lorry2", 160), (124, 140, "Supplies3", 0), (160, 118, "Supplies2", 70)):
        sea.prop(kind, x, z, yaw)

    # People live in the wrecks: lit ports, washing lines, a ladder, a fire.
    for x, z, height in ((-118, 96, 7), (42, 20, 9), (-38, -100, 8), (98, 12, 12)):
        sea.decor("Lit port", x, z, (0.3, 1.4, 1.4), (1, 0.75, 0.4), height, emission=4)
        side = -1 if x == 98 else 1
        sea.window_light(x + side * 0.6, height + 0.7, z, (side, 0))
        sea.decor("Ladder", x, z + 4, (0.4, height, 1.2), TIMBER, 0)
    for x, z in ((-90, 110), (70, 110), (-10, 60)):
        for k in range(5):
            sea.decor("Washing", x - 8 + k * 4, z, (2, 1.6, 0.1), (WHITE, RED, BLUE, YELLOW, GREEN)[k], 8.6)
        sea.decor("Line", x, z, (22, 0.1, 0.1), DARK, 10.2)
        for end in (-11, 11):
            sea.decor("Line post", x + end, z, (0.4, 10.6, 0.4), TIMBER)
    for x, z in ((-170, -60), (150, 130), (-250, 140)):
        sea.pool(x, z, 30, 54, (0.05, 0.05, 0.045))
    for x, z, color in ((-255, -150, RED), (-150, -230, WHITE), (240, -90, BLUE), (230, 160, GREEN)):
        sea.boat(x, z, color)
    for x, z in ((-190, -196), (-98, 92), (62, -30), (112, 146), (176, 142), (-30, 148)):
        sea.street_lamp(x, z)
    sea.board("Eider", 60, -198, NORTH)
    sea.board("Curlew", -120, 214, SOUTH)
    sea.board("Dunlin", -32, -146, WEST)
    sea.surroundings("the Plover's berth", -90, 10, 80, 170)
    sea.surroundings("the Teal's berth", 70, 0, 80, 170)
    sea.surroundings("the moorings", -150, -175, 130, 110)
    return sea


def three_scouts():
    sea = anchorage(31)
    sea.start(-168, -185, NORTH)
    # The first stands at the end of the wingmen's lane.
    sea.enemies(("Light", -168, 200, NORTH), ("Light", -12, 120, NORTH), ("Light", 152, 60, NORTH))
    sea.write(MAPS / "Anchorage.scene.json", ground={"surface": "sand"})


def three_periscopes():
    sea = anchorage(32)
    sea.start(150, 176, SOUTH)
    sea.surroundings("the Scoter's stern", 135, 165, 130, 120)
    sea.enemies(("Bulwark", 78, -70, SOUTH), ("Bulwark", -90, -70, SOUTH), ("Bulwark", -10, -100, SOUTH))
    for x, z in ((78, 16), (-90, 40), (-10, -30)):
        sea.pool(x, z, 24, 40)
    sea.write(MAPS / "AnchorageRain.scene.json", ground={"surface": "sand"},
              weather={"preset": "rain", "rain": 0.6, "fog": 0.11})


# ---- Pump Seven: a yard with three gates. The fight has an inside and an outside. ----

def pump_seven(seed):
    sea = Seabed(seed)
    sea.floor(1000, "PumpSeven")
    sea.building("Pump hall", -74, -4, (74, 30, 92), BRICK, lit=2, storeys=5)
    for k in range(4):
        sea.post("Chimney", -98 + k * 16, -38, 6, 24, shade(BRICK, 0.8), 29, narrowing=True)
    # Its number stands over the yard.
    for side in (-7, 0, 7):
        sea.decor("Sign post", -74 + side, -46, (0.6, 16, 0.6), DARK, 30)
    sea.decor("Number", -74, -47, (11, 2, 0.8), (1, 0.78, 0.5), 43, emission=2.2, castsShadows=False)
    sea.decor("Number", -73, -47, (2.1, 12.4, 0.8), (1, 0.78, 0.5), 31.6, rotation=[0, 0, -24], emission=2.2,
              castsShadows=False)
    sea.building("Filter house", 72, -30, (60, 17, 62), STEEL, lit=1.5)
    sea.building("Workshop", -52, -156, (34, 12, 24), PLASTER, lit=1.5)
    for x in (56, 86, 116):
        holder = sea.solid("Gas holder", x, 56, GAS_LEGS, CONCRETE)
        holder["components"]["mesh"] = {"model": "Models/GasLegs1.glb"}
        sea.decor("Gas sphere", x, 56, (27, 27, 27), BLEACHED, 3, mesh="sphere", roughness=0.6,
                  castsShadows=False)  # a coarser one would shade it in patches
        sea.post("Gas sphere's walk", x, 56, 28.4, 0.7, STEEL, 16)

    sea.camp(-100, -142, -20)
    sea.lookout(-182, -128)
    for k in range(6):
        sea.prop("Fence1", -176 + k % 2, -150 + k * 21, 90)
    for x, z, kind, yaw in ((-118, -120, "Barriers1", 20), (-84, -66, "Lorry1", 90), (-70, -68, "Lorry2", 86),
                            (-28, -62, "Supplies2", 0), (26, -84, "Supplies1", 0), (20, -98, "Lorry1", 10)):
        sea.prop(kind, x, z, yaw)

    for x in (-100, 100):
        sea.sill(x, 140, 130, 5)
    for z in (-76, 88):
        sea.sill(-165, z, 5, 100)
        sea.sill(165, z, 5, 100)
    for x, z, width, depth in ((-360, 30, 12, 450), (360, 10, 12, 170), (-195, -250, 300, 12), (-307, 300, 165, 12),
                               (-140, 360, 150, 12), (170, 370, 150, 12)):
        sea.dyke("Dyke", x, z, width, depth, shade(SILT, 0.85))
    for x, z, along in ((-20, 158, True), (20, 158, True), (-178, 6, False), (178, 6, False)):
        sea.solid("Breastwork", x, z, (14, 2.2, 2) if along else (2, 2.2, 14), CONCRETE)

    # Water comes in from the basin through two pipes and leaves by the hall's own.
    sea.pad("Ground: water (basin)", 0, 225, 220, 80, (0.03, 0.08, 0.1), height=0.12, roughness=0.05, reflectivity=0.05)
    for x in (-92, -60):
        sea.decor("Intake pipe", x, 96, (3.4, 3.4, 108), BLUE, 11.4)
        for k in range(6):
            sea.decor("Pipe flange", x, 48 + k * 19, (4.2, 4.2, 1), shade(BLUE, 0.6), 11)
    sea.road(0, -160, 16, 580)
    sea.road(-86, 6, 150, 10)
    sea.road(110, 6, 110, 10)
    for z in range(-420, 100, 65):
        sea.street_lamp(11, z)
    sea.pylons(-230, -200, NORTH, 5, 95)
    for x, z in ((-36, 140), (36, 140), (-165, 39), (165, -27)):  # on the walls' ends
        sea.decor("Gate light", x, z, (1.2, 1.2, 1.2), YELLOW, 10, emission=3)
    for x, z, color in ((30, -120, OLIVE), (34, -120, RUST), (-30, -196, BLUE)):
        sea.container("Container", x, z, False, color)
    sea.repair_station("Pump Seven", 0, -60)
    sea.board("Pump hall", -30, -70, EAST)
    sea.board("North gate", 42, 128, SOUTH)
    sea.board("Basin", -70, 176, SOUTH)
    sea.surroundings("the yard", 0, -35, 150, 150)
    sea.surroundings("the north gate", 0, 120, 170, 110)
    sea.surroundings("the workshop", -105, -180, 150, 120)
    return sea


YARD_GUNS = (("Turret 1", 24, 134, NORTH), ("Turret 2", 166, 6, EAST))


def hold_the_pumps():
    sea = pump_seven(41)
    sea.start(-138, -190, NORTH)
    sea.units("greyline", *YARD_GUNS)
    # More than two guns can stop: the player is the west gate's, where they come one by one. The first goes round the
    # dyke's south end and finds him, so that guns and wingmen can't hold the yard alone.
    for k in (1, 3):  # it is at work
        sea.smoke(-98 + k * 16, 53, -38, "Chimney Steam")
    sea.enemies(("Paragon", -40, 440, SOUTH), ("Heavy", -470, -190, EAST), ("Medium", -470, 330, EAST))
    sea.write(MAPS / "PumpSeven.scene.json")


def take_them_back():
    """The same guns on the same spots, now somebody else's, and one more."""
    sea = pump_seven(42)
    sea.start(-430, 40, SOUTH)
    sea.surroundings("the west dyke", -410, 20, 130, 150)
    sea.dyke("Dyke", -353, -223, 26, 54, shade(SILT, 0.85))  # nobody in the yard sees who goes round it
    sea.units("corvane", *YARD_GUNS, ("Turret 3", -166, 6, WEST))
    for x in (-137, 137):
        sea.solid("Blast wall", x, -18, (50, 6, 4), CONCRETE)
    sea.enemies(("Medium", 10, 92, NORTH), ("Light", -130, 80, WEST))
    # The way in: along the dyke and its water main, past the last lamps, towards the old outfall.
    sea.track("Road", [(-404, 250), (-399, 60), (-402, -120), (-396, -262), (-330, -312), (-180, -330), (0, -322)], 7,
              shade(SILT, 1.6))
    sea.pipe(-382, -40, 2.4, 420, BLUE)
    sea.poles(-462, 60, SOUTH, 13)
    for z in (16, -52, -120, -188, -256):
        sea.street_lamp(-393, z, 9)
    sea.hull("Dotterel", -474, -92, (14, 13, 52), RUST)
    sea.building("Outfall", -408, -420, (22, 15, 18), BRICK, lit=2)
    sea.post("Outfall tower", -426, -432, 9, 40, CONCRETE, narrowing=True)
    sea.decor("Outfall light", -426, -432, (2.4, 2.4, 2.4), RED, 40, mesh="sphere", emission=6)
    for x, z, color in ((-446, 6, WHITE), (-451, -150, GREEN)):
        sea.boat(x, z, color)
    sea.smoke(-74, 30, -30)
    sea.smoke(72, 17, -40)
    for x, z in ((-12, -300), (-14, 118), (150, 30)):
        sea.flag(x, z, (0.1, 0.35, 0.7), 14)
    sea.write(MAPS / "PumpSevenLost.scene.json", weather={"preset": "mist", "fog": 0.31})


# ---- The Salt Pans: white and flat. The fight is about heat. ----

def salt_pans(seed):
    sea = Seabed(seed)
    sea.ground(1200, SALT, "SaltPans")
    sea.paint("crust")
    sea.hills(98, (0.5, 0.48, 0.44))
    for x, z in ((-260, 60), (-90, -190), (60, 140), (200, -100), (330, 150), (-330, -220), (130, -330), (-150, 300),
                 (380, -260), (-20, 330)):
        sea.heap(x, z)
    for x, z, width, depth in ((30, 20, 180, 2), (-190, 60, 2, 160), (260, 40, 2, 180), (40, 240, 200, 2),
                               (40, -240, 180, 2), (-60, -100, 140, 2)):
        sea.solid("Salt dyke", x, z, (width, 1.4, depth), shade(SALT, 0.75))
    for x, z, lit in ((-300, -130, 2), (400, -150, 0)):
        house = sea.building("Boiling house", x, z, (40, 14, 20), BRICK, lit=lit)
        sea.post("Chimney", x + 15, z, 5, 22, shade(BRICK, 0.8), 13, narrowing=True)
    sea.dyke("South dyke", -150, -430, 460, 12, shade(SALT, 0.7))
    for x, z in ((-210, -20), (-60, 70), (150, 40), (80, -150), (220, 250)):
        sea.pad("Ground: water (brine)", x, z, 90, 56, PINK_BRINE, height=0.1, roughness=0.05, reflectivity=0.05)
        sea.pad("Brine edge", x, z, 96, 62, (0.62, 0.45, 0.42), height=0.06)

    for x, z, kind, yaw in ((-290, -104, "Supplies1", 0), (-276, -112, "Lorry2", 120), (-312, -110, "Supplies2", 30)):
        sea.prop(kind, x, z, yaw)

    # Wind pumps lift the brine, a light railway took the salt away.
    for x, z in ((-150, 120), (300, -30), (20, -300), (-380, 60), (-206, -26), (-120, -152)):
        sea.prop("WindPump1", x, z, x % 70)
    sea.railway(20, -36, 760)
    for x in (-236, -230, 96, 260, 266):
        sea.decor("Tipping trolley", x, -36, (4, 1.8, 2.2), RUST, 0.6)
    sea.board("Boiling house", -268, -112, EAST)
    sea.board("South dyke", -40, -414, NORTH)
    sea.board("Long pond", 150, 78, SOUTH)
    sea.surroundings("the boiling house", -290, -95, 140, 130)
    sea.surroundings("the empty boiling house", 385, -110, 120, 130)
    return sea


def white_on_white():
    sea = salt_pans(51)
    sea.start(-270, -70, EAST)
    for x in (-200, -172, -144):
        sea.container("Convoy trailer", x, -84, True, OLIVE)
        sea.prop("Lorry2", x + 11, -84, EAST)
    sea.camp(-222, -112, 100)
    for x, z, kind, yaw in ((-178, -98, "Lorry1", 90), (-120, -76, "Lorry2", 96), (-212, -100, "Supplies1", 0)):
        sea.prop(kind, x, z, yaw)
    sea.units("corvane", ("Light vehicle 1", 120, 200, WEST), ("Light vehicle 2", 150, -200, WEST),
              ("Light vehicle 3", -20, 280, WEST))
    sea.enemies(("Medium", 440, 20, WEST), ("Medium", 540, 190, WEST))
    sea.write(MAPS / "SaltPans.scene.json")


def the_other_two():
    sea = salt_pans(52)
    sea.start(-330, -475, EAST)
    sea.surroundings("the south dyke", -310, -470, 150, 100)
    sea.enemies(("Paragon", -350, 150, EAST), ("Medium", -370, 50, EAST), ("Light", -380, 190, EAST))
    sea.enemies(("Warden", 360, 50, WEST), ("Warden", 370, 100, WEST), ("Medium", 380, 200, WEST), faction="authority",
                first=4)
    for x, z, color in ((-330, 60, (0.1, 0.35, 0.7)), (335, 80, YELLOW)):
        sea.flag(x, z, color, 16)
    # Behind the dyke lies the old loading station, with its line along the dyke's foot.
    sea.railway(-40, -512, 820)
    sea.poles(-360, -446, EAST, 18)
    sea.track("Road", [(-480, -486), (-300, -478), (-90, -484), (140, -476), (420, -440)], 8, shade(SALT, 0.62))
    for x in (-262, -257, -252, -90, -85, 66):
        sea.decor("Tipping trolley", x, -512, (4, 1.8, 2.2), RUST, 0.6, roughness=IRON)
    for x, z in ((-196, -540), (-20, -548), (160, -538)):
        sea.heap(x, z)
    sea.camp(-268, -528, 100)
    sea.prop("WindPump1", -228, -534, 30)
    sea.prop("Barriers1", -292, -456, 80)
    shed = sea.building("Loading shed", -120, -540, (44, 13, 18), TIMBER, lit=1.5)
    sea.part(shed, "Loading tower", (14, 13, 0), (9, 9, 9), TIMBER)
    for x in (60, 96):
        sea.post("Silo", x, -540, 15, 24, BLEACHED, roughness=IRON)
    sea.smoke(-350, 0, 140)
    sea.smoke(372, 0, 170)
    sea.write(MAPS / "SaltPansWar.scene.json")


# ---- The Customs Yard: streets of containers. The fight is about corners, and about what stands behind the target. ----

def customs_yard(seed):
    sea = Seabed(seed)
    sea.floor(760, "CustomsYard", (0.2, 0.2, 0.19))
    sea.paint("paving", 0, -15, 440, 420, (0.2, 0.195, 0.18))
    low = ((-135, -120), (-45, 0), (45, 120), (135, -60))
    for i, x in enumerate((-135, -45, 45, 135)):
        for j, z in enumerate((-120, -60, 0, 60, 120)):
            if (x, z) in ((-135, 120), (135, -120)):
                continue
            is_low = (x, z) in low
            sea.stack(x, z, (60, 10 if is_low else 15, 13), f"Low{i % 2 + 1}" if is_low else f"High{(i + j) % 3 + 1}")
    sea.building("Weigh hut", 30, -205, (14, 9, 10), PLASTER, lit=1.5)
    customs = sea.building("Customs house", 0, 190, (90, 18, 22), PLASTER, lit=1.5)
    clock = sea.part(customs, "Clock tower", (0, 18, 0), (10, 14, 10), WHITE)
    clock["components"]["mesh"] = {"model": sea.house_model((10, 14, 10), PLASTER, 2, "spire")}
    sea.part(customs, "Clock", (0, 26, -5.1), (4.4, 4.4, 0.6), WHITE, mesh="sphere", emission=2)
    for x, z, kind, yaw in ((-30, -196, "Lorry1", 4), (-30, -184, "Lorry2", -3), (-31, -208, "Lorry1", 2),
                            (22, -190, "Barriers1", 0), (-52, -188, "Barriers1", 90), (52, -194, "Supplies1", 0),
                            (64, -186, "Supplies2", 0), (-66, -196, "Supplies3", 0), (58, -206, "Lorry2", 80),
                            (30, -140, "Supplies2", 0), (-26, -128, "Supplies1", 0), (-18, -100, "Lorry1", 0)):
        sea.prop(kind, x, z, yaw)

    # Two cranes over the south street, with their loads still hanging.
    for x in (-90, 90):
        for side in (-26, 26):
            leg = sea.solid("Crane leg", x + side, -165, CRANE_LEG, CRANE_RED)
            leg["components"]["mesh"] = {"model": "Models/CraneLeg1.glb"}
        sea.prop("Crane1", x, -165)
        sea.decor("Hanging box", x, -138, (12, 2.5, 2.5), BLUE if x < 0 else RUST, 19.5)
    for x, z in ((-45, 38), (45, -22), (-45, -82), (45, 98)):
        sea.solid("Kerb", x, z, (12, 1.8, 1.5), CONCRETE)

    # Streets with numbers: the avenues run north, the rows run east.
    for x in (-90, 0, 90):
        sea.road(x, 0, 9, 330, (0.14, 0.14, 0.14))
    for k, z in enumerate((-90, -30, 30, 90)):
        sea.road(0, z, 400, 9, (0.14, 0.14, 0.14))
        for bar in range(k + 1):
            sea.pad("Row number", -176 + bar * 3, z, 1.2, 7, YELLOW, height=0.2)
        sea.street_lamp(-168, z + 8, 13, (0.8, 0.9, 1))
        sea.street_lamp(168, z - 8, 13, (0.8, 0.9, 1))
    for x in range(-40, 41, 8):
        sea.pad("Stop line", x, -190, 4, 1.2, RED if x // 8 % 2 else WHITE, height=0.16)
    sea.decor("Barrier", -10, -186, (18, 0.5, 0.5), RED, 1.4)
    for x in (-18.6, -1.4):
        sea.decor("Barrier post", x, -186, (0.9, 2.2, 0.9), DARK)
    sea.repair_station("Weighbridge", -195, 0)
    sea.board("Customs house", -34, 172, SOUTH)
    sea.board("Weighbridge", -180, 18, EAST)
    sea.board("Crane street", -66, -146, NORTH)
    sea.surroundings("Crane street", 0, -185, 200, 110)
    sea.surroundings("the second row", 0, -30, 180, 120)
    sea.surroundings("the customs house", 0, 140, 180, 110)
    return sea


def mind_the_yellow():
    sea = customs_yard(61)
    sea.start(0, -215, NORTH)
    sea.units("authority", ("Turret 1 (360)", -185, -95, NORTH), ("Turret 2 (360)", 185, 95, NORTH),
              ("Turret 3 (360)", 0, 168, NORTH), ("Tank 1", -45, 30, NORTH), ("Tank 2", 45, -30, NORTH),
              ("Tank 3", -45, -90, NORTH), ("Tank 4", 45, 90, NORTH))
    sea.enemies(("Medium", -90, 150, SOUTH), ("Light", 90, 30, SOUTH), ("Light", 175, 170, SOUTH))
    sea.write(MAPS / "CustomsYard.scene.json")


def ring_the_bell():
    sea = customs_yard(62)
    sea.start(0, -150, NORTH, ((-21, 12), (19, 7)))
    for x in (-226, 226):
        sea.stack(x, 0, (13, 15, 180), "Long")
    sea.enemies(("Medium", -60, 250, SOUTH), ("Light", -258, 55, EAST), ("Light", 258, 55, WEST))
    sea.prop("Bell1", 9, -127, 12)
    sea.write(MAPS / "CustomsYardEmpty.scene.json")


# ---- Breakwater: the last wall. The fight comes through holes. ----

def breakwater():
    sea = Seabed(71)
    sea.floor(1200, "Breakwater")
    sea.pad("Ground: water (sea)", 0, 330, 1200, 520, (0.03, 0.08, 0.1), height=0.1, roughness=0.05, reflectivity=0.05)
    for k, x in enumerate(range(-500, 481, 140)):
        wall = sea.solid("Breakwater", x, 40, SEAWALL, CONCRETE)
        wall["components"]["mesh"] = {"model": "Models/Buildings/Seawall.glb"}
        for bar in range(k + 1):  # each piece has its number
            sea.part(wall, "Number", (-12 + bar * 3.2, 24, -9.1), (1.6, 6, 0.3), WHITE)
    for x in (-290, -10, 270):
        tower = sea.building("Sluice tower", x, 84, (20, 62, 20), BRICK, storeys=9, roof="spire")
        sea.part(tower, "Sluice light", (0, 76.5, 0), (1.6, 2.4, 1.6), (1, 0.2, 0.1), emission=8)
        sea.part(tower, "Sluice gate", (0, 0, -10.2), (12, 20, 0.4), STEEL)
    sea.building("Gatehouse", 8, -250, (34, 15, 20), PLASTER, lit=1.5, sign=("SLUICE", 2.8, (1, 0.5, 0.12), 5))
    sea.building("Gatehouse", 150, -60, (26, 11, 14), PLASTER, lit=1.5)
    # Blocks against the waves: a ridge before each piece of wall, and those that nobody came to lay.
    for x in range(-500, 481, 140):
        for side in (-36, -12, 12, 36):
            sea.tetrapods(x + side, 57, 12)
    for x, z in ((196, -236), (214, -214), (238, -232), (206, -190), (-30, -196)):
        sea.tetrapods(x, z, 16, solid=True)
    sea.hull("Tern", 330, -150, (118, 21, 20), OLIVE)
    sea.hull("Petrel", -180, 230, (140, 27, 24), RUST)
    sea.hull("Fulmar", 170, 260, (150, 30, 24), BLUE)
    sea.sill(10, -120, 60, 5)
    sea.sill(130, -170, 60, 5)
    for x in (-290, -10, 270):
        sea.solid("Breastwork", x, 46, (14, 2.2, 2), CONCRETE)

    # The coast road and everything that was carried up to it before the last tide.
    sea.road(0, -20, 1100, 12)
    sea.road(60, -220, 12, 380)
    for x in range(-480, 500, 80):
        sea.street_lamp(x, -10, 13)
    for z in range(-262, -30, 46):
        sea.street_lamp(46, z, 11)
    for x in range(-500, 481, 140):  # the watch on the wall
        for side in (-44, 44):
            sea.decor("Watch light", x + side, 30.4, (2.2, 1.2, 1.2), (1, 0.86, 0.6), 47.4, emission=7,
                      castsShadows=False)
    for x, z, color in ((30, -262, RUST), (96, -268, OLIVE), (102, -268, BLUE), (-40, -90, STEEL)):
        sea.container("Container", x, z, False, color)
    for x, z, color in ((-90, -140, WHITE), (-120, -128, RED), (210, -120, GREEN), (250, -150, BLUE), (-30, -300, WHITE)):
        sea.boat(x, z, color)
    for x, z, color in ((-60, 180, RED), (60, 200, GREEN), (-80, 320, RED), (40, 340, GREEN), (330, 160, RED),
                        (-380, 190, GREEN)):
        sea.buoy(x, z, color)
    sea.piles(330, 90, NORTH, 16)
    sea.camp(104, -240, -10)
    sea.lookout(86, -186)
    for x, z, kind, yaw in ((38, -236, "Lorry1", 8), (37, -222, "Lorry2", 3), (76, -232, "Barriers1", 90),
                            (30, -196, "Supplies1", 0), (84, -206, "Supplies2", 0), (38, -170, "Barriers1", 80)):
        sea.prop(kind, x, z, yaw)
    sea.pylons(-420, -120, EAST, 9)
    sea.repair_station("Gatehouse", 110, -84)
    sea.board("Gatehouse", 124, -100, SOUTH)
    sea.board("Middle sluice", -10, 24, SOUTH)
    sea.board("Petrel", -180, 214, SOUTH)
    sea.surroundings("the gatehouse", 60, -265, 150, 120)
    sea.surroundings("the coast road", 20, -10, 180, 100)
    sea.surroundings("the north side", -60, 130, 170, 130)

    sea.start(60, -290, NORTH)
    # A gun in every other hole: somebody has to stand in the rest. One more, and they hold the wall without the player.
    sea.units("authority", *((f"Turret {k} (360)", x, 34, NORTH) for k, x in enumerate(range(-418, 423, 280), 1)))
    sea.enemies(("Bulwark", -20, 420, SOUTH), ("Medium", -300, 350, SOUTH), ("Medium", 250, 370, SOUTH),
                ("Light", 20, 430, SOUTH))
    sea.write(MAPS / "Breakwater.scene.json", weather={"preset": "rain", "rain": 0.48, "fog": 0.09})


if __name__ == "__main__":
    make_seawall(BUILDINGS / "Seawall.glb", SEAWALL)
    for build in (surveyors, clockwork, three_scouts, three_periscopes, hold_the_pumps, take_them_back, white_on_white,
                  the_other_two, mind_the_yellow, ring_the_bell, breakwater):
        build()
