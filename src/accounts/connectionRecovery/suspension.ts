/*
 * Watches the connection phase and, once the gateway has been neither connected nor idle for
 * SUSPEND_STREAMS_AFTER_MS without a break, marks the sessions streaming at that moment as
 * suspended. The caller has to keep the returned function, which ends the subscription and drops a
 * waiting timer.
 */
import { type ConnectionPhase, useConnectionStateStore } from "#src/realtime/connectionState.ts";
import { SUSPEND_STREAMS_AFTER_MS } from "./constants.ts";
import { log } from "./log.ts";

const isUp = (phase: ConnectionPhase) => phase === "connected" || phase === "idle";

/** Answers that are on their way wait visibly once the gateway has been down for a while. */
export function followGatewayOutages(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    if (isUp(useConnectionStateStore.getState().phase)) {
      clearTimeout(timer);
      // Without this reset the ??= below would start no timer for the next outage. Within one
      // outage, further phase changes keep the first deadline.
      timer = undefined;
    } else timer ??= setTimeout(() => void suspendStreams(), SUSPEND_STREAMS_AFTER_MS);
  };
  follow();
  const end = useConnectionStateStore.subscribe(follow);
  return () => {
    end();
    clearTimeout(timer);
  };
}

async function suspendStreams(): Promise<void> {
  try {
    const { getStreamingSessionIds } = await import("#src/chat/runtime/streamManager.ts");
    // Read after the import, so a gateway that came back meanwhile is noticed.
    const { phase, setSessionsSuspended } = useConnectionStateStore.getState();
    const sessionIds = getStreamingSessionIds();
    if (isUp(phase) || sessionIds.length === 0) return;
    setSessionsSuspended(sessionIds, true);
    log.warn(
      `Agent Gateway down for ${SUSPEND_STREAMS_AFTER_MS}ms, marked ${sessionIds.length} streaming session(s) as suspended`,
    );
  } catch (error) {
    log.error("the streaming sessions could not be suspended:", error);
  }
}
