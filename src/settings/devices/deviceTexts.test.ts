/*
 * Checks the texts shown for a device and which devices can hold a workspace. The device helper
 * fills in two ids and leaves the rest to the case, so each case names just the fields it is
 * about.
 */
import { expect, test } from "vitest";
import { type AccountDevice, canHostWorkspaces } from "#src/accounts/accountDevices.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { detailsOf, lastSeenOf, nameOf } from "./deviceTexts.ts";

// Has to finish before the cases run, since they compare with the Chinese wording.
await loadTexts(["settings"]);
const t = i18n.getFixedT("zh-CN", "settings");
const device = (more: Partial<AccountDevice>): AccountDevice => ({
  device_id: "1",
  installation_id: "i",
  ...more,
});

test.each([
  [{ os: "macOS", arch: "", app_version: "1.2" }, "macOS · v1.2"],
  [{ os: " Linux ", arch: "x64", app_version: "v1.2" }, "Linux · x64 · v1.2"],
  [{}, "未上报 · 未上报"],
])("says what runs on a device (%#)", (more, text) => {
  expect(detailsOf(t, device(more))).toBe(text);
});

test("says who was there when, and admits what it doesn't know", () => {
  const at = (presence: object) => lastSeenOf(t, device({ presence: presence as never }), "en-US");
  // Built from local time, so the expected 3:04 PM doesn't depend on the time zone of the test
  // run.
  const seen = new Date(2027, 0, 2, 15, 4).toISOString();
  // The \s also matches the narrow no-break space that newer locale data put before PM.
  expect(at({ connected_at: seen })).toMatch(/^最后在线：Jan 2, 2027, 3:04\sPM$/);
  // An unreadable last_seen_at still wins over a good connected_at.
  expect(at({ last_seen_at: "yesterday", connected_at: seen })).toBe("暂无在线记录");
  expect(nameOf(t, device({ name: "  " }))).toBe("未命名设备");
});

test.each([
  [{ kind: "daemon", roles: ["executor"], control_state: "active" }, true],
  [{ kind: "daemon", roles: ["executor"], control_state: "revoked" }, false],
  [{ kind: "electron", roles: [], control_state: "active" }, false],
  [{ kind: "mobile", roles: ["executor"], control_state: "active" }, false],
] as const)("offers a workspace only where one can work (%#)", (more, isOffered) => {
  expect(canHostWorkspaces(device(more as unknown as Partial<AccountDevice>))).toBe(isOffered);
});
