#include "designer/widgets/designer_settings.h"

#include "env/env_manager.h"
#include "platform/settings_store.h"

#include <QHeaderView>
#include <QSettings>
#include <QTimer>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int headerSaveMilliseconds = 500;

std::unique_ptr<QSettings> settings()
{
    return platform::openSettings(platform::SettingsScope::User, ZECore::EnvManager::designerId());
}

} // namespace

QVariant readDesignerSetting(const QString &key, const QVariant &absent)
{
    return settings()->value(key, absent);
}

void writeDesignerSetting(const QString &key, const QVariant &value)
{
    settings()->setValue(key, value);
}

void keepHeader(QHeaderView *header, const QString &key)
{
    const QString place = u"Workspace/Headers/"_s + key;
    header->restoreState(readDesignerSetting(place).toByteArray());
    auto *later = new QTimer(header);
    later->setSingleShot(true);
    later->setInterval(headerSaveMilliseconds);
    QObject::connect(later, &QTimer::timeout, header, [header, place] { writeDesignerSetting(place, header->saveState()); });
    const auto changed = [later] { later->start(); };
    QObject::connect(header, &QHeaderView::sectionResized, later, changed);
    QObject::connect(header, &QHeaderView::sectionMoved, later, changed);
    QObject::connect(header, &QHeaderView::sortIndicatorChanged, later, changed);
}

} // namespace GuiLib
