import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import { useSpaceStore, workplaceOf } from "./useSpaceStore.ts";

/**
 * Agents work on the device that has the workspace's folder. Any other of the person's devices only looks on.
 * "unresolved" while this one doesn't know yet which it is.
 */
export type RunLocation = "local" | "remote" | "unresolved";

export interface SpaceExecutionControl {
  isRemoteViewer: boolean;
  isResolving: boolean;
  controlDeviceId: string | null;
  controlDeviceName: string | null;
  currentDeviceId: string | null;
  /** The folder on that device. */
  workingDir: string | null;
}

const FREE: SpaceExecutionControl = {
  isRemoteViewer: false,
  isResolving: false,
  controlDeviceId: null,
  controlDeviceName: null,
  currentDeviceId: null,
  workingDir: null,
};

export function resolveSpaceExecutionControl(spaceId: string | null | undefined): SpaceExecutionControl {
  const { spaces, selectedSpace } = useSpaceStore.getState();
  const space = workplaceOf(spaces, spaceId) ?? (selectedSpace?.id === spaceId ? selectedSpace : null);
  if (!space?.device_id) return FREE;
  const { currentDevice, devices } = useDeviceStore.getState();
  const location = locationOf(space.device_id);
  return {
    isRemoteViewer: location === "remote",
    isResolving: location === "unresolved",
    controlDeviceId: space.device_id,
    controlDeviceName: devices.find(({ id }) => id === space.device_id)?.name ?? null,
    currentDeviceId: currentDevice?.id ?? null,
    workingDir: space.working_dir ?? null,
  };
}

/** A device that the conversation was made for goes before the one of its workspace. */
export function resolveRunLocation({
  targetDeviceId,
  spaceId,
}: {
  targetDeviceId?: string | null | undefined;
  spaceId?: string | null | undefined;
}): RunLocation {
  const deviceId = targetDeviceId?.trim() || resolveSpaceExecutionControl(spaceId).controlDeviceId;
  return deviceId ? locationOf(deviceId) : "local";
}

function locationOf(deviceId: string): RunLocation {
  const { currentDevice, devices } = useDeviceStore.getState();
  if (!currentDevice) return "unresolved";
  return isLocalControlDevice(deviceId, currentDevice, devices) ? "local" : "remote";
}
