/*
 * Keeps one table in step with its server and shows it through a store, a record cache and
 * surfaces. `openSession` listens to the server first, then reads table, fields and views;
 * `loadTable` gives `changes` its starting version, and what others do then passes through
 * `changes` into `apply` or `catchUp`. Edits go the other way: `pending` hands writes to `send`,
 * and `answered` feeds the reply into the same version order and the same cache. On both ways
 * `place` decides which surfaces read their rows again. `end` comes last, as it drops unsent
 * writes and empties the cache.
 */
import { createStore } from "zustand/vanilla";
import type { BulkAnswer, TableDeltaPayload, UndoAnswer } from "#protocol/api/table.ts";
import type { TableField, TableView } from "#protocol/tables/model.ts";
import { takeInOrder } from "#src/realtime/inOrder.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { ApiError } from "#src/services/api.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { tellComments } from "../commentChanges.ts";
import { trackMutationLatency } from "../diagnostics.ts";
import { tellDiskFull } from "../notices.ts";
import { NOTHING_UNDONE, type TableServer } from "../server.ts";
import type { TableSession, TableState } from "../types.ts";
import { fieldsThatPlace } from "../viewQuery.ts";
import { createOutbox, isSilence, type Outbox, type Write } from "./outbox.ts";
import { type Overlaid, overlaid } from "./overlaid.ts";
import { createRecords, type RecordChanges, type Records } from "./recordCache.ts";
import { rightsOf } from "./rights.ts";
import { openSurface, type OpenSurface } from "./surface.ts";

/** A session with what its own room needs of it. */
export interface OpenSession extends TableSession {
  readonly server: TableServer;
  readonly records: Records;
  readonly pending: Outbox;
  readonly fields: Overlaid<readonly TableField[]>;
  readonly views: Overlaid<readonly TableView[]>;
  readonly surfaces: ReadonlyMap<string, OpenSurface>;
  surface(id: string): OpenSurface;
  /** The connection is back. */
  resume(): void;
  end(): void;
}

/**
 * Stands until the table's info is read, and also while a kept copy is shown, so that nobody edits
 * what may be outdated.
 */
const NO_RIGHTS = rightsOf(null);
/**
 * Growing waits are multiples of this step: 5 s, 10 s, 15 s and so on, held at 60 s from the
 * twelfth on. A failed first read is repeated at this plain step, without growing.
 */
const RETRY_STEP_MS = 5_000;
const LONGEST_RETRY_MS = 60_000;
/** Changes asked for at once; where there are more, rows are read anew. */
const DELTA_PAGE = 500;

const log = createLogger("TableSession");

/**
 * Returns at once with status "loading", while the reading goes on by itself. Whoever opens a
 * session has to end it, or its listeners and timers stay.
 */
