import { registerResetAction } from "#src/services/resets.ts";
import { reportSaved, reportUnsaved } from "#src/shell/unsavedResources.ts";
import { joinLive } from "./live/joinLive.ts";
import { createTableServer } from "./server.ts";
import { keepWrites } from "./session/keepWrites.ts";
import { openSession, type OpenSession } from "./session/openSession.ts";
import type { TableSession, TableSurface, UnsavedWork } from "./types.ts";

export type * from "./types.ts";

interface Entry {
  session: OpenSession;
  users: number;
  /** What people write beside the cells. */
  works: Set<UnsavedWork>;
  unsaved: ReturnType<typeof tellUnsaved>;
  kept: ReturnType<typeof keepWrites>;
}

/** Tables that nobody looks at any more live on, so that coming back shows everything at once. */
const KEPT_SESSIONS = 5;

/** The one that was left last at the end. */
const entries = new Map<string, Entry>();

/** Opens a table: the same session for all who show it. `release` when it's no longer shown. */
export function openTable(
  tableId: string,
  { parentDocumentId = null }: { parentDocumentId?: string | null } = {},
): { session: TableSession; release(): void } {
  const key = `${tableId} ${parentDocumentId ?? ""}`;
  let entry = entries.get(key);
  if (!entry) {
    const works = new Set<UnsavedWork>();
    let unsent: UnsavedWork | null = null;
    const server = joinLive(createTableServer(tableId, parentDocumentId), {
      tableId,
      look: () => ({
        fields: session.fields.stored(),
        views: session.views.stored(),
        version: session.store.getState().version,
        mayWrite: session.store.getState().rights.records,
      }),
      onUnsent(work) {
        if (work === unsent) return;
        if (unsent) works.delete(unsent);
        if (work) works.add(work);
        unsent = work;
        entry?.unsaved.tell();
      },
    });
    const session = openSession(tableId, server, parentDocumentId);
    const [unsaved, kept] = [tellUnsaved(session, works), keepWrites(session)];
    entry = { session, users: 0, works, unsaved, kept };
    entries.set(key, entry);
  }
  const opened = entry;
  opened.users++;
  opened.session.server.attend?.(true);
  let isReleased = false;
  return {
    session: opened.session,
    release() {
      if (isReleased) return;
      isReleased = true;
      opened.users--;
      if (opened.users > 0 || entries.get(key) !== opened) return;
      opened.session.server.attend?.(false);
      entries.delete(key);
      entries.set(key, opened);
      endOldest();
    },
  };
}

/** The table counts as unsaved until the returned function is called. */
export function holdUnsaved(session: TableSession, work: UnsavedWork): () => void {
  const entry = [...entries.values()].find((one) => one.session === session);
  entry?.works.add(work);
  entry?.unsaved.tell();
  return () => {
    entry?.works.delete(work);
    entry?.unsaved.tell();
  };
}

/** A surface of an open table; nothing for a table that isn't shown there. */
export function peekSurface(tableId: string, id = "pane"): TableSurface | undefined {
  for (const { session } of entries.values()) {
    const surface = session.tableId === tableId && session.surfaces.get(id);
    if (surface) return surface;
  }
  return undefined;
}

function endOldest(): void {
  const idle = [...entries].filter(([, { users, session }]) => users === 0 && session.pending.count === 0);
  for (const [key] of idle.slice(0, Math.max(0, idle.length - KEPT_SESSIONS))) end(key);
}

function end(key: string): void {
  const entry = entries.get(key);
  entries.delete(key);
  entry?.unsaved.end();
  entry?.kept.end();
  entry?.session.end();
}

/** The tab has a mark, and nobody closes the window, while something isn't with the server. */
function tellUnsaved(session: OpenSession, works: ReadonlySet<UnsavedWork>) {
  const { pending, store, tableId } = session;
  const resource = { type: "kivdata", id: tableId };
  let told = "";
  const tell = () => {
    const { table } = store.getState();
    // a refused edit of a record keeps its sign there, and is nothing that waits to be saved
    const isRefused = pending.problems().some(({ recordId }) => pending.isNew(recordId));
    const status = isRefused ? ("error" as const) : ("dirty" as const);
    const state = pending.count + works.size > 0 ? `${status} ${table?.name}` : "";
    if (state === told) return;
    told = state;
    if (!state) return reportSaved(resource);
    reportUnsaved({
      ...resource,
      title: table?.name ?? "",
      spaceId: table?.space_id ?? null,
      status,
      async save() {
        for (const work of works) await work.save();
        pending.releaseAll();
        pending.flush();
        await pending.idle();
        if (pending.count > 0) throw new Error("some changes of the table are not saved");
      },
      async discard() {
        for (const work of works) work.discard();
        pending.discardAll();
      },
    });
  };
  const stop = pending.subscribe(tell);
  return {
    tell,
    end() {
      stop();
      if (told) reportSaved(resource);
      told = "";
    },
  };
}

const endWhere = (isMeant: (session: OpenSession) => boolean) => {
  for (const [key, { session }] of entries) if (isMeant(session)) end(key);
};

const endings = new Set<() => void>();

/** Told when tables have ended that somebody may still show: they may be read again, in another place or later. */
export function onTablesEnded(listener: () => void): () => void {
  endings.add(listener);
  return () => endings.delete(listener);
}

const endForNow = (isMeant: (session: OpenSession) => boolean) => {
  endWhere(isMeant);
  for (const tell of endings) tell();
};

registerResetAction("table-sessions", "reset", () => endWhere(() => true));
registerResetAction("table-sessions", "organizationLost", (organizationId) =>
  endForNow(({ store }) => store.getState().table?.organization_id === organizationId),
);
registerResetAction("table-sessions", "spaceGone", (spaceId) =>
  endForNow(({ store }) => store.getState().table?.space_id === spaceId),
);
registerResetAction("table-sessions", "reconnected", () => {
  for (const { session, kept } of entries.values()) {
    session.resume();
    kept.resume();
  }
});
