/*
 * Decides which line holds the status: newer lines replace older ones, mentions give way, and
 * after ShowEnd the text stays.
 */
#include "World/GameStep.h"

#include "Mech/GameLog.h"

void Feedback::ShowStatus(std::string text, float seconds) {
    LogGame("{}", text);
    Show(std::move(text), seconds);
}

void Feedback::Show(std::string text, float seconds) {
    if (IsEnd) return;
    Status = std::move(text);
    StatusSeconds = seconds;
    IsMention = false;
}

void Feedback::Mention(std::string text) {
    if (StatusSeconds > 0 && !IsMention) return LogGame("{}", text);
    ShowStatus(std::move(text));
    // Set last, because Show has just cleared it.
    IsMention = true;
}

void Feedback::ShowEnd(std::string text) {
    ShowStatus(std::move(text));
    IsEnd = true;
}
