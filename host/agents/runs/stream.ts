import {
  type BlockDelta,
  type ContentEvent,
  type EngineEvent,
  type EngineEvents,
  type EngineStreamMessage,
  threadOf,
} from "#protocol/agent/events.ts";
import type { ConnectedPages, Page } from "../../bridge/connectedPages.ts";
import { nextNumber } from "./clock.ts";
import { CATCH_UP_CHECK_MS, CAUGHT_UP_BYTES, HEARTBEAT_MS, JOIN_MS, MAX_UNSENT_BYTES } from "./constants.ts";

type ContentEventType = {
  [Type in keyof EngineEvents]: EngineEvents[Type] extends ContentEvent ? Type : never;
}[keyof EngineEvents];

/** An event that builds up a message; the stream adds what all of them carry. */
export type MessagePart = {
  [Type in ContentEventType]: {
    type: Type;
    payload: Omit<EngineEvents[Type], Exclude<keyof ContentEvent, "message_id">>;
  };
}[ContentEventType];

type DeltaPart = Extract<MessagePart, { type: "agent.stream.content_block_delta" }>;

/** What a session is doing right now, as one window is told that comes late. */
export type Retelling = (tell: SessionTeller) => void;

export interface SessionTeller {
  event(event: EngineEvent): void;
  part(traceId: string, part: MessagePart): void;
}

export type WatchedStream = ReturnType<typeof createStream>;

/** Tells the windows that watch a session what happens in it. `retell` says what is open at this moment. */
export function createStream(sessionId: string, pages: Pick<ConnectedPages, "emitTo">, retell: Retelling) {
  const watching = new Set<Page>();
  /** Windows that lost events and still have to read the earlier ones. */
  const behind = new Set<Page>();
  let joining: { traceId: string; parts: DeltaPart[] } | undefined;
  let joinTimer: NodeJS.Timeout | undefined;
  let joinedAt = -Infinity;
  let catchUpTimer: NodeJS.Timeout | undefined;
  let heartbeat: NodeJS.Timeout | undefined;

  const tellerOf = (send: (message: EngineStreamMessage) => void): SessionTeller => ({
    event: (event) => send({ sessionId, event: event as never }),
    part: (traceId, { type, payload }) =>
      send({ sessionId, event: { type, payload: { ...payload, ...commonFields(sessionId, traceId) } } }),
  });
  const all = tellerOf(sendToAll);

  return {
    emit(event: EngineEvent) {
      flush();
      all.event(event);
    },

    /** Pieces of one block that follow each other closely go out as one. */
    part(traceId: string, part: MessagePart) {
      if (part.type !== "agent.stream.content_block_delta") {
        flush();
        return all.part(traceId, part);
      }
      joining ??= { traceId, parts: [] };
      const last = joining.parts.at(-1);
      const joined = last && join(last, part);
      if (joined) joining.parts[joining.parts.length - 1] = joined;
      else joining.parts.push(part);
      const waited = performance.now() - joinedAt;
      if (waited >= JOIN_MS) flush();
      else joinTimer ??= setTimeout(flush, JOIN_MS - waited);
    },

    /** The last word of a run; nothing of it comes after. */
    end(terminal: Extract<EngineStreamMessage, { terminal: unknown }>["terminal"]) {
      flush();
      sendToAll({ sessionId, terminal });
    },

    /** Has windows hear regularly from a run that is under way, also when it only waits. */
    keepAlive(isRunning: boolean) {
      clearInterval(heartbeat);
      heartbeat = isRunning
        ? setInterval(() => sendToAll({ sessionId, heartbeat: true }), HEARTBEAT_MS)
        : undefined;
    },

    /** A window that watches already is told nothing again. */
    watch(page: Page) {
      if (watching.has(page) || page.signal.aborted) return;
      flush();
      retell(tellerOf((message) => pages.emitTo(page, "agentEngine:onStreamEvent", message)));
      watching.add(page);
    },

    unwatch: forget,

    close() {
      flush();
      clearInterval(heartbeat);
      clearTimeout(catchUpTimer);
      watching.clear();
    },
  };

  function flush() {
    clearTimeout(joinTimer);
    joinTimer = undefined;
    if (!joining) return;
    const { traceId, parts } = joining;
    joining = undefined;
    joinedAt = performance.now();
    for (const part of parts) all.part(traceId, part);
  }

  function sendToAll(message: EngineStreamMessage) {
    heartbeat?.refresh();
    for (const page of watching) {
      if (page.unsentBytes > MAX_UNSENT_BYTES) behind.add(page);
      if (!behind.has(page)) pages.emitTo(page, "agentEngine:onStreamEvent", message);
    }
    if (behind.size > 0) catchUpTimer ??= setTimeout(catchUp, CATCH_UP_CHECK_MS);
  }

  /** Whoever has read the rest loads the stored messages, and hears anew of what is open. */
  function catchUp() {
    catchUpTimer = undefined;
    flush();
    for (const page of behind) {
      if (page.unsentBytes > CAUGHT_UP_BYTES) continue;
      behind.delete(page);
      const tell = (message: EngineStreamMessage) => pages.emitTo(page, "agentEngine:onStreamEvent", message);
      tell({ sessionId, control: "seq-gap" });
      retell(tellerOf(tell));
    }
    if (behind.size > 0) catchUpTimer = setTimeout(catchUp, CATCH_UP_CHECK_MS);
  }

  function forget(page: Page) {
    watching.delete(page);
    behind.delete(page);
  }
}

function commonFields(sessionId: string, traceId: string): Omit<ContentEvent, "message_id"> {
  return {
    _seq: nextNumber(),
    trace_id: traceId,
    protocol_version: "v2",
    min_compatible_version: "v2",
    thread_id: threadOf(sessionId),
  };
}

/** Joins two pieces into one, if they are of one block and kind. */
function join(earlier: DeltaPart, later: DeltaPart): DeltaPart | null {
  const [{ payload: a }, { payload: b }] = [earlier, later];
  if (a.message_id !== b.message_id || a.index !== b.index) return null;
  const delta = joinDeltas(a.delta, b.delta);
  return delta && { ...earlier, payload: { ...a, delta } };
}

function joinDeltas(a: BlockDelta, b: BlockDelta): BlockDelta | null {
  if (a.type === "text_delta" && b.type === a.type) return { ...a, text: a.text + b.text };
  if (a.type === "thinking_delta" && b.type === a.type) return { ...a, thinking: a.thinking + b.thinking };
  if (a.type === "input_json_delta" && b.type === a.type)
    return { ...a, partial_json: a.partial_json + b.partial_json };
  return null;
}
