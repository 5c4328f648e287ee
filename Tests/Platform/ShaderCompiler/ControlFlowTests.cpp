/*
 * Runs small integer functions full of loops, branches and early returns through the shader
 * compiler and checks every lane against plain C++. A macro keeps one body both as a C++ function
 * and as HLSL text; the parameterised test pastes that text into a compute shader, dispatches it
 * and compares the stored numbers with what the C++ function returns. Neighbouring threads get
 * neighbouring arguments, so the lanes of one vector leave a loop at different turns. Two more
 * tests cover control flow on which a whole group or a whole row agrees.
 */
#include "ShaderFixture.h"

namespace Platform::Shaders {
namespace {

using uint = std::uint32_t;

// Each function is compiled twice: here as C++ for one value at a time, and as HLSL for eight lanes at once.
#define BOTH_WAYS(name, ...)                                                                                           \
    __VA_ARGS__                                                                                                        \
    const char* const name##Source = #__VA_ARGS__;

// The result packs the steps and the final n into one number, so a lane that stops a turn too
// early or too late shows: 27 needs 111 steps and gives 111001. Numbers up to 1 skip the loop and
// come back unchanged.
BOTH_WAYS(
    Collatz, int Collatz(int n) {
        int steps = 0;
        while (n > 1 && steps < 200) {
            n = (n & 1) ? n * 3 + 1 : n / 2;
            steps++;
        }
        return steps * 1000 + n;
    })

BOTH_WAYS(
    EarlyReturns, int EarlyReturns(int n) {
        if (n < 3) return n * 10;
        for (int i = 0; i < n; i++) {
            if (i == 7) return 700 + n;
            // For n from 3 to 35 this ends the loop: 4 breaks at i = 3 and gives -4, while 35
            // returns 6. From 36 on i reaches 7 first, so 36 gives 736.
            if (i * i > n) {
                if (n & 1) return i;
                break;
            }
        }
        return -n;
    })

BOTH_WAYS(
    NestedLoops, int NestedLoops(int n) {
        int sum = 0;
        int last = -1;
        for (int i = 0; i < 6; i++) {
            if ((i + n) % 3 == 0) continue;
            for (int j = i; j < n; j++) {
                if (j == 5) continue;
                // Leaves before last is set, so last stays the j of the latest addition.
                if (sum > 40) break;
                last = j;
                sum += i * j + 1;
                if (sum % 7 == 6) {
                    sum += 3;
                    if (j > 8) break;
                } else {
                    sum -= n & 1;
                }
            }
            if (sum > 90) break;
        }
        return sum * 100 + last;
    })

BOTH_WAYS(
    Choices, int Choices(int n) {
        int result = 1;
        for (int i = 0; i < 5; i++) {
            // A negative n can leave a negative remainder, which matches no case and goes to
            // default: -4 meets -4, -3, -2, -1 and then 0, and gives 74.
            switch ((n + i) % 6) {
            case 0:
                result += 5;
                break;
            case 1:
            case 2:
                result *= 2;
                break;
            case 3:
                // Leaves only the switch, so the loop goes on with the next i.
                if (n > 9) break;
                result -= 3;
                break;
            case 4:
                return result;
            default:
                result = result * 3 + n;
                break;
            }
            if (result > 500) break;
        }
        return -result;
    })

BOTH_WAYS(
    TestAtTheEnd, int TestAtTheEnd(int n) {
        int a = n;
        int b = 1;
        do {
            int t = a;
            a = b;
            b = t + b;
            if (b % 5 == 3) {
                // The body runs before its test, so even a multiple of 4 goes down: with n = 4, b
                // falls from 28 to 24.
                do {
                    b--;
                } while (b % 4 != 0);
            }
        } while (b < 60 && b > -60 && a != 8);
        return a * 1000 + b;
    })

BOTH_WAYS(
    SharedTurns, int SharedTurns(int n) {
        int best = -1;
        int found = 0;
        for (int i = 0; i < 12; i++) {
            int value = (i * 7 + n * 5) % 13;
            // A negative n can make value negative, which counts as found too.
            if (value < 3) {
                found++;
                if (found == 2) best = i;
            } else if (value == 12) {
                best = -i;
                break;
            }
        }
        // For n = 0 the loop above breaks at i = 11 with found = 3 and best = -11; this adds 3 and
        // then 1, which gives -7.
        while (found > 0) {
            best += found;
            found -= 2;
        }
        return best;
    })

class ControlFlowTest : public testing::TestWithParam<std::tuple<const char*, const char*, int (*)(int)>> {};

TEST_P(ControlFlowTest, AllLanesDoWhatOneDoes) {
    const auto [name, source, reference] = GetParam();
    for (const SimdLevel processor : {SimdLevel::AVX2, DetectSimdLevel()}) {
        // Thread 0 passes -4, so the nine groups cover the arguments from -4 to 67.
        TestShader shader("cs_5_1",
                          std::string("RWStructuredBuffer<int> results : register(u0);\n") + source +
                              "\n[numthreads(8, 1, 1)] void Main(uint id : SV_DispatchThreadID)"
                              "{ results[id] = " +
                              name + "((int)id - 4); }",
                          "Main", processor);
        // The number must stay odd: Dispatch takes groups in pairs where the program can, and so
        // both entries run.
        constexpr int kGroups = 9; // The last one is alone.
        std::vector<int> results(kGroups * 8);
        shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
        shader.Dispatch(kGroups);
        for (int i = 0; i < kGroups * 8; ++i) EXPECT_EQ(results[i], reference(i - 4)) << name << "(" << i - 4 << ")";
    }
}

// The # and ## work on the name as written, so it must be one that BOTH_WAYS has defined.
#define CASE(name)                                                                                                     \
    std::tuple {                                                                                                       \
#name, name##Source, &name                                                                                     \
    }
INSTANTIATE_TEST_SUITE_P(, ControlFlowTest,
                         testing::Values(CASE(Collatz), CASE(EarlyReturns), CASE(NestedLoops), CASE(Choices),
                                         CASE(TestAtTheEnd), CASE(SharedTurns)),
                         [](const auto& info) { return std::string(std::get<0>(info.param)); });

// All lanes of a group choose the same way here.
TEST(ControlFlow, GroupsChooseTogether) {
    TestShader shader("cs_5_1", R"(
        RWStructuredBuffer<float3> results : register(u0);
        #include "Probes/CubeFace.hlsli"
        [numthreads(8, 8, 1)] void Main(uint3 id : SV_DispatchThreadID)
        { results[id.z * 64 + id.y * 8 + id.x] = FaceDirection(id.z, float2(id.xy)); })");
    std::vector<std::array<float, 3>> results(6 * 64);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch(1, 1, 6);
    const std::array<float, 3> expected[] = {{1, -3, -2}, {-1, -3, 2}, {2, 1, 3},
                                             {2, -1, -3}, {2, -3, 1},  {-2, -3, -1}};
    // Thread (2, 3) of each face is compared, whose two coordinates can't be mistaken for each
    // other.
    for (int face = 0; face < 6; ++face) EXPECT_EQ(results[face * 64 + 3 * 8 + 2], expected[face]) << face;
}

// Threads of one row stay together however often it makes them turn.
TEST(ControlFlow, RowsTurnTogether) {
    // The bounds of the loop depend on id.y alone. Row 5 takes the turns 2, 3 and 4 and adds 900
    // to each x; row 0 takes none.
    TestShader shader("cs_5_1", R"(
        RWStructuredBuffer<uint> results : register(u0);
        [numthreads(8, 8, 1)] void Main(uint3 id : SV_DispatchThreadID) {
            uint sum = id.x;
            for (uint turn = id.y / 2; turn < id.y; ++turn) sum += turn * 100;
            results[id.y * 24 + id.x] = sum;
        })");
    std::vector<std::uint32_t> results(24 * 16);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Dispatch(3, 2);
    for (std::uint32_t y = 0; y < 16; ++y)
        for (std::uint32_t x = 0; x < 24; ++x) {
            std::uint32_t sum = x;
            for (std::uint32_t turn = y / 2; turn < y; ++turn) sum += turn * 100;
            ASSERT_EQ(results[y * 24 + x], sum) << x << ", " << y;
        }
}

} // namespace
} // namespace Platform::Shaders
