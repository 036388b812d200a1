/*
 * Turns the optional fields of an account device into the name, the details and the last time
 * online that its row can show. Blank counts as missing throughout, and each gap gets a text of
 * its own, so callers always have something to show.
 */
import type { TFunction } from "i18next";
import type { AccountDevice } from "#src/accounts/accountDevices.ts";
import { formatMoment } from "#src/ui/times.ts";

/** What a line of the device list says. */

export function nameOf(t: TFunction<"settings">, { name }: AccountDevice): string {
  return name?.trim() || t("accountDevices.unnamedDevice", "未命名设备");
}

export function detailsOf(t: TFunction<"settings">, { os, arch, app_version }: AccountDevice): string {
  const notReported = t("accountDevices.notReported", "未上报");
  // Drops blank parts before joining, so no separator is left dangling: " Linux " without an arch
  // gives "Linux".
  const system = [os, arch].map((part) => part?.trim()).filter(Boolean);
  const version = app_version?.trim();
  // The pattern matches with or without a leading v, so "1.2" and "v1.2" both become "v1.2".
  return t("accountDevices.deviceDetails", {
    system: system.join(" · ") || notReported,
    version: version ? version.replace(/^v?/, "v") : notReported,
    defaultValue: "{{system}} · {{version}}",
  });
}

export function lastSeenOf(t: TFunction<"settings">, { presence }: AccountDevice, language: string): string {
  const seenAt = presence?.last_seen_at || presence?.connected_at || "";
  // Date.parse gives NaN for the empty string as well as for unreadable text, so this one check
  // covers both.
  if (Number.isNaN(Date.parse(seenAt))) return t("accountDevices.neverSeen", "暂无在线记录");
  const time = formatMoment(seenAt, language);
  return t("accountDevices.lastSeen", { time, defaultValue: "最后在线：{{time}}" });
}
