/*
 * Compiles a piece of HLSL, keeps what a test binds to its registers and runs its groups on the
 * calling thread. Binding only records pointers; Context() puts them in the order in which the
 * program lists its resources, and Dispatch() does so before it calls the entries. What is bound
 * must therefore outlive the run, and may be changed between runs.
 */
#pragma once

#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <tuple>

namespace Platform::Shaders {

/// A compiled snippet with what is bound to it. Without another word it uses all that this processor can do.
class TestShader {
public:
    TestShader(const char* target, std::string source, const char* entry = "Main",
               SimdLevel processor = DetectSimdLevel()) {
        CompileRequest request;
        request.File = "test.hlsl";
        request.Text = std::move(source);
        request.EntryPoint = entry;
        request.Target = target;
        request.IncludeFolders = {"Engine/Shaders"};
        request.Processor = processor;
        const CompileResult result = Compile(request);
        // Not a fatal assertion, which a constructor can't use; after a failure Code stays null
        // and Dispatch() does nothing.
        EXPECT_TRUE(result) << result.Messages;
        if (result) Code = Load(result.Bytecode);
        EXPECT_TRUE(Code);
    }

    void Bind(ResourceKind kind, std::uint32_t index, const void* first, std::uint32_t count = 1,
              std::uint32_t space = 0) {
        m_Bound[{kind, index, space}] = {first, count};
    }
    /// A buffer of values behind a t or u register.
    template <typename T>
    void BindBuffer(ResourceKind kind, std::uint32_t index, std::vector<T>& values) {
        // A map never moves its elements, so the pointer to this view stays good as others are
        // added. The vector mustn't grow after this.
        ResourceView& view = m_Views[{kind, index, 0}];
        view.Kind = ViewKind::Buffer;
        view.Data = reinterpret_cast<std::byte*>(values.data());
        view.Size = std::uint32_t(values.size() * sizeof(T));
        Bind(kind, index, &view);
    }

    const ShaderContext& Context() {
        static const ResourceView nothing[1];
        // The list is rebuilt in place, so a context from an earlier call shouldn't be used after
        // this one.
        m_Ranges.clear();
        for (const ShaderResource& resource : Code->Resources) {
            const auto found = m_Bound.find({resource.Kind, resource.Register, resource.Space});
            EXPECT_NE(found, m_Bound.end()) << resource.Name << " isn't bound";
            // An unbound resource fails the test but still gets an empty view, which keeps the
            // later ranges at their places.
            m_Ranges.push_back(found != m_Bound.end() ? found->second : ResourceRange{nothing, 1});
        }
        m_Context.Resources = m_Ranges.data();
        return m_Context;
    }
    void Dispatch(std::uint32_t x = 1, std::uint32_t y = 1, std::uint32_t z = 1) {
        if (!Code) return;
        const ShaderContext& context = Context();
        for (std::uint32_t k = 0; k < z; ++k)
            for (std::uint32_t j = 0; j < y; ++j)
                for (std::uint32_t i = 0; i < x; ++i) {
                    // Five groups in a row run as 0 and 1, 2 and 3, then 4 alone. The addition
                    // below steps over the second of a pair.
                    const bool isPair = Code->GroupPair && i + 1 < x;
                    (isPair ? Code->GroupPair : Code->Group)(context, i, j, k);
                    i += isPair;
                }
    }

    std::shared_ptr<const Program> Code;

private:
    using Key = std::tuple<ResourceKind, std::uint32_t, std::uint32_t>;
    std::map<Key, ResourceRange> m_Bound;
    std::map<Key, ResourceView> m_Views;
    std::vector<ResourceRange> m_Ranges;
    ShaderContext m_Context;
};

} // namespace Platform::Shaders
