#!/usr/bin/env python3
"""Writes the game's training maps: the proving ground and what only the checks use to Assets/Scenes, the others to
Assets/Maps. Run it after changing a layout and commit both.

Rules that the layouts keep, for the game and its checks:
- Solid things are unturned boxes whose collider is as large as the entity. The ground has no collider.
- Solid things and dummies stay near the middle, so that stray shots have something to hit.
- Walls that give cover near the enemy's start are lower than a mech's shoulders: both sides see each other.
- Names that begin like those of units ("Tank", "Turret", "Car", ...) give an entity their function.
- A tank starts up to 40 m from a wall 2 m high: lower ones a mech steps over and the tanks' paths run across, higher
  ones hide its own eye. A second wall stands 30 to 150 m behind for its retreat.
"""

from pathlib import Path

from facades import write_facades
from harbour import make_harbour
from landforms import make_landforms
from props import make_props
from scene import Scene
from shapes import make_shapes
from soil import write_soil

ASSETS = Path(__file__).resolve().parents[2] / "Assets"
MAPS, SCENES = ASSETS / "Maps", ASSETS / "Scenes"

CONCRETE = (0.27, 0.26, 0.235)
PLASTER = (0.42, 0.35, 0.25)
BRICK = (0.21, 0.112, 0.08)
STEEL = (0.3, 0.34, 0.36)
OLIVE = (0.2, 0.23, 0.11)
RUST = (0.3, 0.135, 0.07)
BLUE = (0.08, 0.17, 0.28)
WHITE = (0.75, 0.74, 0.7)
YELLOW = (0.72, 0.47, 0.06)


def dummy(scene, name, x, z, heading=180, track=0):
    scene.place(name, x, z, (1, 1, track) if track else (1, 1, 1), yaw=heading)


