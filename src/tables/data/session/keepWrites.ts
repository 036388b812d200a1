import { newId } from "#protocol/ids.ts";
import { answerTo } from "#src/services/indexedDb.ts";
import { createLogger } from "#src/services/log.ts";
import { beginWork, endWork, whenWorkIsOver } from "#src/services/workOfWindows.ts";
import {
  changeKeptWrites,
  dropKeptWrites,
  type KeptWrites,
  listKeptWrites,
  wordsInWrites,
} from "../keptWrites.ts";
import { tellChange } from "../notices.ts";
import type { OpenSession } from "./openSession.ts";
import type { Write } from "./outbox.ts";

/** A window that ends without a word loses no more than this. */
const KEEP_MS = 500;
/** Up to which share of the time writing may take, for a paste of many thousand cells. */
const LARGEST_SHARE = 1 / 20;

const log = createLogger("TableSession");

/** Keeps what the session has not sent, and takes over what ended windows have left of the same table. */
export function keepWrites({ tableId, store, pending }: OpenSession) {
  const id = newId();
  const awaited = new Set([id]);
  let [isKept, isOver] = [false, false];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let pause = KEEP_MS;

  const recordOf = (writes: readonly Write[]): KeptWrites => {
    const { table, fields } = store.getState();
    return { id, tableId, name: table?.name ?? "", fields, writes };
  };

  async function keep(): Promise<void> {
    timer = undefined;
    const writes = pending.writes();
    if (writes.length === 0 && !isKept) return;
    if (!isKept) beginWork(id);
    isKept = writes.length > 0;
    const before = performance.now();
    const kept = isKept ? changeKeptWrites((sessions) => sessions.put(recordOf(writes))) : dropKeptWrites(id);
    await kept.catch((error: unknown) => log.warn("unsent changes are in this window alone:", error));
    pause = Math.max(KEEP_MS, (performance.now() - before) / LARGEST_SHARE);
    if (!isKept || isOver) endWork(id);
  }

  async function takeFrom(left: string): Promise<void> {
    // its window may still be there, and bring it to the server itself
    await whenWorkIsOver(left);
    if (isOver) return;
    if (!isKept) beginWork(id);
    isKept = true;
    let found: KeptWrites | undefined;
    await changeKeptWrites(async (sessions) => {
      found = await answerTo<KeptWrites | undefined>(sessions.get(left));
      if (!found) return;
      sessions.delete(left);
      sessions.put(recordOf([...found.writes, ...pending.writes()]));
    });
    if (!found) return void keep();
    const words = wordsInWrites(found).flatMap((record) => Object.values(record).filter(Boolean));
    tellChange(pending.restore(found.writes), words.join(" · "), store.getState().fields);
  }

  async function takeLeft(): Promise<void> {
    for (const { id: left, tableId: of } of await listKeptWrites()) {
      if (of !== tableId || awaited.has(left)) continue;
      awaited.add(left);
      // it may write again, and end another time
      void takeFrom(left)
        .catch(warn)
        .finally(() => awaited.delete(left));
    }
  }

  const endings = [
    pending.subscribe(() => {
      if (pending.count > 0 || !isKept) return void (timer ??= setTimeout(() => void keep(), pause));
      // sent again by a later window, it would take the place of what others have written since
      clearTimeout(timer);
      void keep();
    }),
    store.subscribe(({ status }, before) => {
      if (status === "ready" && before.status !== status) takeLeft().catch(warn);
    }),
  ];
  return {
    /** Takes up what was kept, as another window may have ended since. */
    resume: () => void (store.getState().status === "ready" && takeLeft().catch(warn)),
    /** Ends the keeping. What the session still holds stays for the next one. */
    end() {
      isOver = true;
      for (const end of endings) end();
      clearTimeout(timer);
      void keep();
    },
  };
}

const warn = (error: unknown) => log.warn("unsent changes of an earlier window wait:", error);
