import { CHAT, isActiveRun, type RunStateAnswer } from "#protocol/api/chat.ts";
import { messageOf } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import type { SessionRef } from "../contracts.ts";
import { PAGE_TIMEOUT_MS, RETRY_DELAYS_MS } from "./constants.ts";
import { RUN } from "./facts.ts";
import type { SessionRecord } from "./record.ts";

/** Statuses that say nothing about the message itself. */
const PASSING = [401, 408, 425, 429];

interface Surroundings {
  requests: Pick<OwnRequests, "call">;
  log: Log;
  now: () => number;
  /** The person sees the session no more, or has gone on with it on another device. */
  onUnseen(session: SessionRef): void;
}

/**
 * Brings the backend what happens on this computer, each session's changes one after the other. What can't be sent
 * now is tried again until it has arrived.
 */
export function createOutbox({ requests, log, now, onUnseen }: Surroundings) {
  /** Sessions that the backend lacks something of. */
  const waiting = new Set<SessionRecord>();
  const sending = new Map<SessionRecord, Promise<void>>();
  /** What the backend refuses as it is: it goes once more with the next start, and holds up nothing until then. */
  const refused = new WeakSet<object>();
  let failures = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isClosed = false;
  /** Whether nobody answers at all. */
  let isCutOff = false;

  return {
    /** Tries again, as somebody else has had an answer of the backend: it is there again. */
    connectionIsBack() {
      if (!isCutOff) return;
      isCutOff = false;
      sendWaiting();
    },

    /** Sends what waits, and answers once everything has arrived, or something failed to. */
    send,
    /** Something waits to be sent; what the backend has refused doesn't. */
    lacks: (record: SessionRecord) => nextOf(record) !== undefined,
    drop(record: SessionRecord) {
      waiting.delete(record);
    },
    async close() {
      isClosed = true;
      clearTimeout(timer);
      await Promise.all([...waiting].map(send));
    },
  };

  function send(record: SessionRecord): Promise<void> {
    if (!nextOf(record)) return Promise.resolve();
    waiting.add(record);
    const started = sending.get(record) ?? sendAll(record);
    sending.set(record, started);
    return started;
  }

  async function sendAll(record: SessionRecord) {
    try {
      for (let next = nextOf(record); next; next = nextOf(record)) await sendNext(record, next);
      waiting.delete(record);
    } catch (error) {
      // somebody may stay signed out, or away from the net, for days
      if (failures === 0)
        log.write("info", "transcripts", "the backend can't be told", { reason: messageOf(error) });
      isCutOff = !(error instanceof BackendRefusal);
      retryLater();
    }
    // in the same breath as the last look: a change that comes now starts anew
    sending.delete(record);
  }

  function nextOf(record: SessionRecord) {
    return record.unsent().find(([, change]) => !refused.has(change));
  }

  async function sendNext(record: SessionRecord, [id, change]: [string, object]) {
    try {
      const revision = await sendOne(record, id);
      await record.noteSent(id, change, revision);
      failures = 0;
    } catch (error) {
      const isFinal =
        error instanceof BackendRefusal && error.status < 500 && !PASSING.includes(error.status);
      if (!isFinal) throw error;
      refused.add(change);
      if (error.code === "NOT_FOUND") onUnseen(record.session);
      log.write("warn", "transcripts", "the backend refuses a message", {
        session: record.session.sessionId,
        message: id,
        code: error.code,
      });
    }
  }

  /** Sends one message, and answers the backend's revision, or null when it has changed in other ways, too. */
  async function sendOne(record: SessionRecord, id: string): Promise<number | null> {
    const { userId, sessionId } = record.session;
    const signal = AbortSignal.timeout(PAGE_TIMEOUT_MS);
    const before = record.revision();
    if (id === RUN) {
      const body = record.run()!;
      const answer = await requests.call(userId, CHAT.RUN_STATE(sessionId), { method: "PUT", body, signal });
      await compare(record, answer, body.run_id);
      return before;
    }
    const message = record.find(id);
    const { revision } = message
      ? await requests.call(userId, CHAT.PUT_MESSAGE(sessionId, id), { method: "PUT", body: message, signal })
      : await requests.call(userId, CHAT.DELETE_MESSAGE(sessionId, id), { method: "DELETE", signal });
    return before !== null && revision - before <= 1 ? revision : null;
  }

  /** A device that sleeps or is offline counts as gone. Its host knows better, and says so again. */
  async function compare(record: SessionRecord, answer: RunStateAnswer, runId: string) {
    const { run_state: held, status, is_taken_over: isTakenOver } = answer;
    const own = record.run()!;
    if (record.noteStatus(status) && status === "archived") onUnseen(record.session);
    if (isTakenOver) {
      if (own.run_id === runId && isActiveRun(own)) onUnseen(record.session);
      return;
    }
    if (held.run_id !== own.run_id || isActiveRun(held) || !isActiveRun(own)) return;
    const state_changed_at = new Date(now()).toISOString();
    await record.putRun({ ...own, revision: held.revision + 1, state_changed_at });
  }

  function retryLater() {
    if (timer || isClosed) return;
    const delay = RETRY_DELAYS_MS[Math.min(failures++, RETRY_DELAYS_MS.length - 1)];
    timer = setTimeout(sendWaiting, delay).unref();
  }

  function sendWaiting() {
    clearTimeout(timer);
    timer = undefined;
    for (const record of waiting) void send(record);
  }
}
