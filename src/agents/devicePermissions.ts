import type { DevicePermissions } from "#protocol/host/desktop.ts";
import { norvane } from "#src/bridge/host.ts";
import { isRecord } from "#src/bridge/values.ts";
import { createHostState } from "#src/services/hostState.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";

/** A push that is lost must come again: else a tool that is blocked would run. */
const hostPermissions = createHostState<DevicePermissions | null>("the device's permissions", (permissions) =>
  norvane()?.desktop?.setDevicePermissions?.(permissions),
);

/** Keeps the host informed of what the selected agent may do on this device. */
export function followDevicePermissions(): void {
  let told: DevicePermissions | null = null;
  const follow = () => {
    const permissions = permissionsOf(useAgentStore.getState().selectedAgent);
    if (!permissions && !told) return;
    told = permissions;
    hostPermissions.tell(permissions);
  };
  useAgentStore.subscribe((state, before) => {
    if (state.selectedAgent !== before.selectedAgent) follow();
  });
  follow();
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
