import { useEffect, useEffectEvent, useSyncExternalStore } from "react";
import { RESOURCE_TOPIC, type GatewayMessage } from "#protocol/gateway.ts";
import type { Unsubscribe } from "#protocol/host/envelope.ts";
import {
  subscribeGatewayTopic,
  useGatewayTopicSubscription,
  type TopicReconnection,
  type TopicStatus,
} from "#src/realtime/topics.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import {
  parseResourceStreamEvent,
  type ResourceEvent,
  type ResourceStreamEvent,
} from "./resourceEvents/parser.ts";
import { useCollectionsStore } from "./useCollectionsStore.ts";
import { useContextItemsStore } from "./useContextItemsStore.ts";

export { parseResourceStreamEvent, type ResourceEvent } from "./resourceEvents/parser.ts";

type Listener = (event: ResourceStreamEvent) => void;
const listeners = new Set<Listener>();

/**
 * Told of everything that the person can see, in all their organisations: of one type ("kivdoc"), or with null of all.
 */
export function onResourceEvent(type: string | null, listener: (event: ResourceEvent) => void): Unsubscribe {
  return onOwnEvent((event) => {
    if ("resource" in event && (type === null || event.resource.resource_type === type))
      listener(event.resource);
  });
}

function onOwnEvent(listener: Listener): Unsubscribe {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Called once, when the window starts: hears what happens to the resources of whoever is signed in. */
export function followOwnResources(): void {
  let heard: string | null = null;
  let end: Unsubscribe | undefined;
  const follow = () => {
    const userId = accounts().organizationId() === null ? null : accounts().userId();
    if (userId === heard) return;
    end?.();
    heard = userId;
    end =
      userId === null
        ? undefined
        : subscribeGatewayTopic(RESOURCE_TOPIC.user(userId), {
            onEvent(message) {
              const event = parseResourceStreamEvent(message, { scope: "user" });
              if (!event) return;
              dispatch(event);
              for (const listener of listeners) listener(event);
            },
            onReconnected: ({ complete }) => complete || useContextItemsStore.getState().noteMissed(),
            logPrefix: "ResourceEventStream.user",
          });
  };
  onOrganizationChange(follow);
  follow();
}

export interface UseResourceEventStream {
  spaceId?: string | null;
  scope?: "space" | "organization";
  enabled?: boolean;
  onReconnected?(reconnection: TopicReconnection): void;
  /** Called after the stores of resources and folders have taken the event in. */
  onAfterDispatch?(event: ResourceStreamEvent): void;
}

/**
 * Hears what happens in a space, or in the organisation, while a screen shows it: folders that others change, for
 * example. With it comes what happens to the person's own resources.
 */
export function useResourceEventStream(options: UseResourceEventStream): { status: TopicStatus } {
  const { spaceId, scope = "space", enabled = true } = options;
  const organizationId = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const tell = useEffectEvent((event: ResourceStreamEvent) => options.onAfterDispatch?.(event));
  useEffect(() => (enabled ? onOwnEvent((event) => tell(event)) : undefined), [enabled]);

  return useGatewayTopicSubscription({
    topic: scopeTopic(scope, spaceId, organizationId),
    enabled,
    onEvent(message: GatewayMessage) {
      const event = parseResourceStreamEvent(message, { scope, spaceId, organizationId });
      if (!event) return;
      dispatch(event);
      options.onAfterDispatch?.(event);
    },
    ...(options.onReconnected && { onReconnected: options.onReconnected }),
    logPrefix: "ResourceEventStream",
  });
}

function scopeTopic(scope: string, spaceId: string | null | undefined, organizationId: string | null) {
  if (!organizationId) return null;
  if (scope === "organization") return RESOURCE_TOPIC.organization(organizationId);
  return spaceId ? RESOURCE_TOPIC.space(spaceId) : null;
}

function dispatch(event: ResourceStreamEvent): void {
  if ("resource" in event) useContextItemsStore.getState().handleWsEvent(event.resource);
  else {
    useCollectionsStore.getState().handleWsEvent(event.structural);
    useContextItemsStore.getState().handleStructuralEvent();
  }
}
