import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { resolveSpaceExecutionControl } from "./runLocation.ts";
import { useSpaceStore } from "./useSpaceStore.ts";

export interface RemoteViewerState {
  /** Whether the workspace works on another device, whose person this one only looks on. */
  isRemoteViewer: boolean;
  isResolving: boolean;
  controlDeviceName: string | null;
  blockSettingsEdit: boolean;
}

export function useRemoteViewerState(spaceId: string | null | undefined): RemoteViewerState {
  // both say where it works
  useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === spaceId));
  useDeviceStore();
  const { isRemoteViewer, isResolving, controlDeviceName } = resolveSpaceExecutionControl(spaceId);
  return { isRemoteViewer, isResolving, controlDeviceName, blockSettingsEdit: isRemoteViewer };
}
