import type { ViewRecordsQuery, ViewRecordsResponse } from "#protocol/api/table.ts";
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { isSilence, type Placement } from "../session/outbox.ts";
import type { RecordHold, Records } from "../session/recordCache.ts";
import type { SurfaceState } from "../types.ts";
import { createHolds } from "./holds.ts";
import type { RowsQuery } from "./viewRows.ts";

/** What a view shows whose records stand in no rows. It is read as a whole, and again when something has changed. */
export interface Contents<Content> {
  readonly content: Content | undefined;
  /** The query may be another one now. */
  refresh(): void;
  /** Reads everything anew, as something else answers now. What shows stays until it has. */
  startOver(): void;
  /** Reads again, as records came, went or stand elsewhere. */
  readAgain(): void;
  /** Reads again, as records were made, moved or changed here. */
  placed(): void;
  /** The table's version when the content was read. */
  readonly version: number;
  /** Has nothing else move while somebody carries a card, until the returned function is called. */
  hold(): () => void;
  subscribe(listener: () => void): () => void;
  end(): void;
}

export interface ReadContent<Content> extends Pick<ViewRecordsResponse, "latest_version"> {
  content: Content;
  records: readonly TableRecord[];
}

/** What contents are made of, of all that a session knows. */
export interface ContentSource {
  page(viewId: string, query: ViewRecordsQuery): Promise<ViewRecordsResponse>;
  /** What to ask for; null while the view shows something else. */
  query(): RowsQuery | null;
  records: Records;
  placements(): readonly Placement[];
  fields(): readonly TableField[];
  onStatus(status: SurfaceState["status"]): void;
  onRead(): void;
}

interface ContentsOptions<Content> extends Pick<ContentSource, "query" | "records" | "onStatus" | "onRead"> {
  /** Reads what is asked. What `soFar` is given shows until everything is there, unless an earlier answer does. */
  read(asked: RowsQuery, soFar: (part: ReadContent<Content>) => void): Promise<ReadContent<Content>>;
}

interface Reading<Content> extends ReadContent<Content> {
  viewId: string;
  /** The key of the question that this answers. */
  key: string;
  hold: RecordHold;
}

const READ_AGAIN_MS = 500;
/** How long to wait for the next try when nobody answered. */
const RETRY_MS = 5_000;

export function createContents<Content>(options: ContentsOptions<Content>): Contents<Content> {
  const { query, records } = options;
  const listeners = new Set<() => void>();
  let current: Reading<Content> | undefined;
  /** What is being read, or was read last. */
  let asked: RowsQuery | null = null;
  let run = 0;
  let isReading = false;
  let isDue = false;
  let lastRead = -Infinity;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isTelling = false;
  const holds = createHolds(() => isDue && readAgain());

  /** Tells once that the content has changed, as many changes arrive in one turn. */
  function changed(): void {
    if (isTelling) return;
    isTelling = true;
    queueMicrotask(() => {
      isTelling = false;
      for (const listener of listeners) listener();
    });
  }

  function drop(): void {
    current?.hold.end();
    current = undefined;
  }

  function show({ viewId, key }: RowsQuery, answer: ReadContent<Content>): void {
    const hold = records.hold();
    hold.add(answer.records.map(({ id }) => id));
    records.take(answer.records);
    drop();
    current = { ...answer, viewId, key, hold };
    options.onStatus("ready");
    options.onRead();
    changed();
  }

  async function read(question: RowsQuery): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    const own = ++run;
    asked = question;
    isReading = true;
    isDue = false;
    lastRead = performance.now();
    let wait = 0;
    try {
      const answer = await options.read(question, (part) => {
        if (own === run && current?.key !== question.key) show(question, part);
      });
      if (own !== run) return;
      show(question, answer);
    } catch (error) {
      if (own !== run) return;
      if (!current) options.onStatus("failed");
      isDue = isSilence(error);
      wait = RETRY_MS;
    }
    isReading = false;
    if (isDue) readAgain(wait);
  }

  function readAgain(after = 0): void {
    if (!asked) return;
    isDue = true;
    // a slow answer is waited for: where people write all the time, there would never be one
    if (isReading || holds.isHeld() || timer !== undefined) return;
    const wait = Math.max(after, lastRead + READ_AGAIN_MS - performance.now());
    timer = setTimeout(() => {
      timer = undefined;
      if (asked && !holds.isHeld()) void read(asked);
    }, wait);
  }

  return {
    get content() {
      return current?.content;
    },
    get version() {
      return current?.latest_version ?? 0;
    },
    refresh() {
      const question = query();
      if (!question) {
        run++;
        isReading = false;
        clearTimeout(timer);
        timer = undefined;
        asked = null;
        drop();
      } else if (question.key !== asked?.key || question.viewId !== asked.viewId) {
        // cards of another view would pass for this one's
        if (question.viewId !== current?.viewId) drop();
        options.onStatus(current ? "ready" : "loading");
        void read(question);
      }
      changed();
    },
    startOver() {
      if (asked) void read(asked);
    },
    readAgain: () => readAgain(),
    placed: changed,
    hold: holds.hold,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    end() {
      run++;
      clearTimeout(timer);
      asked = null;
      drop();
      listeners.clear();
    },
  };
}
