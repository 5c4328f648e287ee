/*
 * Translates the arithmetic of a module into C++ expressions on single components.
 * WriteInstruction looks an operation up in a table first and then offers it to the writers for
 * composites, matrices, memory and textures until one accepts it. Whatever computes ends in Define
 * or DefineAll, which give the result its variables, while regrouping of components ends in Alias
 * and mostly costs no code. Expressions are plain text that is repeated wherever it is used, so
 * intermediate results that are needed more than once go through Stored.
 */
#include "Platform/ShaderCompiler/LaneWriter.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <algorithm>
#include <stdexcept>

namespace Platform::Shaders {
namespace {

/// Operations that do the same to each component: a function of ShaderRuntime.h or an operator.
const std::unordered_map<int, const char*> kComponentWise = {
    {spv::OpFNegate, "-"},
    {spv::OpSNegate, "-"},
    {spv::OpFAdd, "+"},
    {spv::OpFSub, "-"},
    {spv::OpFMul, "*"},
    {spv::OpFDiv, "/"},
    {spv::OpIAdd, "+"},
    {spv::OpISub, "-"},
    {spv::OpIMul, "*"},
    {spv::OpFRem, "fmod"},
    {spv::OpFMod, "fmod"},
    {spv::OpUDiv, "divu"},
    {spv::OpUMod, "remu"},
    {spv::OpSDiv, "divi"},
    {spv::OpSRem, "remi"},
    {spv::OpSMod, "remi"},
    {spv::OpNot, "~"},
    {spv::OpBitwiseAnd, "&"},
    {spv::OpBitwiseOr, "|"},
    {spv::OpBitwiseXor, "^"},
    {spv::OpShiftLeftLogical, "shl"},
    {spv::OpShiftRightLogical, "shr"},
    {spv::OpShiftRightArithmetic, "sar"},
    {spv::OpBitCount, "countbits"},
    {spv::OpBitReverse, "reversebits"},
    {spv::OpBitFieldInsert, "fieldinsert"},
    {spv::OpBitFieldSExtract, "fieldi"},
    {spv::OpBitFieldUExtract, "fieldu"},
    {spv::OpLogicalAnd, "both"},
    {spv::OpLogicalOr, "either"},
    {spv::OpLogicalNot, "inverse"},
    {spv::OpLogicalEqual, "same"},
    {spv::OpLogicalNotEqual, "differ"},
    {spv::OpIEqual, "=="},
    {spv::OpINotEqual, "!="},
    {spv::OpSLessThan, "<"},
    {spv::OpSLessThanEqual, "<="},
    {spv::OpSGreaterThan, ">"},
    {spv::OpSGreaterThanEqual, ">="},
    {spv::OpULessThan, "ltu"},
    {spv::OpULessThanEqual, "leu"},
    {spv::OpUGreaterThan, "gtu"},
    {spv::OpUGreaterThanEqual, "geu"},
    {spv::OpFOrdEqual, "=="},
    {spv::OpFOrdNotEqual, "!="},
    {spv::OpFUnordNotEqual, "!="},
    {spv::OpFOrdLessThan, "<"},
    {spv::OpFOrdLessThanEqual, "<="},
    {spv::OpFOrdGreaterThan, ">"},
    {spv::OpFOrdGreaterThanEqual, ">="},
    {spv::OpFUnordEqual, "equalornan"},
    {spv::OpFUnordLessThan, "lessornan"},
    {spv::OpFUnordLessThanEqual, "lessequalornan"},
    {spv::OpFUnordGreaterThan, "greaterornan"},
    {spv::OpFUnordGreaterThanEqual, "greaterequalornan"},
    {spv::OpIsNan, "isnan"},
    {spv::OpIsInf, "isinf"},
    {spv::OpConvertFToS, "ftoi"},
    {spv::OpConvertFToU, "ftou"},
    {spv::OpConvertSToF, "itof"},
    {spv::OpConvertUToF, "utof"},
    {spv::OpQuantizeToF16, "quantize"},
    {spv::OpDPdx, "ddx"},
    {spv::OpDPdxFine, "ddx"},
    {spv::OpDPdxCoarse, "ddx"},
    {spv::OpDPdy, "ddy"},
    {spv::OpDPdyFine, "ddy"},
    {spv::OpDPdyCoarse, "ddy"},
    {spv::OpFwidth, "fwidth"},
    {spv::OpFwidthFine, "fwidth"},
    {spv::OpFwidthCoarse, "fwidth"},
};

// Looked up before the switch in WriteExtended, which holds the functions that mix components,
// choose by constants or give several results. Round can share an entry with RoundEven because
// GLSL.std.450 leaves the direction at one half open.
const std::unordered_map<int, const char*> kExtended = {
    {GLSLstd450Round, "round"},       {GLSLstd450RoundEven, "round"},   {GLSLstd450Trunc, "trunc"},
    {GLSLstd450FAbs, "absf"},         {GLSLstd450SAbs, "absi"},         {GLSLstd450FSign, "sign"},
    {GLSLstd450SSign, "signi"},       {GLSLstd450Floor, "floor"},       {GLSLstd450Ceil, "ceil"},
    {GLSLstd450Fract, "frac"},        {GLSLstd450Radians, "radians"},   {GLSLstd450Degrees, "degrees"},
    {GLSLstd450Sin, "sin"},           {GLSLstd450Cos, "cos"},           {GLSLstd450Tan, "tan"},
    {GLSLstd450Asin, "asin"},         {GLSLstd450Acos, "acos"},         {GLSLstd450Atan, "atan"},
    {GLSLstd450Sinh, "sinh"},         {GLSLstd450Cosh, "cosh"},         {GLSLstd450Tanh, "tanh"},
    {GLSLstd450Atan2, "atan2"},       {GLSLstd450Pow, "pow"},           {GLSLstd450Exp, "exp"},
    {GLSLstd450Log, "log"},           {GLSLstd450Exp2, "exp2"},         {GLSLstd450Log2, "log2"},
    {GLSLstd450Sqrt, "sqrt"},         {GLSLstd450InverseSqrt, "rsqrt"}, {GLSLstd450UMin, "minu"},
    {GLSLstd450SMin, "mini"},         {GLSLstd450UMax, "maxu"},         {GLSLstd450SMax, "maxi"},
    {GLSLstd450FMix, "lerp"},         {GLSLstd450Step, "step"},         {GLSLstd450SmoothStep, "smoothstep"},
    {GLSLstd450Fma, "mad"},           {GLSLstd450Ldexp, "ldexp"},       {GLSLstd450FindILsb, "lowbit"},
    {GLSLstd450FindSMsb, "highbits"}, {GLSLstd450FindUMsb, "highbit"},  {GLSLstd450UClamp, "clampu"},
    {GLSLstd450SClamp, "clampi"},
};

} // namespace

// The writers return false for an operation that isn't theirs, so the chain stops at the first
// that took it. If none does, the translation of the whole module fails with an exception.
void LaneWriter::WriteInstruction(const Instruction& instruction) {
    if (const auto known = kComponentWise.find(instruction.Op); known != kComponentWise.end()) {
        ComponentWise(instruction, known->second, instruction.Args);
        return;
    }
    if (instruction.Op == spv::OpExtInst) {
        WriteExtended(instruction);
        return;
    }
    if (WriteComposite(instruction) || WriteMatrix(instruction) || WriteMemory(instruction) ||
        WriteTexture(instruction))
        return;
    throw std::runtime_error(fmt::format("an operation isn't supported (SPIR-V {})", int(instruction.Op)));
}

// An operand with fewer parts repeats its last one, which is how a scalar meets a vector: with
// sizes 3 and 1, part 2 of the result takes parts 2 and 0. Components are defined one by one, so
// some can stay uniform while others vary.
void LaneWriter::ComponentWise(const Instruction& instruction, std::string_view operation,
                               std::span<const Id> operands) {
    std::vector<Value> values;
    for (Id operand : operands) values.push_back(ValueOf(operand));
    const std::vector<TypeKind> kinds = PartKinds(instruction.Type);
    for (std::size_t i = 0; i < kinds.size(); ++i) {
        std::vector<Part> parts;
        for (const Value& value : values) parts.push_back(value[std::min(i, value.size() - 1)]);
        const Part result = Call(operation, parts);
        Define(instruction, i, kinds[i], result.Text, result.Varying);
    }
}

// Returns whether the operation was one of these. Dynamic indices, choices, casts and tests get
// variables; the other cases only rearrange the parts they are given.
bool LaneWriter::WriteComposite(const Instruction& instruction) {
    const auto& args = instruction.Args;
    switch (instruction.Op) {
    case spv::OpCompositeExtract:
    case spv::OpCompositeInsert: {
        // Both walk down the indices to the part they mean.
        const bool insert = instruction.Op == spv::OpCompositeInsert;
        Id type = 0;
        std::uint32_t offset = 0;
        // An insertion has the new part in args[0] and the whole in args[1], so its indices start
        // one later than those of an extraction.
        const Id whole = args[insert ? 1 : 0];
        type = insert ? instruction.Type : TypeOf(whole);
        for (std::size_t i = insert ? 2 : 1; i < args.size(); ++i) {
            const TypeInfo& info = m_Module.Type(type);
            if (info.Kind == TypeKind::Struct) {
                offset += m_Layout.MemberOffset(type, args[i], Packing::Slots);
                type = info.Members[args[i]];
            } else {
                // Offsets count parts of the flat value, not bytes. Column 2, row 1 of a 4 x 4
                // matrix is part 2 * 4 + 1 = 9.
                offset += args[i] * m_Layout.StrideOf(type, Packing::Slots);
                type = info.Element;
            }
        }
        // This is a copy, so writing the inserted part into it leaves the value of the original
        // composite alone.
        Value value = ValueOf(whole);
        if (insert) {
            const Value part = ValueOf(args[0]);
            std::ranges::copy(part, value.begin() + offset);
            Alias(instruction, std::move(value));
        } else {
            const auto begin = value.begin() + offset;
            // After the walk, "type" is that of the part, and its leaf count says how many
            // components to take: four for a column of four rows, one for a number.
            Alias(instruction, Value(begin, begin + m_Layout.LeafCount(type)));
        }
        return true;
    }
    case spv::OpCompositeConstruct: {
        Value value;
        // Members can be vectors themselves. Their parts are strung together, so a vector of two
        // and two numbers make a vector of four.
        for (Id part : args)
            for (Part& component : ValueOf(part)) value.push_back(std::move(component));
        Alias(instruction, std::move(value));
        return true;
    }
    case spv::OpVectorShuffle: {
        Value both = ValueOf(args[0]), value;
        for (Part& part : ValueOf(args[1])) both.push_back(std::move(part));
        // Indices run on from the first vector into the second: with three components each, 4
        // means component 1 of the second. SPIR-V marks a component without a source by an index
        // of all ones, for which any value will do, so the first part stands in.
        for (std::size_t i = 2; i < args.size(); ++i) value.push_back(args[i] < both.size() ? both[args[i]] : both[0]);
        Alias(instruction, std::move(value));
        return true;
    }
    case spv::OpCopyObject:
    case spv::OpCopyLogical:
        Alias(instruction, ValueOf(args[0]));
        return true;
    case spv::OpVectorExtractDynamic: {
        const Value vector = ValueOf(args[0]);
        const Part index = ValueOf(args[1])[0];
        // Starts from component 0 and wraps a sel around it for each further one. Three components
        // give sel(i == 2, z, sel(i == 1, y, x)), so an index out of range yields component 0.
        Part result = vector[0];
        for (std::size_t i = 1; i < vector.size(); ++i) {
            const Part here = Call("==", std::array{index, Part{fmt::format("{}", i), false}});
            result = Call("sel", std::array{here, vector[i], result});
        }
        DefineAll(instruction, {result});
        return true;
    }
    case spv::OpVectorInsertDynamic: {
        Value vector = ValueOf(args[0]);
        const Part part = ValueOf(args[1])[0], index = ValueOf(args[2])[0];
        // Every component compares the index with its own number and takes the new part or stays
        // as it was. An index out of range therefore changes nothing. The result has variables of
        // its own, so the old vector remains readable.
        for (std::size_t i = 0; i < vector.size(); ++i) {
            const Part here = Call("==", std::array{index, Part{fmt::format("{}", i), false}});
            vector[i] = Call("sel", std::array{here, part, vector[i]});
        }
        DefineAll(instruction, vector);
        return true;
    }
    case spv::OpSelect:
        // A single condition for whole vectors works too, as ComponentWise repeats it for each
        // component.
        ComponentWise(instruction, "sel", args);
        return true;
    case spv::OpBitcast: {
        // Going part by part requires as many components in the source as in the result. Whatever
        // isn't Float is treated as an integer.
        const char* cast = ScalarKind(instruction.Type) == TypeKind::Float ? "asfloat" : "asint";
        ComponentWise(instruction, cast, args);
        return true;
    }
    case spv::OpAny:
    case spv::OpAll: {
        const Value value = ValueOf(args[0]);
        // Joins the components from the left with one call each; a single component passes through
        // unchanged.
        Part result = value[0];
        for (std::size_t i = 1; i < value.size(); ++i)
            result = Call(instruction.Op == spv::OpAny ? "either" : "both", std::array{result, value[i]});
        DefineAll(instruction, {result});
        return true;
    }
    default:
        return false;
    }
}

// Adds strictly from the left, as ((a + b) + c), which fixes how the floats round. There must be
// at least one term.
LaneWriter::Part LaneWriter::Sum(const Value& terms) {
    Part sum = terms[0];
    for (std::size_t i = 1; i < terms.size(); ++i) sum = Call("+", std::array{sum, terms[i]});
    return sum;
}

// Returns an expression and writes no line; callers that use the result several times pass it to
// Stored. The first vector sets the length, so the second must be at least as long.
LaneWriter::Part LaneWriter::Dot(const Value& a, const Value& b) {
    Value terms;
    for (std::size_t i = 0; i < a.size(); ++i) terms.push_back(Call("*", std::array{a[i], b[i]}));
    return Sum(terms);
}

// The line is written at once, ahead of the statement that will use the name. The variable is a
// float in either form, so integer expressions don't belong here.
LaneWriter::Part LaneWriter::Stored(Part part) {
    const std::string name = Fresh(part.Varying ? "F" : "float");
    Line("{} = {};", name, part.Text);
    return {name, part.Varying};
}

bool LaneWriter::WriteMatrix(const Instruction& instruction) {
    const auto& args = instruction.Args;
    // Cuts the flat value into its columns, which lie one behind the other: with three rows,
    // column 1 is made of parts 3 to 5.
    const auto columns = [&](Id id) {
        const TypeInfo& type = m_Module.Type(TypeOf(id));
        const Value flat = ValueOf(id);
        const std::size_t rows = m_Module.Type(type.Element).Count;
        std::vector<Value> result;
        for (std::size_t i = 0; i < type.Count; ++i)
            result.emplace_back(flat.begin() + i * rows, flat.begin() + (i + 1) * rows);
        return result;
    };
    // Multiplies each row with the vector and appends the sums to "result" without clearing it.
    // The product of two matrices relies on that, adding one column after another.
    const auto transform = [&](const std::vector<Value>& matrix, const Value& vector, Value& result) {
        for (std::size_t row = 0; row < matrix[0].size(); ++row) {
            Value terms;
            for (std::size_t i = 0; i < matrix.size(); ++i)
                terms.push_back(Call("*", std::array{matrix[i][row], vector[i]}));
            result.push_back(Sum(terms));
        }
    };
    Value result;
    switch (instruction.Op) {
    case spv::OpDot:
        result.push_back(Dot(ValueOf(args[0]), ValueOf(args[1])));
        break;
    case spv::OpVectorTimesScalar:
    case spv::OpMatrixTimesScalar:
        // The scalar has one part, which ComponentWise repeats; it defines the results itself, so
        // DefineAll below must not run again.
        ComponentWise(instruction, "*", args);
        return true;
    case spv::OpMatrixTimesVector:
        transform(columns(args[0]), ValueOf(args[1]), result);
        break;
    case spv::OpVectorTimesMatrix:
        // A vector on the left meets the columns of the matrix instead of its rows, so each
        // component is one dot product.
        for (const Value& column : columns(args[1])) result.push_back(Dot(ValueOf(args[0]), column));
        break;
    case spv::OpMatrixTimesMatrix:
        // Each column of the right matrix is transformed by the left one, which gives the columns
        // of the product in the order they are stored.
        for (const Value& column : columns(args[1])) transform(columns(args[0]), column, result);
        break;
    case spv::OpOuterProduct:
        // The second vector runs in the outer loop because each of its components scales the first
        // vector into one whole column.
        for (const Part& right : ValueOf(args[1]))
            for (const Part& left : ValueOf(args[0])) result.push_back(Call("*", std::array{left, right}));
        break;
    case spv::OpTranspose: {
        const std::vector<Value> matrix = columns(args[0]);
        // Reads across the columns row by row: the columns (a, b, c) and (d, e, f) become (a, d),
        // (b, e) and (c, f). Nothing is computed, so an alias is enough.
        for (std::size_t row = 0; row < matrix[0].size(); ++row)
            for (const Value& column : matrix) result.push_back(column[row]);
        Alias(instruction, std::move(result));
        return true;
    }
    default:
        return false;
    }
    DefineAll(instruction, result);
    return true;
}

// Args holds the instruction set, the number of the function and then the operands. Cases that
// call ComponentWise return at once, because it has already defined the result; the others fill
// "result" for DefineAll at the end.
void LaneWriter::WriteExtended(const Instruction& instruction) {
    const auto operation = GLSLstd450(instruction.Args[1]);
    const std::span<const Id> operands = std::span(instruction.Args).subspan(2);
    if (const auto known = kExtended.find(operation); known != kExtended.end()) {
        ComponentWise(instruction, known->second, operands);
        return;
    }

    // Tells whether an operand is a constant of the module, in which case its value is known while
    // the code is being written.
    const auto isNumber = [&](Id id) { return m_Module.Constants.contains(id); };
    const Value first = ValueOf(operands[0]);
    Value result;
    switch (operation) {
    case GLSLstd450FMin:
    case GLSLstd450NMin:
    case GLSLstd450FMax:
    case GLSLstd450NMax: {
        // minn and maxn are chosen when an operand is constant, and the constant goes second: the
        // minimum of 0.5 and x is written as minn(x, 0.5f). If both vary or are unknown until the
        // shader runs, minf and maxf are called in the given order.
        const bool smaller = operation == GLSLstd450FMin || operation == GLSLstd450NMin;
        if (isNumber(operands[1]))
            ComponentWise(instruction, smaller ? "minn" : "maxn", operands);
        else if (isNumber(operands[0]))
            ComponentWise(instruction, smaller ? "minn" : "maxn", std::array{operands[1], operands[0]});
        else
            ComponentWise(instruction, smaller ? "minf" : "maxf", operands);
        return;
    }
    case GLSLstd450FClamp:
    case GLSLstd450NClamp:
        // Both bounds must be constants for clampn; a single computed one is enough to fall back
        // to clampf.
        ComponentWise(instruction, isNumber(operands[1]) && isNumber(operands[2]) ? "clampn" : "clampf", operands);
        return;
    case GLSLstd450Length:
        result.push_back(Call("sqrt", std::array{Dot(first, first)}));
        break;
    case GLSLstd450Distance: {
        const Value second = ValueOf(operands[1]);
        Value way;
        // The dot product names each difference twice, so it is stored first rather than
        // subtracted twice.
        for (std::size_t i = 0; i < first.size(); ++i)
            way.push_back(Stored(Call("-", std::array{first[i], second[i]})));
        result.push_back(Call("sqrt", std::array{Dot(way, way)}));
        break;
    }
    case GLSLstd450Normalize: {
        // One reciprocal root serves all components. Without the variable, the whole dot product
        // would be written out again for each.
        const Part scale = Stored(Call("rsqrt", std::array{Dot(first, first)}));
        for (const Part& part : first) result.push_back(Call("*", std::array{part, scale}));
        break;
    }
    case GLSLstd450Cross: {
        const Value second = ValueOf(operands[1]);
        for (int i = 0; i < 3; ++i) {
            // The indices go round in a circle: for i = 0 they are 1 and 2, which gives a1 * b2 -
            // a2 * b1, and for i = 2 they are 0 and 1.
            const int j = (i + 1) % 3, k = (i + 2) % 3;
            result.push_back(Call("-", std::array{Call("*", std::array{first[j], second[k]}),
                                                  Call("*", std::array{first[k], second[j]})}));
        }
        break;
    }
    case GLSLstd450Reflect: {
        const Value normal = ValueOf(operands[1]);
        // Twice the dot product is the same for all components; each then subtracts its part of
        // the normal times that scale.
        const Part scale = Stored(Call("*", std::array{Part{"2.0f", false}, Dot(normal, first)}));
        for (std::size_t i = 0; i < first.size(); ++i)
            result.push_back(Call("-", std::array{first[i], Call("*", std::array{normal[i], scale})}));
        break;
    }
    case GLSLstd450Refract: {
        const Value normal = ValueOf(operands[1]);
        // The cosine and k belong to the whole vector and are stored, while eta is a scalar that
        // every component receives as it is.
        const Part eta = ValueOf(operands[2])[0], cosine = Stored(Dot(normal, first));
        const Part k = Stored(Call("refractk", std::array{eta, cosine}));
        for (std::size_t i = 0; i < first.size(); ++i)
            result.push_back(Call("refract", std::array{first[i], normal[i], eta, cosine, k}));
        break;
    }
    case GLSLstd450FaceForward: {
        // The sign comes from the third operand, the reference normal, and the second, the
        // incoming direction. The first is the vector that gets turned.
        const Part side = Stored(Dot(ValueOf(operands[2]), ValueOf(operands[1])));
        for (const Part& part : first) result.push_back(Call("facing", std::array{part, side}));
        break;
    }
    case GLSLstd450Determinant:
        result.push_back(Determinant(operands[0]));
        break;
    case GLSLstd450FrexpStruct: {
        // The result is a structure of two members, so all mantissas come before all exponents:
        // for two components m0, m1, e0, e1. DefineAll takes the kind of each part from that
        // structure.
        for (const Part& part : first) result.push_back(Call("mantissaof", std::array{part}));
        for (const Part& part : first) result.push_back(Call("exponentof", std::array{part}));
        break;
    }
    case GLSLstd450ModfStruct: {
        // The same order as above: fractions first, then whole numbers.
        for (const Part& part : first) result.push_back(Call("modf", std::array{part}));
        for (const Part& part : first) result.push_back(Call("trunc", std::array{part}));
        break;
    }
    case GLSLstd450Frexp:
    case GLSLstd450Modf: {
        Value whole;
        for (const Part& part : first) {
            result.push_back(Call(operation == GLSLstd450Modf ? "modf" : "mantissaof", std::array{part}));
            whole.push_back(Call(operation == GLSLstd450Modf ? "trunc" : "exponentof", std::array{part}));
        }
        // The older forms return one half of the answer and store the other through a pointer, so
        // the whole numbers or exponents are written to memory here.
        WriteStore(PointerTo(operands[1]), whole);
        break;
    }
    case GLSLstd450PackHalf2x16:
        // The two components of the vector become the two operands of a single call.
        result.push_back(Call("packhalf", first));
        break;
    case GLSLstd450UnpackHalf2x16:
        result.push_back(Call("halftof", first));
        // The first component comes from the word as it stands, the second from its upper half,
        // moved down by 16 bits.
        result.push_back(Call("halftof", std::array{Call("shr", std::array{first[0], Part{"16", false}})}));
        break;
    default:
        throw std::runtime_error(fmt::format("a function isn't supported (number {})", int(operation)));
    }
    DefineAll(instruction, result);
}

// Needs a square matrix: "size" is the number of columns and serves as the number of rows too.
LaneWriter::Part LaneWriter::Determinant(Id matrix) {
    const Value flat = ValueOf(matrix);
    const std::size_t size = m_Module.Type(TypeOf(matrix)).Count;
    // By the first column, over the rows that are left.
    const std::function<Part(std::size_t, std::vector<std::size_t>)> minor = [&](std::size_t column,
                                                                                 std::vector<std::size_t> rows) {
        // With one row left, the minor is a single element of the last column. The recursion moves
        // one column to the right each time it drops a row, so both run out together.
        if (rows.size() == 1) return flat[column * size + rows[0]];
        Part sum;
        for (std::size_t i = 0; i < rows.size(); ++i) {
            std::vector<std::size_t> rest = rows;
            rest.erase(rest.begin() + i);
            const Part term = Call("*", std::array{flat[column * size + rows[i]], minor(column + 1, rest)});
            // Signs alternate, starting with plus. For two columns this gives flat[0] * flat[3] -
            // flat[1] * flat[2].
            sum = i == 0 ? term : Call(i % 2 ? "-" : "+", std::array{sum, term});
        }
        // Storing each minor keeps the text of the larger ones short: a 4 x 4 matrix takes 12
        // variables for its 2 x 2 minors, 4 for the 3 x 3 ones and 1 for the total.
        return Stored(sum);
    };
    std::vector<std::size_t> rows(size);
    for (std::size_t i = 0; i < size; ++i) rows[i] = i;
    return minor(0, rows);
}

} // namespace Platform::Shaders
