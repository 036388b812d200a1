import { useSyncExternalStore } from "react";
import { RESOURCE_TOPIC, type GatewayMessage } from "#protocol/gateway.ts";
import {
  useGatewayTopicSubscription,
  type TopicReconnection,
  type TopicStatus,
} from "#src/realtime/topics.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { parseResourceStreamEvent, type ResourceStreamEvent } from "./resourceEvents/parser.ts";

export {
  parseResourceStreamEvent,
  type ResourceEvent,
  type ResourceStreamEvent,
  type ResourceStructuralEvent,
} from "./resourceEvents/parser.ts";

export interface UseResourceEventStream {
  spaceId?: string | null;
  scope?: "space" | "organization";
  enabled?: boolean;
  onReconnected?(reconnection: TopicReconnection): void;
  /** After the stores of resources and folders have taken the event in. */
  onAfterDispatch?(event: ResourceStreamEvent): void;
}

/** Keeps the resources and folders of a space, or of the organisation, current while a screen shows them. */
export function useResourceEventStream(options: UseResourceEventStream): { status: TopicStatus } {
  const { spaceId, scope = "space", enabled = true } = options;
  const organizationId = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const userId = useSyncExternalStore(onOrganizationChange, () => accounts().userId());

  const take = (message: GatewayMessage, from: "space" | "organization" | "user") => {
    const event = parseResourceStreamEvent(message, { scope: from, spaceId, organizationId });
    if (event) void dispatch(event, options.onAfterDispatch);
  };

  const stream = useGatewayTopicSubscription({
    topic: scopeTopic(scope, spaceId, organizationId),
    enabled,
    onEvent: (message) => take(message, scope),
    ...(options.onReconnected && { onReconnected: options.onReconnected }),
    logPrefix: "ResourceEventStream",
  });
  useGatewayTopicSubscription({
    topic: userId ? RESOURCE_TOPIC.user(userId) : null,
    enabled,
    onEvent: (message) => take(message, "user"),
    logPrefix: "ResourceEventStream.user",
  });
  return stream;
}

function scopeTopic(scope: string, spaceId: string | null | undefined, organizationId: string | null) {
  if (!organizationId) return null;
  if (scope === "organization") return RESOURCE_TOPIC.organization(organizationId);
  return spaceId ? RESOURCE_TOPIC.space(spaceId) : null;
}

/** The stores belong to the rooms above; they load with the first event. */
async function dispatch(event: ResourceStreamEvent, after?: (event: ResourceStreamEvent) => void) {
  const [{ useCollectionsStore }, { useContextItemsStore }] = await Promise.all([
    import("./useCollectionsStore.ts"),
    import("./useContextItemsStore.ts"),
  ]);
  if ("resource" in event) useContextItemsStore.getState().handleWsEvent(event.resource);
  else {
    useCollectionsStore.getState().handleWsEvent(event.structural);
    useContextItemsStore.getState().handleStructuralEvent(event.structural);
  }
  after?.(event);
}