def proving_ground(rain=False, targets=True):
    """A firing range 1.4 km long, with its firing line in the south and a lane of every ground before it. Without its
    targets it is the place of the first mission."""
    scene = Scene(seed=4)
    line = -600  # z of the firing line
    scene.ground(1400, (0.215, 0.17, 0.1), "ProvingGround")
    scene.paint("steppe")
    everywhere, range_floor = (-680, -680, 680, 680), (-130, -660, 130, 60)
    scene.blotches(52, everywhere, (0.19, 0.165, 0.085), sizes=(14, 36))
    scene.blotches(84, range_floor, (0.185, 0.148, 0.086), sizes=(3, 10))
    scene.ruts(46, range_floor, (0.2, 0.16, 0.094))
    scene.place("Mech Spawn", 0, line)
    for k, (x, ahead) in enumerate(((-20, 10), (24, 26))):  # seen from the player's camera
        scene.place(f"Wingman spawn {k + 1}", x, line + ahead)
    scene.place("Enemy Spawn", -29, -312, yaw=174)

    if targets:
        # Targets at 100, 300, 600 and 1,200 m. None stands right behind another, as seen from the firing line.
        dummy(scene, "Target dummy 100 m", 0.7, line + 100)
        dummy(scene, "Target dummy (rotating) 100 m", -30, line + 100)
        dummy(scene, "Target dummy (moving) 100 m", 40, line + 100, 90, 60)
        dummy(scene, "Target dummy 300 m", 18, line + 300)
        dummy(scene, "Target dummy (rotating) 300 m", -30, line + 300)
        dummy(scene, "Target dummy (moving) 300 m", 62, line + 300, 90, 60)
        dummy(scene, "Target dummy 600 m", -38, line + 600)
        dummy(scene, "Target dummy (rotating) 600 m", 70, line + 600)
        dummy(scene, "Target dummy (moving) 600 m", -92, line + 600, 90, 60)
        dummy(scene, "Target dummy 1200 m", -100, line + 1200)
        dummy(scene, "Target dummy (rotating) 1200 m", 100, line + 1200)
        dummy(scene, "Target dummy (moving) 1200 m", 30, line + 1200, 90, 40)

    # Bars across the range tell the distance: one for each row.
    for count, distance in enumerate((100, 300, 600, 1200), 1):
        for bar in range(count):
            scene.pad("Distance bar", 0, line + distance - 9 - bar * 3, 150, 1, WHITE, height=0.1 + distance / 4000)

    # The firing line, with cover to both sides.
    scene.concrete("Firing line", 0, line - 2, 90, 18, CONCRETE)
    for x in (-36, -12, 12, 36):
        scene.pad("Firing bay edge", x, line - 2, 0.5, 18, YELLOW, height=0.12)
    scene.building("House", -37, line + 12, (8, 7, 8), PLASTER, lit=1.5, storeys=2)
    scene.lamp(-32, 6, line + 6)
    scene.gabions("Berm", 38, line + 10, (9, 9, 6))
    scene.gabions("Berm 300 m", -28, line + 280, (12, 9, 4))

    # The crews that look after it all, out of the lines of fire.
    scene.building("Hangar west", -150, line + 126, (34, 19, 40), STEEL, lit=1.5, sign=("RANGE", 3.4, WHITE))
    scene.building("Workshop east", 150, line + 130, (40, 14, 26), BRICK, lit=1.5)
    scene.camp(-58, line + 40, 20)
    scene.camp(62, line + 44, -30)
    scene.lookout(-52, line + 64)
    scene.prop("Barriers1", -34, line + 26, 8)
    scene.prop("Barriers1", 37, line + 24, -6)
    for side in (-1, 1):
        for k in range(5):
            scene.prop("Fence1", side * (84 + k % 2), line + 40 + k * 21, 90)

    # The lane: every ground that the mech has to know, then a car to step on.
    scene.pad("Ground: mud", 0, line + 20.5, 16, 15, (0.12, 0.08, 0.045), roughness=0.45, reflectivity=0.15)
    scene.pad("Ground: sand", 0, line + 35, 16, 12, (0.62, 0.5, 0.3))
    scene.pad("Ground: water", 0, line + 47.5, 16, 11, (0.03, 0.08, 0.1), roughness=0.05, reflectivity=0.05)
    scene.pad("Debris field", 0, line + 60, 16, 8, (0.3, 0.29, 0.28))
    for k in range(22):
        x, z = scene.random.uniform(-7, 7), scene.random.uniform(57, 63)
        size = scene.random.uniform(0.2, 0.5)
        scene.decor("Rubble", x, line + z, (size * 2.2, size * 1.4, size * 1.5), (0.36, 0.34, 0.32), bottom=-0.1,
                    yaw=scene.random.uniform(0, 180), model=f"Models/Rock{k % 3 + 1}.glb")
    scene.car("Car", 0, line + 77, (0.45, 0.07, 0.05))

    # Where enemies start: walls that hide the legs, and taller ones beside them.
    scene.cover("Cover wall west", -94, line + 232, (16, 6.5, 4))
    scene.cover("Cover wall east", 93, line + 214, (16, 6.5, 4))
    scene.building("Range office west", -132, line + 262, (14, 12, 12), BRICK)
    scene.building("Range office east", 134, line + 256, (14, 12, 12), BRICK)
    for x, z in ((-70, 196), (-118, 205), (62, 262), (116, 200)):
        scene.container("Container", x, line + z, True, (OLIVE, RUST, BLUE)[z % 3])

    # The village on the east side and the depot on the west side, beside the lines of fire.
    for x, z, size, color in ((104, -215, (12, 7, 10), PLASTER), (126, -212, (11, 10, 12), BRICK),
                              (106, -172, (10, 10, 14), WHITE), (130, -170, (12, 6, 9), PLASTER),
                              (112, -128, (16, 13, 11), CONCRETE), (136, -126, (10, 7, 10), BRICK)):
        scene.building("Village house", x, z, size, color)
    scene.track("Village street", [(118, -110), (116, -170), (118, -236), (150, -290), (186, -330)], 7, (0.3, 0.25, 0.17))
    scene.building("Depot", -122, -190, (24, 9, 34), STEEL)
    for x, z, along, color in ((-100, -222, False, RUST), (-104, -222, False, BLUE), (-96, -160, False, OLIVE),
                               (-118, -150, True, RUST), (-118, -146, True, OLIVE)):
        scene.container("Container", x, z, along, color)
    scene.container("Container", -118, -148, True, BLUE, level=1)

    # The far half: cover for long duels.
    for x, z, width in ((-112, 80, 14), (108, 96, 14), (-14, 150, 12), (64, 214, 12), (-66, 268, 14), (18, 330, 12),
                        (112, 352, 14), (-116, 410, 14), (-6, 470, 12)):
        scene.cover("Cover wall", x, z, (width, 6, 4))
    for x, z, along in ((20, 84, True), (-58, 120, False), (100, 246, False), (-110, 306, True), (56, 424, True),
                        (-50, 470, False)):
        scene.container("Container", x, z, along, (OLIVE, RUST, BLUE)[x % 3])
    scene.gabions("Berm north", 30, 520, (18, 6, 5))

    # More ground of its own, off the lanes.
    scene.pad("Ground: water (pond)", 230, -330, 90, 70, (0.03, 0.08, 0.1), height=0.2, roughness=0.05,
              reflectivity=0.05)
    scene.pad("Ground: mud (shore)", 230, -330, 112, 92, (0.13, 0.09, 0.05), height=0.12)
    scene.pad("Ground: sand (dunes)", -300, -120, 180, 240, (0.56, 0.45, 0.27), height=0.2)
    scene.pad("Ground: snow (trials)", -330, 420, 200, 160, (0.8, 0.83, 0.88), height=0.25)
    for side in (-1, 1):
        scene.track("Track", [(side * x, z) for x, z in ((60, -612), (170, -560), (186, -420), (172, -250), (196, -60),
                                                         (180, 160), (200, 360), (182, 620))], 8, (0.33, 0.27, 0.18))

    clear = lambda x, z: abs(x) < 12 or (abs(x) < 50 and z < -520) or (90 < abs(x) < 150 and -240 < z < -100)
    scene.rocks(70, everywhere, clear)
    scene.rocks(40, range_floor, clear)
    scene.shrubs(130, everywhere, clear)
    scene.groves(38, everywhere, lambda x, z: abs(x) < 205 or (x > 150 and -400 < z < -260))
    for x, z, count, wide in ((-290, -470, 12, 55), (300, -470, 9, 45), (270, -150, 14, 60), (-260, 120, 14, 60),
                              (300, 180, 16, 70), (-230, 330, 10, 45), (240, 470, 14, 60)):  # woods
        scene.groves(count, (x - wide, z - wide, x + wide, z + wide), lambda x, z: abs(x) < 212)
    for x, z in ((-715, -640), (715, -200), (-715, 320), (715, 640)):
        scene.mast(x, z, 64)
    scene.hills(210, (0.3, 0.25, 0.18))
    scene.surroundings("the firing line", 0, line + 30, 120, 140)
    scene.surroundings("the village", 117, -190, 100, 130)
    scene.surroundings("the depot", -92, -190, 100, 120)
    if rain:
        # In the gloom the range is lit.
        for x, z in ((-46, line + 52), (46, line + 52), (-46, line + 130), (46, line + 130)):
            scene.decor("Floodlight mast", x, z, (0.6, 15, 0.6), (0.2, 0.21, 0.22))
            scene.decor("Floodlight", x, z, (2.6, 0.9, 1.2), (1, 0.86, 0.66), 15, emission=6, castsShadows=False)
            scene.lamp(x * 0.96, 14.4, z, (1, 0.8, 0.55), 170, 70, "Floodlight beam")
        for _ in range(60):
            x, z = scene.spot((-170, line, 170, 60))
            scene.pad("Puddle", x, z, scene.random.uniform(2, 9), scene.random.uniform(2, 7), (0.04, 0.06, 0.065),
                      height=0.07, yaw=scene.random.uniform(0, 90), roughness=0.04, reflectivity=0.05)
        scene.write(SCENES / "ProvingGroundRain.scene.json", weather={"preset": "rain"})
    elif targets:
        scene.write(SCENES / "ProvingGround.scene.json")
    else:
        scene.write(MAPS / "FiringRange.scene.json")


