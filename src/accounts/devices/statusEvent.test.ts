/*
 * Checks what `applyStatusEvent` makes of single events, all against the same two known devices.
 * The laptop is account-wide and also the current device; the server belongs to organisation o1,
 * where the listener is.
 */
import { expect, test } from "vitest";
import type { DeviceRecord } from "#protocol/api/device.ts";
import { applyStatusEvent } from "./statusEvent.ts";

const device = (id: string, more: Partial<DeviceRecord> = {}) =>
  ({
    id,
    name: id,
    status: "online",
    role: "control",
    device_type: "daemon",
    organization_id: "o1",
    capabilities: [],
    ...more,
  }) as unknown as DeviceRecord;

const laptop = device("laptop", { device_type: "desktop", organization_id: "" });
const known = { devices: [laptop, device("server")], currentDevice: laptop };
const me = { userId: "me", organizationId: "o1" };

const outcomeOf = (payload: object, organization_id?: string) =>
  applyStatusEvent(known, { type: "device.status", payload: { ...payload }, organization_id }, me);

// Each row ends at a different check. The own device elsewhere names no `device_type`, so it
// doesn't pass as account-wide.
test.each([
  ["repeats what is known", { device_id: "server", name: "server", status: "online" }, "o1"],
  ["comes from another organisation", { device_id: "server", status: "offline" }, "o2"],
  ["tells of a stranger's device", { device_id: "new", user_id: "eve", status: "online" }, "o1"],
  ["tells of an unknown device that has gone", { device_id: "new", user_id: "me", status: "offline" }, "o1"],
  ["tells of an own device elsewhere", { device_id: "new", user_id: "me", status: "online" }, "o2"],
  ["names no device", { status: "online" }, "o1"],
])("an event changes nothing when it %s", (_why, payload, organizationId) => {
  expect(outcomeOf(payload, organizationId)).toEqual({ kind: "nothing" });
});

test("news of this installation reach its record as well, and leave out nothing that was known", () => {
  // The event comes from o2, yet a desktop takes news from any organisation. It carries no name,
  // so the known one stays.
  expect(outcomeOf({ device_id: "laptop", status: "busy" }, "o2")).toMatchObject({
    hasNewStatus: true,
    known: {
      devices: [{ id: "laptop", name: "laptop", status: "busy" }, { id: "server" }],
      currentDevice: { name: "laptop", status: "busy" },
    },
  });
});

test("an own device that is new comes first, a phone as one that only brings data", () => {
  // No organisation comes with this event; the type `mobile` alone lets the device in, and also
  // yields the role `data`.
  const event = { device_id: "phone", user_id: "me", name: "Phone", device_type: "mobile", status: "online" };
  expect(outcomeOf(event)).toMatchObject({
    hasNewStatus: false,
    known: { devices: [{ id: "phone", role: "data" }, { id: "laptop" }, { id: "server" }] },
  });
});

test("a new device of nobody named is looked up in its organisation", () => {
  // Without a `user_id` the owner can't be compared, so the answer is a reload, not a guess.
  expect(outcomeOf({ device_id: "new", status: "online" }, "o1")).toEqual({
    kind: "reload",
    organizationId: "o1",
  });
});
