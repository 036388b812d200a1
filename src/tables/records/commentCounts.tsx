import { MessageSquare } from "lucide-react";
import { useEffect, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { createLogger } from "#src/services/log.ts";
import { followComments } from "#src/tables/data/commentChanges.ts";
import { chunksOf } from "#src/tables/data/listValues.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import type { TableSession } from "#src/tables/data/types.ts";
import { cx } from "#src/ui/className.ts";
import { RecordCommentApiService } from "./comments/recordCommentApi.ts";
import { openRecord } from "./openRecord.ts";

type Counts = Readonly<Record<string, number>>;

interface CommentCounts {
  /** How many threads are open, by record id; none for a record without any. */
  read(): Counts;
  /** Tells that a record shows: its number is asked for once. */
  see(recordId: string): void;
  subscribe(listener: () => void): () => void;
}

const log = createLogger("CommentCounts");
/** How many records one request takes. */
const CHUNK = 200;
/** How long records are gathered before they are asked about: rows come into sight one after the other. */
const GATHERING_MS = 100;

const known = new WeakMap<TableSession, CommentCounts>();

function countsOf(session: TableSession): CommentCounts {
  let counts = known.get(session);
  if (!counts) known.set(session, (counts = createCounts(session)));
  return counts;
}

function createCounts(session: TableSession): CommentCounts {
  const listeners = new Set<() => void>();
  const asked = new Set<string>();
  let wanted = new Set<string>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let counts: Counts = {};

  const load = async (ids: readonly string[]) => {
    try {
      const found = await RecordCommentApiService.listCounts(session.tableId, ids);
      const others = Object.entries(counts).filter(([id]) => !ids.includes(id));
      counts = { ...Object.fromEntries(others), ...found };
      for (const listener of listeners) listener();
    } catch (error) {
      // the numbers that show stay; these are asked for when they come into sight again
      for (const id of ids) asked.delete(id);
      log.warn("comments aren't counted:", error);
    }
  };
  const want = (id: string) => {
    wanted.add(id);
    timer ??= setTimeout(() => {
      timer = undefined;
      const ids = [...wanted];
      wanted = new Set();
      for (const chunk of chunksOf(ids, CHUNK)) void load(chunk);
    }, GATHERING_MS);
  };
  // for as long as the session lives: numbers of rows out of sight would be old ones later
  followComments(session, (changedId) => {
    for (const id of changedId === null ? asked : [changedId]) if (asked.has(id)) want(id);
  });
  return {
    read: () => counts,
    see(id) {
      if (asked.has(id)) return;
      asked.add(id);
      want(id);
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/** How many threads of a table's records are open. `see` says which records show. */
export function useRecordCommentCounts(): { counts: Counts; see: (recordId: string) => void } {
  const { session } = useTableSurface();
  const { read, subscribe, see } = countsOf(session);
  return { counts: useSyncExternalStore(subscribe, read), see };
}

/** The number of comments on a card; a press opens the record with them. */
export function RecordCommentCountBadge({ recordId, className }: { recordId: string; className?: string }) {
  const { t } = useTranslation("view");
  const surface = useTableSurface();
  const { counts, see } = useRecordCommentCounts();
  useEffect(() => see(recordId), [see, recordId]);
  const count = counts[recordId] ?? 0;
  if (count <= 0) return null;
  const label = t("comments.count", "{{count}} 条评论", { count });
  return (
    <button
      type="button"
      data-comments=""
      aria-label={label}
      title={label}
      onClick={(event) => {
        event.stopPropagation();
        openRecord(surface, recordId, { withComments: true });
      }}
      className={cx(
        "inline-flex items-center gap-1 rounded-control px-1 text-sm text-muted tabular-nums hover:bg-hover",
        className,
      )}
    >
      <MessageSquare size={14} aria-hidden />
      {count}
    </button>
  );
}
