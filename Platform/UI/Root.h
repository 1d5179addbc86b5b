#pragma once
#include "Platform/UI/Component.h"
#include "Platform/UI/View.h"
#include <QWidget>

namespace UI {

// A window's content, or that of a part of a window of another kind. It paints all of its views, rebuilds those whose
// values have changed once per turn of the event loop, and everything when the language changes.
class Root : public QWidget {
public:
    explicit Root(View view, QWidget* parent = nullptr);
    ~Root() override;

    Size idealSize(Proposal offer = {});
    QSize sizeHint() const override;
    // Does at once what waits for the next turn.
    void settle();
    Element& element() const { return *m_top->children().front(); }

    // For elements.
    void rebuildLater(ComponentElement& component);
    void forget(ComponentElement& component) { m_dirty.erase(&component); }
    void layOutLater();
    void orderChanged() { m_orderChanged = true; }
    void afterLayout(std::function<void()> action); // once everything stands where it belongs
    void adopt(QWidget* widget);                    // from now on the window paints it, in its turn
    void render(QPainter& painter, QWidget& widget);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

private:
    void wake();
    void order();
    ElementPtr m_top; // around the view
    std::unique_ptr<Platform::Observation> m_language;
    QList<QWidget*> m_order;
    std::set<ComponentElement*> m_dirty;
    std::vector<std::function<void()>> m_after;
    bool m_queued = false, m_needsLayout = false, m_orderChanged = false, m_rendering = false;
};

} // namespace UI
