#pragma once

// A lambda as the parameter of a function that is no template. It refers to the lambda and doesn't copy it,
// so it must not outlive the call.
//
//     UlxStatus CreateLevel(const Level& level, UlxFunctionRef<UlxStatus()> fill);
//     ...
//     CreateLevel(level, [&] { return Upload(pixels); });
template <class Signature>
class UlxFunctionRef;

template <class Result, class... Parameters>
class UlxFunctionRef<Result(Parameters...)> {
public:
    UlxFunctionRef() = default;
    template <class Function>
    UlxFunctionRef(const Function& function)
        : function(&function), call([](const void* erased, Parameters... arguments) -> Result {
              return (*static_cast<const Function*>(erased))(arguments...);
          }) {}

    explicit operator bool() const { return call != nullptr; }
    Result operator()(Parameters... arguments) const { return call(function, arguments...); }

private:
    const void* function = nullptr;
    Result (*call)(const void*, Parameters...) = nullptr;
};
