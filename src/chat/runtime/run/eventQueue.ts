import type { AgentStreamEvent, BlockDelta } from "#protocol/agent/events.ts";
import { onNextFrame } from "#src/services/nextFrame.ts";

interface Queued {
  sessionId: string;
  event: AgentStreamEvent;
}

/** How many events fit into one frame beside everything else that it has to draw. */
const EVENTS_PER_FRAME = 64;
/**
 * How long events wait for a frame. None comes while the window is hidden, and its timers rest too: then the next event
 * takes the others along.
 */
const LONGEST_WAIT_MS = 100;

/**
 * Events of all sessions in the order of their arrival. `applyAll` gets those of one frame at once; pieces of one
 * text that wait together count as one event.
 */
export function createEventQueue(applyAll: (events: readonly Queued[]) => void) {
  let queue: Queued[] = [];
  let cancelFrame: (() => void) | undefined;
  let waitingSince = 0;

  function add(sessionId: string, event: AgentStreamEvent): void {
    const last = queue.at(-1);
    const joined = last?.sessionId === sessionId ? mergeDeltaEvents(last.event, event) : null;
    if (joined) queue[queue.length - 1] = { sessionId, event: joined };
    else queue.push({ sessionId, event });
    if (!cancelFrame) schedule();
    else if (performance.now() - waitingSince > LONGEST_WAIT_MS) flush();
  }

  function schedule(): void {
    waitingSince = performance.now();
    cancelFrame = onNextFrame(() => {
      cancelFrame = undefined;
      apply(queue.splice(0, EVENTS_PER_FRAME));
      if (queue.length > 0 && !cancelFrame) schedule();
    });
  }

  /** Hands on everything that has arrived, now. */
  function flush(): void {
    cancelFrame?.();
    cancelFrame = undefined;
    apply(queue.splice(0));
  }

  function apply(events: readonly Queued[]): void {
    if (events.length > 0) applyAll(events);
  }

  return {
    add,
    flush,
    /** Drops all events: what an account leaves behind must not reach the next one. */
    clear(): void {
      queue = [];
      cancelFrame?.();
      cancelFrame = undefined;
    },
  };
}

const DELTA = "agent.stream.content_block_delta";

/** The field in which each kind of delta has its text. */
const TEXT_FIELDS: Partial<Record<string, string>> = {
  text_delta: "text",
  thinking_delta: "thinking",
  input_json_delta: "partial_json",
} satisfies Partial<Record<BlockDelta["type"], string>>;

/** Both events as one when the later continues the earlier. */
function mergeDeltaEvents(earlier: AgentStreamEvent, later: AgentStreamEvent): AgentStreamEvent | null {
  if (earlier.type !== DELTA || later.type !== DELTA) return null;
  const [before, after] = [earlier.payload, later.payload];
  const [head, tail] = [before.delta, after.delta] as [Record<string, string>, Record<string, string>];
  const field = TEXT_FIELDS[head.type!];
  const isSameText =
    field &&
    before.message_id === after.message_id &&
    before.index === after.index &&
    head.type === tail.type;
  if (!isSameText) return null;
  return { ...later, payload: { ...after, delta: { ...tail, [field]: `${head[field]}${tail[field]}` } } };
}