export function openSession(
  tableId: string,
  server: TableServer,
  parentDocumentId: string | null = null,
): OpenSession {
  const store = createStore<TableState>()(() => ({
    status: "loading",
    trashed: null,
    isOnline: false,
    version: 0,
    table: null,
    fields: [],
    views: [],
    rights: NO_RIGHTS,
    people: [],
    undo: { canUndo: false, canRedo: false, isBusy: false },
  }));
  const change = (patch: Partial<TableState>) => store.setState((state) => changeOnly(state, patch));
  const loads = singleFlight<void>();
  const surfaces = new Map<string, OpenSurface>();

  // `pending` is declared further down, so this callback must not run before the outbox exists.
  const records = createRecords((id, stored) => pending.overlay(id, stored));
  /** Records made here are kept until rows that were read know of them. */
  const made = records.hold();
  // The ids that `made` still holds, listed here so that `forgetMade` can tell which of them to
  // drop.
  const madeIds = new Set<string>();

  // What the store and the surfaces see is `read()`, passed on whenever the overlay reports a
  // change. The store is set first, so that surfaces find the new fields there.
  const fields = overlaid<readonly TableField[]>(
    [],
    async () => fieldsInOrder((await server.fields()).fields),
    () => {
      change({ fields: fields.read() });
      for (const surface of surfaces.values()) surface.fieldsChanged();
    },
  );
  const views = overlaid<readonly TableView[]>(
    [],
    async () => viewsInOrder(await server.views()),
    () => {
      change({ views: views.read() });
      for (const surface of surfaces.values()) surface.viewsChanged();
    },
  );

  let hasEnded = false;
  /** Brings back what was dropped here last. */
  let heldStep: (() => void) | null = null;
  let silences = 0;
  let retry: ReturnType<typeof setTimeout> | undefined;
  let reload: ReturnType<typeof setTimeout> | undefined;
  let deaf: ReturnType<typeof setTimeout> | undefined;
  const pending = createOutbox({
    tableId,
    userId: () => accounts().userId() ?? "",
    send: (write) => trackMutationLatency(() => send(write)),
    onAnswer: answered,
    onTouch(ids) {
      records.touch(ids);
      for (const surface of surfaces.values()) surface.placed();
    },
    onRefusal(error) {
      // the role may be another one by now, or the table archived
      if (error instanceof ApiError && [403, 404, 409].includes(error.status)) void reloadTable();
    },
    onSilence(error) {
      if (hasEnded) return;
      tellDiskFull(error);
      clearTimeout(retry);
      // The first silence waits 5 s, the second 10 s; an answer sets the count back to 0. The
      // older timer is cleared before, so there is one retry at a time.
      retry = setTimeout(() => pending.flush(), Math.min(++silences * RETRY_STEP_MS, LONGEST_RETRY_MS));
    },
  });

  const changes = takeInOrder<TableDeltaPayload>({ apply, catchUp, isComplete });

  // heard before anything is read, so that nothing is missed in between
  const unfollow = server.follow({
    onRecords: (payload) => changes.take(payload),
    onFields() {
      void renewFields();
      void loadUndo().catch(warn);
    },
    onViews: () => void views.load().catch(warn),
    onMissed: () => catchUpAll(),
    onStatus(isOnline) {
      change({ isOnline });
      // Unsent writes go out right away instead of waiting for the retry timer, which may be up to
      // a minute off.
      if (isOnline) pending.flush();
      askWhileDeaf(isOnline ? null : 1);
    },
    onPeople(people) {
      // told of the person's own steps, too, with each key: then nobody else has moved
      if (JSON.stringify(people) !== JSON.stringify(store.getState().people)) change({ people });
    },
    onComments: (recordId) => tellComments(session, recordId),
    onReplaced(version) {
      // Another source may count versions differently, so placements, cached records and the order
      // of changes are all set to the new count before surfaces start over. Were the surfaces
      // first, they would read against the old one.
      pending.recountPlacements(version);
      records.forgetVersions();
      changes.start(version);
      change({ version });
      for (const surface of surfaces.values()) surface.startOver();
      void loadUndo().catch(warn);
    },
    onLost: (cells, reason) => pending.reject(cells, reason),
  });
  /** Requests may well find their way while nobody can tell what others do: then it is asked for, ever more rarely. */
  function askWhileDeaf(step: number | null): void {
    // Being told again of the same break must not start the waits anew. The timer's own calls pass
    // 2 or more and so get by this line.
    if (step === 1 && deaf !== undefined) return;
    clearTimeout(deaf);
    deaf = undefined;
    if (step === null || hasEnded) return;
    // Offline, it asks after 5 s, then 10 s after that, then 15 s, up to once a minute. Coming
    // online passes null, which stops it.
    deaf = setTimeout(
      () => {
        catchUpAll();
        askWhileDeaf(step + 1);
      },
      Math.min(step * RETRY_STEP_MS, LONGEST_RETRY_MS),
    );
  }
  const onVisible = () => {
    if (document.visibilityState === "visible") changes.ask();
  };
  document.addEventListener("visibilitychange", onVisible);

  async function load(): Promise<void> {
    try {
      await Promise.all([loadTable(), fields.load(), views.load()]);
      const { status, table } = store.getState();
      // Read before the status is changed, as "ready" would hide that the rows so far came from
      // the kept copy.
      const wasKept = status === "kept";
      change(
        table?.is_trashed
          ? { status: "gone", trashed: { mayRestore: true } }
          : { status: "ready", trashed: null },
      );
      // Versions and rows from the kept copy say nothing about the server's state, so both are
      // dropped and read anew.
      if (wasKept) {
        records.forgetVersions();
        for (const surface of surfaces.values()) surface.startOver();
      }
      void loadUndo().catch(warn);
    } catch (error) {
      // Only silence leads to the kept copy: a server that answers with a refusal is believed. A
      // copy already on show stays, without being opened again.
      const isKept = isSilence(error) && (store.getState().status === "kept" || (await showKept()));
      change({ status: isKept ? "kept" : statusOf(error) });
      // An answer such as 403 or 404 is final here, so only silence is tried again.
      if (isSilence(error) && !hasEnded) {
        clearTimeout(reload);
        reload = setTimeout(() => void load().catch(warn), RETRY_STEP_MS);
      }
      throw error;
    }
  }

  /** Shows the table as it was kept, only to be read: it may be another one by now. */
  async function showKept(): Promise<boolean> {
    // A table that is already known, even if its fields or views failed to load, is not replaced
    // by an older copy.
    if (store.getState().table || hasEnded) return false;
    const kept = await server.openKept?.().catch(warn);
    // Asked again, because the table may have arrived or the session ended while the copy was
    // being opened.
    if (!kept || store.getState().table || hasEnded) return false;
    change({ table: kept.table, rights: NO_RIGHTS });
    fields.show(fieldsInOrder(kept.fields));
    views.show(viewsInOrder(kept.views));
    return true;
  }

  async function loadTable(): Promise<void> {
    const table = await server.info();
    change({ table, rights: rightsOf(table) });
    // Only the first read sets the starting version. On later ones `changes` already has its own
    // count, and jumping ahead would skip the changes in between.
    if (changes.version() === undefined) {
      changes.start(table.latest_version);
      change({ version: table.latest_version });
    }
  }

  async function reloadTable(): Promise<void> {
    try {
      await loads.runAnew("table", loadTable);
    } catch (error) {
      // A failure without a clear meaning leaves the status as it is: a table on show stays
      // usable, and only "gone" or "refused" takes it away.
      const status = statusOf(error);
      if (status !== "failed") change({ status });
    }
  }

  async function loadUndo(): Promise<void> {
    const { can_undo: canUndo, can_redo: canRedo } = await server.undoStacks();
    // A held step lives only here and the server doesn't know of it, so it counts as something to
    // undo beside the server's own stack.
    change({ undo: { canUndo: canUndo || heldStep !== null, canRedo, isBusy: false } });
  }

  /**
   * Reads records anew after changes of fields: another type, another name of a choice or a new field changes cells
   * without a word.
   */
  async function renewFields(): Promise<void> {
    // A failure is logged and not passed on, so the rows are read again even when the fields could
    // not be.
    await fields.load().catch(warn);
    for (const surface of surfaces.values()) surface.readAgain();
  }

  function catchUpAll(): void {
    changes.ask();
    void renewFields();
    void views.load().catch(warn);
  }

  // ---- What others do

  function isComplete({ action, records: found }: TableDeltaPayload): boolean {
    // Deleting and reordering need no records to be applied. Other changes that come without them
    // can't be applied from the payload alone.
    return found !== undefined || action === "records.deleted" || action === "records.reordered";
  }

  function apply({ action, records: found = [], record_ids, latest_version }: TableDeltaPayload): void {
    change({ version: latest_version });
    const changed = records.take(found);
    if (action === "records.deleted") records.remove(record_ids);
    // An update moves rows only if it touched a field that places them; any other action may move
    // them whatever its cells.
    place(changed, action !== "records.updated");
  }

  async function catchUp(since: number): Promise<number> {
    const answer = await server.records({ since_version: since, only_delta: true, page_size: DELTA_PAGE });
    const changed = records.take(answer.records);
    records.remove(answer.deleted_record_ids ?? []);
    change({ version: answer.latest_version });
    const { delta, has_new_records, deleted_record_ids = [] } = answer;
    // With `since` at 40, an answer at 40 leaves the surfaces alone. An answer at 42 has its
    // changed cells checked, or makes them all read again if it isn't a pure delta or if records
    // came or went.
    if (answer.latest_version > since)
      place(changed, delta === false || has_new_records === true || deleted_record_ids.length > 0);
    return answer.latest_version;
  }

  /** Reads rows again where the change may have moved some. */
  function place(changed: RecordChanges, isMoving: boolean): void {
    for (const surface of surfaces.values()) {
      const fieldIds = fieldsThatPlace(surface);
      // `fieldIds` null means that any change may move rows; `cells` null means that the changed
      // cells aren't known, so one placing field is enough. If a view is placed by field A, a
      // change of B alone reads nothing, while A and B together do.
      const moves = (cells: ReadonlySet<string> | null) =>
        fieldIds === null || (cells ? [...cells].some((id) => fieldIds.has(id)) : fieldIds.size > 0);
      if (isMoving || [...changed.values()].some(moves)) surface.readAgain();
    }
  }

  // ---- What the person does

  async function send({ kind, ids, cells, place, groupId }: Write): Promise<BulkAnswer> {
    // Undo takes back the latest step, and from here on that is this write, not what was held
    // before.
    heldStep = null;
    const operation_group_id = groupId;
    // Without an anchor this is no object, and spreading it below adds nothing to the request.
    const order = place?.anchorId && {
      anchor_record_id: place.anchorId,
      position: place.position ?? ("after" as const),
    };
    switch (kind) {
      case "create":
        return server.create({
          record_ids: [...ids],
          records: ids.map((id) => valuesOf(cells.get(id))),
          operation_group_id,
          ...((order || place?.groupValues) && {
            order_context: { ...order, ...(place?.groupValues && { group_values: place.groupValues }) },
          }),
        });
      case "update":
        // The value a cell had before goes along as its base. A cell whose base is undefined is
        // left out of the snapshot but still sent in `fields`; a base of null is kept.
        return server.update({
          updates: [...cells].map(([id, changed]) => ({
            record_id: id,
            fields: valuesOf(changed),
            base_snapshot: Object.fromEntries(
              [...changed].flatMap(([fieldId, { base }]) => (base === undefined ? [] : [[fieldId, base]])),
            ),
          })),
          operation_group_id,
        });
      case "remove":
        return server.remove({ record_ids: [...ids], operation_group_id });
      case "move":
        // A parent of null is sent and differs from undefined, which leaves the parent out of the
        // request.
        return server.move({
          record_ids: [...ids],
          operation_group_id,
          ...order,
          ...(place?.parentId !== undefined && { parent_record_id: place.parentId }),
          ...(place?.parentFieldId && { parent_field_id: place.parentFieldId }),
        });
    }
  }

  function answered(answer: BulkAnswer, { kind, ids }: Write): void {
    silences = 0;
    // Has to come before the version is read from `changes` in the next step, or the store would
    // show the one before this answer.
    changes.answered(answer);
    change({ version: changes.version() ?? 0, undo: { canUndo: true, canRedo: false, isBusy: false } });
    if (kind === "create") {
      made.add(ids);
      for (const id of ids) madeIds.add(id);
    }
    const changed = records.take(answer.records);
    if (kind === "remove") records.remove(answer.deleted_record_ids);
    place(changed, kind !== "update");
  }

  /** Forgets what was made before the rows in sight were read: they know of it. */
  function forgetMade(): void {
    // A surface at version 0 has read no rows yet and has no say. With surfaces at 12, 9 and 0,
    // the oldest that counts is 9, so nothing is forgotten that the surface at 9 may still lack.
    const versions = [...surfaces.values()]
      .map((surface) => surface.version)
      .filter((version) => version > 0);
    if (versions.length === 0) return;
    pending.forgetPlacements(Math.min(...versions));
    // Records whose placement is still remembered stay held, even if they were made long ago.
    const waiting = new Set(pending.placements.flatMap(({ ids }) => ids));
    const known = [...madeIds].filter((id) => !waiting.has(id));
    for (const id of known) madeIds.delete(id);
    made.drop(known);
  }

  async function goThroughUndo(step: "undo" | "redo"): Promise<UndoAnswer> {
    // Redo never uses the held step. Undo prefers it to the server's stack, since a later write
    // would have cleared it.
    const bringBack = step === "undo" ? heldStep : null;
    if (bringBack) {
      // Cleared before it runs, so that it can't be brought back twice. The server took no step,
      // which is why both versions in the answer are the same.
      heldStep = null;
      bringBack();
      const { version } = store.getState();
      return { ...NOTHING_UNDONE, done: true, latest_version: version, previous_version: version };
    }
    change({ undo: { ...store.getState().undo, isBusy: true } });
    try {
      // what was typed last is the first to go back
      await pending.idle();
      const answer = await server[step]();
      if (step === "undo") pending.forgetRemoved();
      // The answer's records aren't taken from here: what the step changed comes in as changes
      // since the last known version.
      changes.ask();
      return answer;
    } finally {
      // Set apart from `loadUndo`, which may fail and would then leave the buttons busy.
      change({ undo: { ...store.getState().undo, isBusy: false } });
      void loadUndo().catch(warn);
    }
  }

  const session: OpenSession = {
    tableId,
    parentDocumentId,
    store,
    server,
    records,
    pending,
    fields,
    views,
    surfaces,
    surface(id) {
      let surface = surfaces.get(id);
      if (!surface) {
        // Made on first use and entered in the map before it hears of the views, which may have
        // been loaded long before it was opened.
        surface = openSurface(id, session, forgetMade);
        surfaces.set(id, surface);
        surface.viewsChanged();
      }
      return surface;
    },
    undo: () => goThroughUndo("undo"),
    redo: () => goThroughUndo("redo"),
    noteStep() {
      server.noteStep?.();
      void loadUndo().catch(warn);
    },
    holdStep(bringBack) {
      // There is room for one step: a newer one replaces the older, which can't be brought back
      // any more.
      heldStep = bringBack;
      void loadUndo().catch(warn);
    },
    reconnect() {
      server.retry?.();
      if (store.getState().status === "kept") void load().catch(warn);
    },
    async rebuild() {
      // If this read fails, the error goes to the caller and the surfaces keep their rows.
      await load();
      changes.ask();
      for (const surface of surfaces.values()) surface.readAgain();
    },
    resume() {
      pending.flush();
      // A session that never became ready has no state to catch up from, so it is loaded from the
      // start.
      if (store.getState().status === "ready") catchUpAll();
      else void load().catch(warn);
      for (const surface of surfaces.values()) surface.readAgain();
    },
    end() {
      // Set first, so that reads and writes still under way start no new timers when they fail.
      hasEnded = true;
      unfollow();
      changes.end();
      clearTimeout(retry);
      clearTimeout(reload);
      clearTimeout(deaf);
      document.removeEventListener("visibilitychange", onVisible);
      for (const surface of surfaces.values()) surface.end();
      surfaces.clear();
      // Unsent writes are gone after this. Whoever wants to keep them has to read them before,
      // which is why `keepWrites` is ended ahead of the session.
      pending.discardAll();
      records.clear();
    },
  };
  void load().catch(warn);
  return session;
}

const fieldsInOrder = (fields: readonly TableField[]) =>
  fields.toSorted((one, other) => one.sort_order - other.sort_order);
const viewsInOrder = (views: readonly TableView[]) => views.toSorted((one, other) => one.order - other.order);

const warn = (error: unknown) => log.warn("a table can't be read:", error);

/**
 * A new record without any cells has no entry in the map; the default turns it into an empty
 * object, so records and ids stay matched by position.
 */
const valuesOf = (cells: ReadonlyMap<string, { value: unknown }> = new Map()) =>
  Object.fromEntries([...cells].map(([fieldId, { value }]) => [fieldId, value]));

/**
 * Errors that aren't an answer of the server count as "failed", as do codes other than 403, 404
 * and 410.
 */
function statusOf(error: unknown): TableState["status"] {
  if (!(error instanceof ApiError)) return "failed";
  if (error.status === 404 || error.status === 410) return "gone";
  return error.status === 403 ? "refused" : "failed";
}
