#pragma once

struct SettingsValues;

// Hands settings to those who keep a copy: at start-up and after each submission. All others read them where they are used.
void putInForce(const SettingsValues &);

// The part of it that must be known before files and scripts are read.
void chooseLanguageEnvironment(const SettingsValues &);
