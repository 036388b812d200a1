import type { DeviceRecord } from "#protocol/api/device.ts";

/** What agents can use on a desktop installation. */
export const DESKTOP_CAPABILITIES = ["files"];

/** Devices that work in all organisations of their user, not in one. */
export const ACCOUNT_WIDE_DEVICE_TYPES: readonly DeviceRecord["device_type"][] = ["desktop", "mobile"];

/** The gateway listener's start is tried again this often, after 3 s, 6 s, … up to the limit. */
export const LISTENER_RETRY = { attempts: 10, stepMs: 3_000, limitMs: 15_000 };

/** The first steps of a window compete for a backend that may still be starting. */
export const REGISTRATION_RETRY = { firstMs: 1_000, limitMs: 30_000 };
