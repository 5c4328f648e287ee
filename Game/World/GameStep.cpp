#include "World/GameStep.h"

#include "Mech/GameLog.h"

void Feedback::ShowStatus(std::string text, float seconds) {
    LogGame("{}", text);
    Show(std::move(text), seconds);
}

void Feedback::Show(std::string text, float seconds) {
    Status = std::move(text);
    StatusSeconds = seconds;
    IsMention = false;
}

void Feedback::Mention(std::string text) {
    const bool saysMore = StatusSeconds > 0 && !IsMention;
    if (saysMore) return LogGame("{}", text);
    ShowStatus(std::move(text));
    IsMention = true;
}
