import { glob } from "node:fs/promises";
import { join, sep } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { CHAT, type ChatSession, isActiveRun } from "#protocol/api/chat.ts";
import { HostFailure, messageOf } from "../../core/failure.ts";
import type { Log } from "../../core/log.ts";
import { createQueues } from "../../core/queue.ts";
import { BackendRefusal, type OwnRequests } from "../../requests/ownRequests.ts";
import type { RunReport, SessionRef, Transcript, Transcripts } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import {
  CLEANING_AFTER_MS,
  FAREWELL_MS,
  HEAD_TIMEOUT_MS,
  PAGE_SIZE,
  PAGE_TIMEOUT_MS,
  REPEAT_RUNS_MS,
} from "./constants.ts";
import { removeDeleted } from "./removeDeleted.ts";
import { createOutbox } from "./outbox.ts";
import { openRecord, type SessionRecord, UNSENT } from "./record.ts";

interface TranscriptOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  requests: Pick<OwnRequests, "call">;
  log: Log;
  now?: () => number;
}

/**
 * The sessions' messages on this computer. The model reads these, so a run needs no backend once it has begun; the
 * backend hears of every change, and is asked before a run whether another device has changed something.
 */
export function createTranscripts({ accounts, requests, log, now = Date.now }: TranscriptOptions) {
  const unseenListeners = new Array<(session: SessionRef) => void>();
  const onUnseen = (session: SessionRef) => unseenListeners.forEach((listener) => listener(session));
  const outbox = createOutbox({ requests, log, now, onUnseen });
  const inTurn = createQueues();
  /** The open records: one a session, as long as somebody works with it or the backend lacks something of it. */
  const records = new Map<string, WeakRef<SessionRecord>>();
  /** Sessions in which an agent works here. */
  const atWork = new Set<SessionRecord>();
  const repeating = setInterval(repeatRuns, REPEAT_RUNS_MS).unref();
  const cleaning = setTimeout(() => void clean(), CLEANING_AFTER_MS).unref();
  void sendLeftovers().catch((error: unknown) =>
    log.write("error", "transcripts", "unsent messages can't be looked for", { reason: messageOf(error) }),
  );

  const transcripts: Transcripts = {
    async open(session) {
      const record = await recordOf(session);
      await inTurn(`level ${keyOf(session)}`, () => level(record));
      return transcriptOf(record);
    },

    async readLocal(session) {
      const record = await recordOf(session);
      return record.exists() ? record.messages() : null;
    },

    async refresh(session, revision) {
      const record = await recordOf(session);
      if (!record.exists() || record.revision() === revision || atWork.has(record)) return;
      await inTurn(`level ${keyOf(session)}`, () => level(record));
    },

    onUnseen: (listener) => void unseenListeners.push(listener),

    async forget({ userId, organizationId }) {
      for (const [key, reference] of records) {
        const record = reference.deref();
        const isMeant = record?.session.userId === userId && record.session.organizationId === organizationId;
        if (!record || isMeant) records.delete(key);
        if (record && isMeant) {
          await Promise.race([outbox.send(record), sleep(FAREWELL_MS, undefined, { ref: false })]);
          outbox.drop(record);
          await record.settled();
        }
      }
    },
  };

  return {
    ...transcripts,
    clean,
    repeatRuns,
    connectionIsBack: outbox.connectionIsBack,
    async close() {
      clearInterval(repeating);
      clearTimeout(cleaning);
      await Promise.race([outbox.close(), sleep(FAREWELL_MS, undefined, { ref: false })]);
      await Promise.all([...records.values()].map((reference) => reference.deref()?.settled()));
    },
  };

  function recordOf(session: SessionRef): Promise<SessionRecord> {
    const key = keyOf(session);
    return inTurn(key, async () => {
      const standing = records.get(key)?.deref();
      if (standing) return standing;
      const record = await openRecord(sessionFolder(accounts, session), session);
      records.set(key, new WeakRef(record));
      return record;
    });
  }

  function transcriptOf(record: SessionRecord): Transcript {
    const change = async (saved: Promise<void>) => {
      await saved;
      void outbox.send(record);
    };
    return {
      put: (message) => change(record.put(message)),
      remove: (messageId) => change(record.remove(messageId)),
      read: async () => record.messages(),
      synced: () => outbox.send(record),
      unsent: () => ({
        isWaiting: outbox.lacks(record),
        refused: outbox.lacks(record) ? [] : record.unsent().flatMap(([id]) => record.find(id)?.id ?? []),
      }),
      reportRun(report) {
        atWork[isActiveRun(report) ? "add" : "delete"](record);
        change(record.putRun(numbered(report, record))).catch((error: unknown) =>
          log.write("error", "transcripts", "the state of a run can't be kept", { reason: messageOf(error) }),
        );
      },
    };
  }

  /**
   * Whoever waits for a person has nothing new to tell for hours. The backend may have taken this device for gone
   * meanwhile, and knows whether the person still sees the session.
   */
  function repeatRuns() {
    for (const record of atWork) {
      record.repeatRun();
      void outbox.send(record);
    }
  }

  /** Gives a run's report its number. Each run of a session has a higher one than the last, wherever that ran. */
  function numbered(report: RunReport, record: SessionRecord) {
    const last = record.run();
    const isSame = last?.run_id === report.run_id;
    return {
      ...report,
      sequence: isSame ? last.sequence : (last?.sequence ?? 0) + 1,
      revision: isSame ? last.revision + 1 : 1,
      state_changed_at: new Date(now()).toISOString(),
    };
  }

  /** Brings a record level with the backend. Without that, what stands here holds. */
  async function level(record: SessionRecord) {
    await Promise.race([outbox.send(record), sleep(HEAD_TIMEOUT_MS, undefined, { ref: false })]);
    const head = await readHead(record.session);
    if (!head) return;
    record.noteStatus(head.status);
    if (head.run_state) record.learnRun(head.run_state);
    if (head.revision === record.revision()) return;
    const before = record.changes();
    try {
      const known = await readAll(record.session);
      // what came from here while the pages were read may be missing in them: the next run asks again
      if (record.changes() === before) await record.replace(known, head.revision ?? 0);
    } catch (error) {
      // half of another device's messages would be worse than none of them
      if (error instanceof BackendRefusal) throw error;
      log.write("warn", "transcripts", "a session can't be brought level", { reason: messageOf(error) });
    }
  }

  async function readHead({ userId, sessionId }: SessionRef): Promise<ChatSession | undefined> {
    const signal = AbortSignal.timeout(HEAD_TIMEOUT_MS);
    try {
      return await requests.call(userId, CHAT.SESSION(sessionId), { method: "GET", signal });
    } catch (error) {
      if (error instanceof BackendRefusal && error.status === 404)
        throw new HostFailure("SESSION_GONE", "This conversation was deleted, or isn't yours any more.");
      log.write("info", "transcripts", "the backend can't be asked", { reason: messageOf(error) });
      return undefined;
    }
  }

  async function readAll({ userId, sessionId }: SessionRef): Promise<StoredMessage[]> {
    const all = new Array<StoredMessage>();
    for (;;) {
      const { messages, total } = await requests.call(userId, CHAT.MESSAGES(sessionId), {
        method: "GET",
        query: { offset: all.length, limit: PAGE_SIZE },
        signal: AbortSignal.timeout(PAGE_TIMEOUT_MS),
      });
      all.push(...messages);
      if (messages.length === 0 || all.length >= total) return all;
    }
  }

  async function clean() {
    await removeDeleted({ accounts, requests, now }).catch((error: unknown) =>
      log.write("info", "transcripts", "deleted conversations are still there", { reason: messageOf(error) }),
    );
  }

  /** What the backend still lacked when the host ended. */
  async function sendLeftovers() {
    for await (const path of glob(join("*", "*", "sessions", "*", UNSENT), { cwd: accounts })) {
      const [userId = "", organizationId = "", , sessionId = ""] = path.split(sep);
      void outbox.send(await recordOf({ userId, organizationId, sessionId }));
    }
  }
}

const keyOf = ({ userId, organizationId, sessionId }: SessionRef) =>
  JSON.stringify([userId, organizationId, sessionId]);
