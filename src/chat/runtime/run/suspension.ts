import type { Unsubscribe } from "#protocol/host/envelope.ts";
import { type ConnectionPhase, useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { createLogger } from "#src/services/log.ts";
import { getStreamingSessionIds, projectionOf } from "../runState.ts";

/** Answers go on after a short interruption as if nothing had been. */
const SUSPEND_AFTER_MS = 15_000;

const log = createLogger("ChatSuspension");
const isUp = (phase: ConnectionPhase) => phase === "connected" || phase === "idle";

/** Answers that are on their way wait visibly once the gateway has been down for a while. */
export function followGatewayOutages(): Unsubscribe {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    if (isUp(useConnectionStateStore.getState().phase)) {
      clearTimeout(timer);
      timer = undefined;
    } else timer ??= setTimeout(suspendStreams, SUSPEND_AFTER_MS);
  };
  follow();
  const end = useConnectionStateStore.subscribe(follow);
  return () => {
    end();
    clearTimeout(timer);
  };
}

function suspendStreams(): void {
  // what this computer's own engine says comes without the gateway
  const sessionIds = getStreamingSessionIds().filter((id) => !projectionOf(id)?.runtimeBusy);
  if (sessionIds.length === 0) return;
  useConnectionStateStore.getState().setSessionsSuspended(sessionIds, true);
  log.warn(`the gateway is down for ${SUSPEND_AFTER_MS} ms: ${sessionIds.length} answer(s) wait`);
}
