#pragma once
#include "Platform/UI/Binding.h"
#include "Platform/UI/Controls/ControlSize.h"
#include "Platform/UI/View.h"

namespace UI {

// For the toggles inside a view: view.with(ToggleStyle::CheckBox)
enum class ToggleStyle { Switch, CheckBox };

// A switch stands behind its label, a check box before it. A click on the label counts too.
View Toggle(const View& label, const Binding<bool>& on);
View Toggle(const QString& label, const Binding<bool>& on);

} // namespace UI