def test_ground():
    """The yard of a motor works: close quarters around the start, open ground and a few walls before it."""
    scene = Scene(seed=9)
    start = -150  # z of the spawn
    scene.ground(900, (0.19, 0.175, 0.14), "TestGround")
    scene.paint("steppe")
    everywhere, yard = (-440, -440, 440, 440), (-120, -120, 120, 180)
    scene.blotches(60, everywhere, (0.165, 0.16, 0.11), sizes=(12, 32))
    scene.blotches(110, yard, (0.165, 0.152, 0.122), sizes=(3, 10))
    scene.ruts(26, yard, (0.178, 0.165, 0.13))
    scene.place("Mech Spawn", 0, start)
    for k, x in enumerate((-14, 14)):
        scene.place(f"Wingman spawn {k + 1}", x, start - 12)
    scene.place("Enemy Spawn", 94, 193, yaw=195)

    dummy(scene, "Target dummy 60 m", -22, start + 60)
    dummy(scene, "Target dummy 100 m", 22, start + 100)
    dummy(scene, "Target dummy (rotating) 100 m", -55, start + 100)
    dummy(scene, "Target dummy (moving) 130 m", 52, start + 130, 90, 50)
    dummy(scene, "Target dummy 160 m", -10, start + 160)
    dummy(scene, "Target dummy (rotating) 220 m", -46, start + 220)
    dummy(scene, "Target dummy 240 m", 78, start + 240)
    dummy(scene, "Target dummy (moving) 260 m", 0, start + 260, 90, 60)
    dummy(scene, "Target dummy 300 m", -84, start + 300)
    dummy(scene, "Target dummy (rotating) 300 m", 36, start + 300)

    # The yard behind and beside the start.
    scene.concrete("Yard", 0, start - 12, 150, 84, CONCRETE)
    for x in range(-60, 61, 20):
        scene.pad("Yard line", x, start - 12, 0.4, 84, YELLOW, height=0.12)
    scene.building("Assembly hall", -62, start - 34, (30, 15, 36), STEEL, storeys=2)
    scene.building("Paint shop", 60, start - 38, (26, 11, 30), BRICK, lit=1.5, storeys=2)
    scene.building("Gatehouse", -34, start - 62, (12, 6, 8), PLASTER, lit=1.5, storeys=1)
    scene.lamp(-44, 10, start - 14)
    scene.lamp(44, 8, start - 22)
    for x, z, color in ((-74, 6, RUST), (-70, 6, BLUE), (72, 2, OLIVE)):
        scene.container("Container", x, start + z, False, color)
    scene.container("Container", -72, start + 6, False, OLIVE, level=1)

    # The wall that the enemy starts behind stands 181 m out, and no other is nearly as far.
    scene.cover("Cover wall", 34, start + 178, (16, 6.5, 4))
    scene.cover("Cover wall", -74, start + 96, (14, 6.5, 4))
    scene.cover("Cover wall", 84, start + 92, (14, 6.5, 4))
    scene.building("Test stand", -70, start + 150, (14, 12, 12), CONCRETE)
    for x, z, along in ((10, 140, True), (-32, 186, True), (62, 200, False), (-92, 226, False), (20, 236, True)):
        scene.container("Container", x, start + z, along, (OLIVE, RUST, BLUE)[x % 3])
    for x, z, color in ((-20, 34, (0.45, 0.07, 0.05)), (26, 46, (0.1, 0.16, 0.25)), (30, 46, WHITE)):
        scene.car("Car", x, start + z, color)

    # The far side.
    scene.building("Foundry", -40, start + 352, (34, 16, 18), BRICK, storeys=3)
    scene.building("Store", 44, start + 350, (26, 9, 16), STEEL, storeys=2)
    scene.gabions("Berm", 92, start + 334, (15, 6, 5))

    scene.pad("Ground: mud (ditch)", -150, start + 170, 40, 190, (0.12, 0.08, 0.045), height=0.14, roughness=0.45,
              reflectivity=0.15)
    scene.pad("Ground: sand (pit)", 170, start + 120, 80, 110, (0.6, 0.48, 0.29), height=0.14)
    scene.pad("Debris field", 150, start + 270, 60, 50, (0.3, 0.29, 0.28), height=0.16)
    # It runs from the gate past the test stand to the foundry.
    way = [(0, start + 30), (-2, start + 120), (6, start + 200), (-4, start + 280), (4, start + 336), (60, start + 380),
           (180, start + 420)]
    scene.paint("line", way, 13, (0.27, 0.24, 0.17), 0.7, soft=5)
    scene.track("Road", way, 8, (0.13, 0.13, 0.125), soft=1.4)
    clear = lambda x, z: abs(x) < 80 and -240 < z < -110
    scene.rocks(45, everywhere, clear)
    scene.shrubs(100, everywhere, clear)
    scene.groves(30, everywhere, lambda x, z: abs(x) < 215)
    for x, z in ((-460, -300), (465, 0), (-465, 330)):
        scene.mast(x, z, 56)
    scene.hills(168, (0.27, 0.25, 0.2))
    scene.surroundings("the yard", 0, start, 150, 120)
    scene.write(MAPS / "TestGround.scene.json")


