/*
 * Writes made-up power supplies below a fake root and compares what PowerStatus::sample makes of
 * them. The expected values give, in this order, whether there is a battery, its percentage,
 * whether it discharges and whether it charges.
 */
#include "Platform/Desktop/PowerStatus.h"
#include "Tests/Support/FakeHost.h"
#include <gtest/gtest.h>

using Platform::PowerStatus;

// Each fact becomes a file named after its key. Several calls with one name add up to one supply.
static void addSupply(const FakeHost& host, const QString& name, const QMap<QString, QByteArray>& facts) {
    for (auto it = facts.begin(); it != facts.end(); ++it)
        host.write(QStringLiteral("/sys/class/power_supply/%1/%2").arg(name, it.key()), it.value() + '\n');
}

TEST(PowerStatus, ADesktopHasNoBattery) {
    const FakeHost host;
    EXPECT_EQ(PowerStatus::sample(host.root()), PowerStatus());
    addSupply(host, "AC", {{"type", "Mains"}, {"online", "1"}});
    // The scope marks the battery of a peripheral, so its 10 percent must not count as the host's.
    addSupply(host, "hidpp_battery_0",
              {{"type", "Battery"}, {"scope", "Device"}, {"capacity", "10"}, {"status", "Discharging"}});
    EXPECT_EQ(PowerStatus::sample(host.root()), (PowerStatus{false, 100, false, false}));
}

TEST(PowerStatus, ALaptopTellsItsChargeByWhateverItsBatteryMeasures) {
    // 4321000 of 5000000 is 86.4 percent and gives 86; 5100 of 5000 would be 102 and is capped at
    // 100. With no figures the charge is taken as 100.
    const struct {
        QMap<QString, QByteArray> battery;
        PowerStatus status;
    } cases[] = {
        {{{"status", "Discharging"}, {"charge_now", "4321000"}, {"charge_full", "5000000"}}, {true, 86, true, false}},
        {{{"status", "Charging"}, {"energy_now", "5100"}, {"energy_full", "5000"}}, {true, 100, false, true}},
        {{{"status", "Not charging"}, {"capacity", "57"}}, {true, 57, false, false}},
        {{{"status", "Full"}}, {true, 100, false, false}},
        {{{"present", "0"}, {"capacity", "57"}}, {}},
    };
    for (const auto& test : cases) {
        const FakeHost host;
        addSupply(host, "BAT0", test.battery);
        addSupply(host, "BAT0", {{"type", "Battery"}});
        EXPECT_EQ(PowerStatus::sample(host.root()), test.status) << test.status.percent;
    }
}

TEST(PowerStatus, TwoBatteriesAreOne) {
    const FakeHost host;
    addSupply(host, "BAT0",
              {{"type", "Battery"}, {"status", "Not charging"}, {"energy_now", "0"}, {"energy_full", "20"}});
    addSupply(host, "BAT1",
              {{"type", "Battery"}, {"status", "Discharging"}, {"energy_now", "60"}, {"energy_full", "60"}});
    // The charges are added up before dividing: 0 + 60 of 20 + 60 is 75 percent, where the mean of
    // both percentages would be 50.
    EXPECT_EQ(PowerStatus::sample(host.root()), (PowerStatus{true, 75, true, false}));
}
