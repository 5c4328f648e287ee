#include "World/GameStep.h"

#include "Mech/GameLog.h"

void Feedback::Say(std::string text, float seconds) {
    LogGame("{}", text);
    Show(std::move(text), seconds);
}

void Feedback::Show(std::string text, float seconds) {
    Status = std::move(text);
    StatusSeconds = seconds;
}