def parapet(scene, x, z, width):
    """A low wall that a tank shoots over, with sandbags at its foot."""
    wall = scene.solid("Parapet", x, z, (width, 2, 1.2), CONCRETE)
    for k in range(round(width / 2)):
        along = -width / 2 + 1 + 2 * k
        scene.part(wall, "Sandbags", (along, 0, -0.9), (1.8, 0.7 + k % 2 * 0.25, 0.9), (0.42, 0.36, 0.24))
    scene.part(wall, "Coping", (0, 1.88, 0), (width + 0.2, 0.14, 1.4), (0.2, 0.195, 0.18))
    return wall


def emplacement(scene, x, z):
    """The apron under a turret."""
    scene.pad("Apron", x, z, 13, 13, CONCRETE, height=0.12)
    scene.pad("Apron edge", x, z, 14, 14, YELLOW, height=0.08)


def units_test():
    """A guarded pass: two lines of guns before a depot, and enough walls to take them on one after the other."""
    scene = Scene(seed=23)
    start = -220  # z of the spawn
    scene.ground(1000, (0.2, 0.18, 0.125), "UnitsTest")
    scene.paint("steppe")
    everywhere, pass_floor = (-480, -480, 480, 480), (-170, -200, 170, 330)
    scene.blotches(80, everywhere, (0.175, 0.17, 0.1), sizes=(12, 34))
    scene.blotches(110, pass_floor, (0.17, 0.15, 0.1), sizes=(3, 10))
    scene.ruts(34, pass_floor, (0.185, 0.16, 0.11))
    scene.place("Mech Spawn", 0, start)
    for k, x in enumerate((-14, 14)):
        scene.place(f"Wingman spawn {k + 1}", x, start - 12)

    # The start lies behind a wall of earth with a way out at either end.
    scene.gabions("Berm", 0, start + 40, (84, 12, 6))
    scene.track("Road", [(-90, start - 10), (-50, start - 4), (50, start - 4), (90, start - 10)], 9, (0.13, 0.13, 0.125))

    # The first line: a turret, a tank behind its parapet, and raiders on both wings.
    emplacement(scene, -72, 70)
    scene.place("Turret 1", -72, 70, yaw=180)
    scene.place("Tank 1", 34, 72, yaw=180)
    parapet(scene, 30, 60, 18)
    scene.place("Light vehicle 1", -150, 110, yaw=150)
    scene.place("Light vehicle 2", 146, 96, yaw=200)

    # The second: the turret that covers all sides, and the other tank.
    emplacement(scene, 8, 168)
    scene.place("Turret 2 (360)", 8, 168, yaw=180)
    scene.place("Tank 2", -50, 192, yaw=180)
    parapet(scene, -46, 180, 18)
    parapet(scene, 40, 150, 18)
    scene.place("Light vehicle 3", 156, 112, yaw=200)

    # The depot behind them, and the mechs that guard it.
    emplacement(scene, 70, 300)
    scene.place("Turret 3", 70, 300, yaw=180)
    parapet(scene, -40, 290, 18)
    parapet(scene, 26, 262, 18)
    scene.place("Enemy mech Cyclops", -14, 330, yaw=180)
    scene.place("Enemy mech 2", 16, 330, yaw=180)
    scene.place("Enemy mech Heavy", 120, 350, yaw=190)
    scene.building("Depot", 0, 392, (44, 13, 22), STEEL, lit=1.5, storeys=2)
    scene.building("Guardhouse", -64, 372, (14, 7, 10), PLASTER, lit=1.5, storeys=2)
    scene.lamp(-24, 9, 376)
    scene.lamp(24, 9, 376)

    # Cover for mechs on the way.
    for x, z, width in ((-44, -70, 16), (52, -84, 16), (-98, 0, 14), (96, 14, 14), (0, 20, 16), (-112, 170, 14),
                        (104, 196, 14), (-20, 236, 16)):
        scene.cover("Cover wall", x, z, (width, 6.5, 4))
    for x, z, along, color in ((-70, -130, True, OLIVE), (80, -140, False, RUST), (-132, 60, False, RUST),
                               (130, 240, True, OLIVE), (-94, 300, True, RUST)):
        scene.container("Container", x, z, along, color)

    clear = lambda x, z: abs(x) < 100 and (z < -150 or z > 280)
    scene.rocks(90, everywhere, clear)
    scene.shrubs(170, everywhere, clear)
    for x, z in ((-505, -330), (505, 60), (-505, 350)):
        scene.mast(x, z, 58)
    scene.hills(196, (0.29, 0.25, 0.18))
    scene.write(SCENES / "UnitsTest.scene.json")


if __name__ == "__main__":
    make_shapes(ASSETS / "Models")
    make_landforms(ASSETS / "Models")
    make_props(ASSETS / "Models")
    make_harbour(ASSETS / "Models")
    write_facades(ASSETS / "Models" / "Buildings")
    write_soil(ASSETS / "Models" / "Floors" / "Soil.png")
    proving_ground()
    proving_ground(rain=True)
    proving_ground(targets=False)
    test_ground()
    units_test()
