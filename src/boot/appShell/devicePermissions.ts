import type { DevicePermissions } from "#protocol/host/desktop.ts";
import { norvane } from "#src/bridge/host.ts";
import { createLogger } from "#src/services/log.ts";
import { isRecord } from "#src/bridge/values.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";

const RETRY_MS = 5_000;
/** A host that stays away is worth one line now and then. */
const WARNING_INTERVAL_MS = 10_000;

const log = createLogger("DevicePermSync");

/** What the host knows: remembered only once it has taken it, since a lost block would let a tool run. */
let known: DevicePermissions | null = null;
let isPushing = false;
let retry: ReturnType<typeof setTimeout> | undefined;
let lastWarningAt = 0;

/** Keeps the host informed of what the selected agent may do on this device. */
export function followDevicePermissions(): void {
  useSpaceStore.subscribe((state, before) => {
    if (state.selectedAgent !== before.selectedAgent) void sync();
  });
  void sync();
}

/** One push at a time; whatever changes meanwhile follows it, so that the host ends with the latest. */
async function sync(): Promise<void> {
  if (isPushing) return;
  isPushing = true;
  clearTimeout(retry);
  for (;;) {
    const wanted = permissionsOf(useSpaceStore.getState().selectedAgent);
    if (isEqual(wanted, known)) break;
    if (!(await push(wanted))) {
      retry = setTimeout(() => void sync(), RETRY_MS);
      break;
    }
    known = wanted;
  }
  isPushing = false;
}

async function push(permissions: DevicePermissions | null): Promise<boolean> {
  const setDevicePermissions = norvane()?.desktop?.setDevicePermissions;
  if (!setDevicePermissions) return true;
  try {
    await setDevicePermissions(permissions);
    return true;
  } catch (error) {
    if (Date.now() - lastWarningAt > WARNING_INTERVAL_MS) {
      lastWarningAt = Date.now();
      log.warn("the host did not take the permissions, trying again:", error);
    }
    return false;
  }
}

/** The permissions in an agent's record; those of this device win over the agent's own. */
export function permissionsOf(agent: unknown): DevicePermissions | null {
  const config = member(agent, "agent_config");
  const device = member(member(member(config, "capabilities"), "overrides"), "device");
  const permissions = member(device, "device_permissions") ?? member(config, "device_permissions");
  if (!permissions) return null;
  return Object.fromEntries(
    Object.entries(permissions).filter(([, value]) =>
      ["allow", "confirm", "block"].includes(value as string),
    ),
  ) as DevicePermissions;
}

function member(owner: unknown, name: string): Record<string, unknown> | undefined {
  const value = (owner as Record<string, unknown> | null | undefined)?.[name];
  return isRecord(value) ? value : undefined;
}

function isEqual(a: DevicePermissions | null, b: DevicePermissions | null): boolean {
  if (!a || !b) return a === b;
  const names = Object.keys(a);
  return names.length === Object.keys(b).length && names.every((name) => a[name] === b[name]);
}
