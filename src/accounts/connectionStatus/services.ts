/*
 * Gives the state of the network, the gateway, the messages and the collaborative documents as
 * rows of label, detail and tone. Each part is a hook that subscribes to its store, so a component
 * using them renders again when one changes. The states are shown as they are at the moment,
 * without the grace periods that hold back notices.
 */
import type { TFunction } from "i18next";
import {
  type CollabServiceTone,
  summarizeCollabServices,
  useCollabServicesStore,
} from "#src/realtime/collabServices.ts";
import { useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { useGatewayStatusStore } from "#src/realtime/gatewayStatus.ts";
import { useIMStatusStore } from "#src/realtime/imStatus.ts";

export interface ServiceStatus {
  label: string;
  detail: string;
  tone: CollabServiceTone;
}

/** How each connection of the window stands. */
export function useServices(t: TFunction): ServiceStatus[] {
  // Null when there is nothing to summarise; the row then stays, muted, instead of disappearing.
  const collab = summarizeCollabServices(useCollabServicesStore(), t);
  return [
    { label: t("common:ws.serviceNetwork", "网络"), ...useNetwork(t) },
    { label: t("common:ws.serviceAgentGateway", "Agent 网关"), ...useGateway(t) },
    { label: t("common:ws.serviceMessaging", "实时消息"), ...useMessaging(t) },
    {
      label: t("common:ws.serviceCollab", "协作同步"),
      ...(collab ?? { tone: "muted", detail: t("common:ws.serviceCollabIdle", "未打开协作文档") }),
    },
  ];
}

type Status = Omit<ServiceStatus, "label">;

function useNetwork(t: TFunction): Status {
  return useConnectionStateStore((state) => state.networkOnline)
    ? { tone: "success", detail: t("common:ws.serviceNetworkOnline", "已连接互联网") }
    : { tone: "destructive", detail: t("common:ws.serviceNetworkOffline", "网络已断开") };
}

function useGateway(t: TFunction): Status {
  const status = useGatewayStatusStore((state) => state.status);
  // Both stores are read before the first return, since React needs the same hooks in the same
  // order on each render.
  const attempt = useConnectionStateStore((state) => state.reconnectAttempt);
  // Readiness goes before the attempts: a count of 3 that is still there does not hide a ready
  // gateway.
  if (status === "ready")
    return { tone: "success", detail: t("common:ws.serviceAgentGatewayReady", "本地 Agent 网关就绪") };
  // Also goes before "connecting": with attempt 2 the row names the second attempt instead of a
  // first connection.
  if (attempt > 0) {
    const detail = t("common:ws.reconnecting", "正在重连 Agent 服务 (第 {{attempt}} 次)...", { attempt });
    return { tone: "warning", detail };
  }
  return status === "connecting"
    ? { tone: "warning", detail: t("common:ws.serviceAgentGatewayConnecting", "本地 Agent 网关连接中…") }
    : { tone: "muted", detail: t("common:ws.serviceAgentGatewayIdle", "本地 Agent 网关初始化中…") };
}

function useMessaging(t: TFunction): Status {
  // There is no default, so with strict null checks the compiler reports a new status that has no
  // row text.
  switch (useIMStatusStore((state) => state.status)) {
    case "connected":
      return {
        tone: "success",
        detail: t("common:ws.serviceMessagingConnected", "消息服务已连接"),
      };
    case "connecting":
      return { tone: "warning", detail: t("common:ws.serviceMessagingConnecting", "正在连接消息服务…") };
    case "disconnected":
      return { tone: "muted", detail: t("common:ws.serviceMessagingIdle", "尚未连接消息服务") };
  }
}
