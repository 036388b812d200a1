/*
 * Works out where something runs in relation to this computer, as texts and tones, and draws them
 * as badges. The hook reads the device store and returns null when there is nothing to show; for
 * another device it hands over to remoteDeviceStatus, which callers can also use directly with a
 * device name.
 */
import type { TFunction } from "i18next";
import { useTranslation } from "react-i18next";
import { isOnlineDeviceStatus, useDeviceStore } from "#src/accounts/deviceStore.ts";
import { isLocalControlDevice } from "#src/accounts/localDevice.ts";
import type { SpaceRecord } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";

export interface DeviceStatus {
  label: string;
  /** The state in a sentence. */
  title: string;
  tone: "remote" | "unbound";
  secondaryLabel?: string;
  /**
   * Set together with secondaryLabel, and only for a remote device that is offline.
   */
  secondaryTone?: "offline";
}

/** The state of something that works on another device. */
export function remoteDeviceStatus(device: string, isOffline: boolean, t: TFunction): DeviceStatus {
  // The const assertion keeps the tone as the literal "remote"; widened to string it would not fit
  // DeviceStatus.
  const status = { label: t("context:desktop.deviceStatus.remote", "远程"), tone: "remote" } as const;
  return isOffline
    ? {
        ...status,
        title: t("context:desktop.deviceStatus.offlineTitle", "Agent 的执行设备「{{device}}」当前不在线", {
          device,
        }),
        secondaryLabel: t("context:desktop.deviceStatus.offline", "离线"),
        secondaryTone: "offline",
      }
    : {
        ...status,
        title: t(
          "context:desktop.deviceStatus.remoteTitle",
          "Agent 在「{{device}}」上工作，需切换到该设备才能操作这个应用",
          { device },
        ),
      };
}

export function DeviceStatusBadge({ status }: { status: DeviceStatus }) {
  return (
    <span title={status.title} className="flex shrink-0 gap-1">
      <Badge>{status.label}</Badge>
      {status.secondaryLabel && <Badge tone="warning">{status.secondaryLabel}</Badge>}
    </span>
  );
}

/** Where a workspace's folder lies; nothing for this computer. */
export function useWorkspaceDeviceStatus({ device_id: deviceId }: SpaceRecord): DeviceStatus | null {
  const { t } = useTranslation("context");
  const { currentDevice, devices } = useDeviceStore();
  // Until the current device is known, local and remote can't be told apart, so nothing is shown.
  if (!currentDevice) return null;
  if (!deviceId)
    return {
      label: t("desktop.deviceStatus.unbound"),
      title: t("desktop.deviceStatus.unboundTitle"),
      tone: "unbound",
    };
  if (isLocalControlDevice(deviceId, currentDevice, devices)) return null;
  const device = devices.find(({ id }) => id === deviceId);
  const name = device?.name || t("desktop.deviceStatus.remoteDevice");
  // A device id that isn't in the list counts as offline and gets the general name.
  return remoteDeviceStatus(name, !device || !isOnlineDeviceStatus(device.status), t);
}
