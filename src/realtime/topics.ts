import { useEffect, useEffectEvent, useState, useSyncExternalStore } from "react";
import type { GatewayMessage } from "#protocol/gateway.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { useConnectionStateStore } from "./connectionState.ts";
import { useGatewayStatusStore } from "./gatewayStatus.ts";
import {
  subscribeGatewayTopic,
  type TopicReconnection,
  type TopicStatus,
} from "./gateway/topicSubscription.ts";

export {
  subscribeGatewayTopic,
  type TopicReconnection,
  type TopicStatus,
} from "./gateway/topicSubscription.ts";

export interface UseGatewayTopicSubscription {
  topic: string | null | undefined;
  enabled?: boolean;
  /** Another value of it subscribes afresh. */
  subscriptionKey?: string | number;
  onEvent(message: GatewayMessage): void;
  /** Called after every interruption. Unless it is "complete", what the screen shows must be loaded again. */
  onReconnected?(reconnection: TopicReconnection): void;
  onStatusChange?(status: TopicStatus, detail?: string): void;
  logPrefix?: string;
}

/** Hears a topic for as long as the screen shows and there is an organisation to hear it in. */
export function useGatewayTopicSubscription(options: UseGatewayTopicSubscription): { status: TopicStatus } {
  const { topic, enabled = true, subscriptionKey, logPrefix } = options;
  const organizationId = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const isRecovering = useConnectionStateStore((state) => state.organizationAccessRecoveryInFlight);
  const isKnownThere = useGatewayStatusStore((state) => isKnownIn(organizationId, state.organizationIds));
  const isWanted = Boolean(topic) && enabled && organizationId !== null && !isRecovering && isKnownThere;

  const [status, setStatus] = useState<TopicStatus>("idle");
  const onEvent = useEffectEvent(options.onEvent);
  const onReconnected = useEffectEvent((reconnection: TopicReconnection) =>
    options.onReconnected?.(reconnection),
  );
  const onStatus = useEffectEvent((next: TopicStatus, detail?: string) =>
    options.onStatusChange?.(next, detail),
  );

  useEffect(() => {
    if (!topic || !isWanted) return onStatus("idle");
    return subscribeGatewayTopic(topic, {
      onEvent: (message) => onEvent(message),
      onReconnected: (reconnection) => onReconnected(reconnection),
      onStatus: (next, detail) => {
        setStatus(next);
        onStatus(next, detail);
      },
      ...(logPrefix && { logPrefix }),
    });
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a new organisation or key wants a new subscription
  }, [topic, isWanted, organizationId, subscriptionKey, logPrefix]);
  return { status: isWanted ? status : "idle" };
}

/** Right after an organisation was made or joined, the server's side of the connection may not know it yet. */
function isKnownIn(organizationId: string | null, known: readonly string[] | null): boolean {
  return organizationId === null || known === null || known.includes(organizationId);
}
