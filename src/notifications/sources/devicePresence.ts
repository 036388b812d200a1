import type { DeviceStatusPayload } from "#protocol/api/device.ts";
import i18n from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { notificationEmitter } from "../notificationEmitter.ts";

/** A device that is soon back, as after a restart, leaves no trace among the notifications. */
const OFFLINE_NOTICE_DELAY_MS = 60_000;
/** The newest state takes the place of the last one. */
const TOAST = "agent-device";

type Presence = Pick<DeviceStatusPayload, "device_id" | "status"> & Partial<DeviceStatusPayload>;

let offlineNotice: ReturnType<typeof setTimeout> | undefined;
let isOfflineKnown = false;

/** Tells the user when the device on which the selected agent works comes and goes. */
export function notifyDevicePresenceChange({ device_id, status, name = "" }: Presence): void {
  const agent = useAgentStore.getState().selectedAgent;
  // agents work where the workspace's folder is
  const place = resolveSpaceExecutionControl(useSpaceStore.getState().selectedSpace?.id);
  if (!agent || !place.isRemoteViewer || device_id !== place.controlDeviceId) return;
  const emit = (text: string) => notificationEmitter.agentDevice({ title: text, agentId: agent.id });

  if (status === "busy") emit(i18n.t("space:device.emitBusy", { name }));
  if (status === "offline") {
    forgetOutage();
    toast({
      id: TOAST,
      variant: "destructive",
      title: i18n.t("space:device.toastOfflineTitle", { name }),
      description: i18n.t("space:device.toastOfflineDesc"),
    });
    offlineNotice = setTimeout(() => {
      isOfflineKnown = true;
      emit(i18n.t("space:device.emitOffline", { name }));
    }, OFFLINE_NOTICE_DELAY_MS);
  }
  if (status === "online") {
    toast({
      id: TOAST,
      variant: "success",
      title: i18n.t("space:device.toastOnlineTitle", { name }),
      description: i18n.t("space:device.toastOnlineDesc"),
    });
    if (isOfflineKnown) emit(i18n.t("space:device.emitOnline", { name }));
    forgetOutage();
  }
}

function forgetOutage(): void {
  clearTimeout(offlineNotice);
  isOfflineKnown = false;
}

registerResetAction("device-presence", "reset", forgetOutage);
