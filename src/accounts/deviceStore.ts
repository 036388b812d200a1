/*
 * Keeps the device list and this installation's own record in one store. `registerDevice` sets the
 * own record, `loadDevices` replaces the list, and the gateway listener gets the store itself to
 * write status events into it. Both server calls check after their wait whether the answer still
 * counts. A reset empties the store; a reconnect loads the list again.
 */
import { create } from "zustand";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import { latestOnly, singleFlight } from "#src/services/flow.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { startDeviceListener } from "./devices/gatewayListener.ts";
import { log } from "./devices/log.ts";
import type { Device, DeviceState } from "./devices/state.ts";
import { describeInstallation } from "./devices/thisInstallation.ts";
import { DeviceApi } from "./deviceApi.ts";

export { onDevicePresenceChange } from "./devices/gatewayListener.ts";
export type { Device } from "./devices/state.ts";
export { isOnlineDeviceStatus } from "./devices/statusEvent.ts";

const EMPTY = { devices: [], currentDevice: null, registered: false };

const loads = latestOnly();
const registrations = singleFlight<boolean>();

/** The devices on which the signed-in user works; this installation is one of them. */
export const useDeviceStore = create<DeviceState>()((set, get, store) => ({
  ...EMPTY,
  getCurrentFingerprint: () => get().currentDevice?.fingerprint ?? "",

  async loadDevices(organizationId) {
    // When a load for o2 starts before the one for o1 has ended, the late list of o1 must not
    // replace that of o2.
    const isLatest = loads.start();
    try {
      const { devices } = await DeviceApi.listDevices(organizationId);
      if (!isLatest()) return;
      const current = get().currentDevice;
      // Takes over the fresh record of this installation; a list without it leaves the known one
      // in place.
      set({ devices, currentDevice: devices.find(({ id }) => id === current?.id) ?? current });
    } catch (error) {
      log.warn("loading the devices failed:", error);
    }
  },

  registerDevice: () =>
    registrations.run("", async () => {
      // Taken before the first wait, so that a logout during the request is noticed.
      const isSameUser = watchAccount();
      try {
        const device = await DeviceApi.register(await describeInstallation());
        if (!isSameUser()) return false;
        // The list is read after the wait, which keeps devices loaded meanwhile.
        set({ currentDevice: device, registered: true, devices: withDevice(get().devices, device) });
        return true;
      } catch (error) {
        log.warn("registration failed:", error);
        return false;
      }
    }),

  initGlobalWsListener: () => startDeviceListener(store),
}));

/** The list with this device. A known one keeps its place; a new one comes first. */
function withDevice(devices: readonly Device[], device: Device): Device[] {
  const isKnown = devices.some(({ id }) => id === device.id);
  return isKnown ? devices.map((other) => (other.id === device.id ? device : other)) : [device, ...devices];
}

registerResetAction("devices", "reset", () => {
  useDeviceStore.setState(EMPTY);
});
registerResetAction("devices", "reconnected", (organizationId) =>
  useDeviceStore.getState().loadDevices(organizationId),
);

fillAccountsPort({ deviceId: () => useDeviceStore.getState().currentDevice?.id ?? null });
