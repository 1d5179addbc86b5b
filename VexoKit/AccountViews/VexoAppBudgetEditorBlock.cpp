/*
 * Shows a collapsible form in which the daily and the monthly cap are typed, saved and removed
 * through the account store. Opening it copies the store's caps into two text fields; a save
 * parses both texts and hands them over together. The store does one budget change at a time as
 * far as this form is concerned, so a save asked for meanwhile is remembered as a flag and run
 * afterwards. The outcome appears as one message between the fields and the buttons.
 */
#include "VexoKit/AccountViews/VexoAppBudgetEditorBlock.h"
#include "VexoKit/AccountViews/VexoCreditsUIFormatter.h"
#include "VexoKit/Look/VexoLook.h"

using namespace UI;
using namespace VexoGlassTokens;

namespace {

struct VexoBudgetEditorUIState : Platform::TaskOwner {
    enum class Message { none, invalid, saved, removed };
    Published<bool> isExpanded;
    Published<QString> dailyLimitText, monthlyLimitText;
    Published<Message> message;
    bool isSaveWanted = false;

    // Overwrites whatever is typed, so it runs when the form opens and after a removal, not
    // whenever the store changes. A missing cap becomes an empty field.
    void hydrate(const VexoAppBudgetStatus& budget) {
        dailyLimitText = VexoCreditsUIFormatter::editableNumberText(budget.dailyLimitCredits);
        monthlyLimitText = VexoCreditsUIFormatter::editableNumberText(budget.monthlyLimitCredits);
        message = Message::none;
    }

    // Enter can ask for a save while another is under way. The flag is cleared before the fields
    // are read, so a request that arrives during the await brings one more pass: with 5 on its
    // way, typing 50 and pressing Enter sends 50 next. Several such requests end in a single pass
    // with the latest text.
    QCoro::Task<> saveCaps(VexoCreditsAccountStore& store) {
        isSaveWanted = true;
        if (*store.isSavingBudget) co_return; // follows that one
        while (std::exchange(isSaveWanted, false)) {
            const auto typed = std::pair(*dailyLimitText, *monthlyLimitText);
            const auto daily = VexoCreditsUIFormatter::parseLimitInput(typed.first);
            const auto monthly = VexoCreditsUIFormatter::parseLimitInput(typed.second);
            const bool valid = daily.valid && monthly.valid;
            message = valid ? Message::none : Message::invalid;
            // Invalid input stops here before the store is called. A refused save leaves the
            // message at none.
            const bool isSaved = valid && co_await store.saveAppBudget({daily.value, monthly.value});
            // What has been typed since isn't saved, and stands beside the message.
            if (isSaved && typed == std::pair(*dailyLimitText, *monthlyLimitText)) message = Message::saved;
        }
    }

    // A save requested while the store was busy with the deletion has returned early and left its
    // flag, so it is run from here and decides the message. Text changed during the deletion
    // stays, because emptying the fields would throw it away.
    QCoro::Task<> removeCaps(VexoCreditsAccountStore& store) {
        message = Message::none;
        const auto typed = std::pair(*dailyLimitText, *monthlyLimitText);
        const bool isRemoved = co_await store.deleteAppBudget();
        if (isSaveWanted) co_return co_await saveCaps(store);
        if (!isRemoved || typed != std::pair(*dailyLimitText, *monthlyLimitText)) co_return;
        hydrate({});
        // Has to follow hydrate, which resets the message.
        message = Message::removed;
    }
};

View editorMessage(const VexoCreditsContext& context, VexoBudgetEditorUIState::Message message) {
    const auto say = [&](const char* en, const char* tr, const QColor& color) {
        return Text(context.t(en, tr)).font(11).foreground(color);
    };
    switch (message) {
    case VexoBudgetEditorUIState::Message::invalid:
        return say("Enter valid non-negative numbers (or leave blank for unlimited).",
                   "Geçerli, negatif olmayan sayılar girin (limitsiz için boş bırakın).", danger);
    case VexoBudgetEditorUIState::Message::saved:
        return say("App limits updated.", "Uygulama limitleri güncellendi.", success);
    case VexoBudgetEditorUIState::Message::removed: return say("Caps removed.", "Limitler kaldırıldı.", success);
    case VexoBudgetEditorUIState::Message::none: break;
    }
    return {};
}

View capsForm(const VexoCreditsContext& context, VexoBudgetEditorUIState& state) {
    auto& store = context.store;
    const auto save = [&] { return state.saveCaps(store); };
    const auto field = [&](const QString& caption, Published<QString>& text) {
        return VexoField(caption, context.t("Unlimited", "Limitsiz"), text, {.onSubmit = save});
    };
    const auto clear = [&] {
        return VexoButton(context.t("Clear", "Kaldır"), {}, [&] { return state.removeCaps(store); })
            .disabled(*store.isSavingBudget);
    };
    const auto budget = store.currentAppBudget();
    const View fields = Row(8, {field(context.t("Daily Cap (cr)", "Günlük Limit (kr)"), state.dailyLimitText),
                                field(context.t("Monthly Cap (cr)", "Aylık Limit (kr)"), state.monthlyLimitText)});
    // Clear depends on the caps the store holds, not on the text in the fields, so it is absent
    // until a limit has been saved.
    const View buttons = Row(8, {VexoBusyButton(context.t("Save Caps", "Limitleri Kaydet"), {},
                                                {.busy = *store.isSavingBudget, .primary = true}, save),
                                 when(budget && budget->hasAnyLimit(), clear)});
    return VexoWell(Column(8, Leading, {fields, editorMessage(context, *state.message), buttons}), {.padding = 10});
}

} // namespace

View VexoAppBudgetEditorBlock(const VexoCreditsContext& context) {
    return Component([context](VexoBudgetEditorUIState& state) {
        const bool isExpanded = *state.isExpanded;
        // The fields are filled before the form opens, so it starts from the store's caps and
        // drops text left unsaved by an earlier opening.
        const auto expand = [&state, &store = context.store](bool open) {
            if (open) state.hydrate(store.currentAppBudget().value_or(VexoAppBudgetStatus()));
            state.isExpanded = open;
        };
        const QString title = context.t("App Spending Caps", "Uygulama Harcama Limitleri");
        const QString hint = isExpanded ? context.t("Hide", "Gizle") : context.t("Edit", "Düzenle");
        const View header = Row(6, {Text(title).font(11.5, QFont::DemiBold).foreground(textPrimary), Spacer(),
                                    Text(hint).font(11, QFont::Medium).foreground(textSecondary)});
        return Disclosure(header, {isExpanded, expand}, [&] { return capsForm(context, state); });
    });
}
