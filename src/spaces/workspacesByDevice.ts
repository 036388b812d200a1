import type { Device } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import { type SpaceRecord, workspacesOf } from "./useSpaceStore.ts";

interface EligibleOptions {
  excludeSpaceId?: string;
  devices?: readonly Device[];
}

/** An organisation's workspaces on this device, the one to enter first in front. */
export function listEligibleWorkspaces(
  spaces: readonly SpaceRecord[],
  organizationId: string | null | undefined,
  currentDevice: Device | null,
  { excludeSpaceId, devices = [] }: EligibleOptions = {},
): SpaceRecord[] {
  if (!organizationId || !currentDevice) return [];
  return workspacesOf(spaces, organizationId)
    .filter((space) => space.id !== excludeSpaceId)
    .filter((space) => isLocalControlDevice(space.device_id, currentDevice, devices))
    .sort(compareForEntry);
}

export interface WorkspaceCensus {
  workspaceCount: number;
  /** None works here, and not because they all work elsewhere. */
  needsCreate: boolean;
  allBoundToOthers: boolean;
}

/** How an organisation's workspaces are spread over the devices. */
export function takeCensus(
  spaces: readonly SpaceRecord[],
  organizationId: string,
  currentDevice: Device | null,
  devices: readonly Device[],
): WorkspaceCensus {
  const workspaces = workspacesOf(spaces, organizationId);
  const isHere = ({ device_id }: SpaceRecord) => isLocalControlDevice(device_id, currentDevice, devices);
  const allBoundToOthers =
    workspaces.length > 0 && workspaces.every((space) => space.device_id && !isHere(space));
  return {
    workspaceCount: workspaces.length,
    needsCreate: !allBoundToOthers && !workspaces.some(isHere),
    allBoundToOthers,
  };
}

const byName = new Intl.Collator("zh-CN");

function compareForEntry(a: SpaceRecord, b: SpaceRecord): number {
  const [activeA, activeB] = [a.last_activity_at ?? "", b.last_activity_at ?? ""];
  if (a.is_default !== b.is_default) return a.is_default ? -1 : 1;
  if (activeA !== activeB) return activeA > activeB ? -1 : 1;
  return byName.compare(a.name, b.name);
}
