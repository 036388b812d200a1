/*
 * Drives presence changes through fake timers and compares the titles left in the notification
 * store. The selected space lies on "server" while this device is "laptop", so the changes concern
 * another device.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DeviceRecord } from "#protocol/api/device.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { type SpaceRecord, useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { notifyDevicePresenceChange } from "./devicePresence.ts";
import { useNotificationStore } from "../useNotificationStore.ts";

// The titles are compared word for word, so their texts must be there before a test runs.
await loadTexts(["space"]);
const become = (status: "online" | "busy" | "offline", device_id = "server") =>
  notifyDevicePresenceChange({ device_id, status, name: "Server" });
const notices = () => useNotificationStore.getState().notifications.map(({ title }) => title);

beforeEach(() => {
  vi.useFakeTimers();
  useNotificationStore.setState({ notifications: [] });
  useAgentStore.setState({ selectedAgent: { id: "agent" } as Agent });
  useDeviceStore.setState({ currentDevice: { id: "laptop", fingerprint: "l" } as DeviceRecord, devices: [] });
  useSpaceStore.setState({ selectedSpace: { id: "w", device_id: "server" } as SpaceRecord });
});
afterEach(() => {
  vi.useRealTimers();
});

test("only a long outage of the agent's device stays among the notifications, with its end", () => {
  become("offline");
  // Ten seconds are less than the minute's delay, so coming back cancels the notice.
  vi.advanceTimersByTime(10_000);
  become("online");
  vi.runAllTimers();
  // "old" is not the device of the selected space, so no timer starts.
  become("offline", "old");
  vi.runAllTimers();
  expect(notices()).toEqual([]);

  become("offline");
  vi.runAllTimers();
  become("online");
  // The first return has already ended the known outage, so this one adds nothing.
  become("online");
  expect(notices()).toEqual(["执行设备「Server」已恢复在线", "执行设备「Server」已离线"]);
});
