import type { Device } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import { type SpaceRecord, workspacesOf } from "./useSpaceStore.ts";

export interface WorkspaceCensus {
  workspaceCount: number;
  /** Whether no workspace is here, and not because they all work elsewhere. */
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
