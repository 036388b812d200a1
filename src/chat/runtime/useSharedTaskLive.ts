import { useState } from "react";
import {
  applySharedTaskLiveEvent,
  EMPTY_SHARED_TASK,
  type SharedTaskLiveProjection,
} from "#protocol/agent/sharedTask.ts";
import {
  collaborationTopic,
  type SessionShareDetail,
  type SessionShareEvents,
} from "#protocol/api/sessionShare.ts";
import { useGatewayTopicSubscription } from "#src/realtime/topics.ts";

/** How the shared task's agent is getting on, for as long as a card shows it. `refresh` reads the share anew. */
export function useSharedTaskLive(
  detail: SessionShareDetail | null | undefined,
  refresh: () => void,
): SharedTaskLiveProjection | null {
  const start = detail?.live ?? null;
  const [held, setHeld] = useState({ start, live: start });
  const live = held.start === start ? held.live : newerOf(start, held.live);

  useGatewayTopicSubscription({
    // also while the agent rests: its next run begins there
    topic: detail?.actions.can_open ? collaborationTopic(detail) : null,
    subscriptionKey: detail?.version ?? 0,
    logPrefix: "SharedTaskLive",
    onEvent({ type, payload }) {
      const { collaboration_id: id, event } = (payload ?? {}) as Partial<
        SessionShareEvents["session.collaboration.live"]
      >;
      if (type !== "session.collaboration.live" || !event || id !== detail?.id) return;
      setHeld((before) => ({
        start,
        live: applySharedTaskLiveEvent(
          (before.start === start ? before.live : newerOf(start, before.live)) ?? EMPTY_SHARED_TASK,
          event,
        ),
      }));
      if (event.type === "agent.stream.message_committed") refresh();
    },
    onReconnected: refresh,
  });
  return live;
}

type Live = SharedTaskLiveProjection | null;

/** An answer that was on its way while the agent came to its end still says that it works. */
export function newerOf(read: Live, heard: Live): Live {
  const timeOf = (live: Live) => live?.run_state?.state_changed_at ?? "";
  return read && timeOf(heard) > timeOf(read) ? heard : read;
}
