/*
 * Keeps the state of one place that shows a table: its view, unsaved query, personal settings,
 * search, and folded groups. Rows, board and calendar share one source and each ask `queryFor`
 * what to read; it gives a query only to the one meant for the view's type. Changes go through
 * `change`, which stores them, remembers them for the view and then refreshes the parts. Switching
 * views goes through `selectView`, which sets the old draft aside and brings back what was
 * remembered of the new view.
 */
import { createStore } from "zustand/vanilla";
import type { ViewRecordsQuery } from "#protocol/api/table.ts";
import { PLACING_SETTINGS, type TableView, type ViewType } from "#protocol/tables/model.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { keepLastView, keepView, keptView, lastViewOf } from "../keptViews.ts";
import { openBoard } from "../rows/openBoard.ts";
import { openCalendar } from "../rows/openCalendar.ts";
import { createServerRows, type RowsQuery, type ServerRows } from "../rows/viewRows.ts";
import type { SurfaceState, TableSurface } from "../types.ts";
import {
  queryOf,
  rulesOf,
  viewOf,
  withoutLostFields,
  withoutLostPlaces,
  withoutSaved,
} from "../viewQuery.ts";
import type { OpenSession } from "./openSession.ts";

/** A surface with what its own room needs of it. */
export interface OpenSurface extends TableSurface {
  readonly rows: ServerRows;
  /** Takes what this computer remembers of the view along. */
  selectView(viewId: string): void;
  change(patch: Partial<SurfaceState>): void;
  /** The table's views are others now. */
  viewsChanged(): void;
  /** Tells the surface that its fields have changed. */
  fieldsChanged(): void;
  /** Reads everything anew, as something else answers now. What shows stays until it has. */
  startOver(): void;
  /** Reads again, as records came, went or stand elsewhere. */
  readAgain(): void;
  /** Reads again, as records were made, moved, removed or changed here. */
  placed(): void;
  /** The version of the table when what shows was read. */
  readonly version: number;
  end(): void;
}

/** The pane and a document block each keep a view of their own. */
const PANE = "pane";

export function openSurface(id: string, session: OpenSession, onRead: () => void): OpenSurface {
  const store = createStore<SurfaceState>()(() => ({
    viewId: null,
    draft: null,
    personal: null,
    search: null,
    folded: [],
    openRows: new Set(),
    status: "loading",
  }));

  /** Unsaved queries of the views that don't show at the moment. */
  const drafts = new Map<string, SurfaceState["draft"]>();

  // Placements and fields are functions, so that the parts read them as they are at that moment
  // and not as they were on opening.
  const source = {
    page: (viewId: string, query: ViewRecordsQuery) => session.server.page(viewId, query),
    records: session.records,
    placements: () => session.pending.placements,
    fields: () => session.fields.read(),
    onStatus: (status: SurfaceState["status"]) => store.setState((state) => changeOnly(state, { status })),
    onRead,
  };
  const rows = createServerRows({
    ...source,
    // Rows take any type that has no part of its own, so a new view type shows as rows until it is
    // excluded here.
    query: () => queryFor((type) => type !== "kanban" && type !== "calendar"),
    shown: store.getState,
    // Goes through `change`, so that groups and rows opened by a search are remembered too.
    open: (folded, openRows) => change({ folded, openRows }),
  });
  const board = openBoard({ ...source, query: () => queryFor((type) => type === "kanban") });
  const calendar = openCalendar({ ...source, query: () => queryFor((type) => type === "calendar") });
  /** The ways to show records, of which only one has something to show. */
  const parts = [rows, board, calendar];
  const refresh = () => parts.forEach((part) => part.refresh());

  // Null tells a part that it has nothing to show, either because no view is chosen yet or because
  // its type belongs to another part.
  function queryFor(isMeant: (type: ViewType) => boolean): RowsQuery | null {
    const stored = session.views.stored().find((view) => view.id === store.getState().viewId);
    if (!stored || !isMeant(stored.view_type)) return null;
    const asked = queryOf(surface, stored);
    // The saved rules are in the key as well, so a change to the stored sorts gives another key
    // even when the query asked stays the same.
    return { viewId: stored.id, query: asked, key: JSON.stringify([asked, savedRules(stored)]) };
  }

  function change(patch: Partial<SurfaceState>): void {
    const before = store.getState();
    store.setState((state) => changeOnly(state, patch));
    const after = store.getState();
    // The same state object means that nothing changed, so nothing is kept or read again.
    if (after === before) return;
    const view = viewOf(surface);
    // After a switch of views the old and new values belong to different views, and keeping them
    // would mix the two.
    if (view && after.viewId === before.viewId) {
      // Going from "f1" to "f1,f2" empties the folded groups, unless the same patch brings folds
      // of its own.
      const grouping = groupingOf(view, after);
      // folded groups are named by their values, which mean nothing under other fields
      if (grouping !== groupingOf(view, before) && after.folded === before.folded) {
        store.setState({ folded: [] });
        // The grouping is kept beside the folds, so that `selectView` can tell later whether they
        // still fit.
        keepView(view.id, { folded: [], grouping });
      } else if (after.folded !== before.folded) keepView(view.id, { folded: after.folded, grouping });
      if (after.openRows !== before.openRows) keepView(view.id, { openRows: [...after.openRows] });
      if (after.personal !== before.personal) keepView(view.id, { personal: after.personal ?? undefined });
    }
    refresh();
  }

  function selectView(viewId: string): void {
    const before = store.getState();
    if (before.viewId === viewId) return;
    // Drafts live only as long as the surface, unlike the folds, open rows and personal settings
    // that `keepView` stores.
    if (before.viewId) drafts.set(before.viewId, before.draft);
    const draft = drafts.get(viewId) ?? null;
    const { folded = [], grouping, openRows = [], personal = null } = keptView(viewId);
    const view = session.views.read().find((one) => one.id === viewId);
    // Compared with the draft and personal settings about to apply, as these may group differently
    // from the stored view.
    const isSameGrouping = view && grouping === groupingOf(view, { personal, draft });
    store.setState({
      viewId,
      draft,
      personal,
      folded: isSameGrouping ? folded : [],
      openRows: new Set(openRows),
      status: "loading",
    });
    // Only the pane decides which view opens next time; a document block leaves that alone.
    if (id === PANE) keepLastView(session.tableId, viewId);
    // What was set aside may name fields deleted in the meantime. It runs after the state is set,
    // because it works on the current view.
    forgetLostFields();
    // Still needed here, since `change` returns early when no field was lost.
    refresh();
  }

  function forgetLostFields(): void {
    const fields = session.fields.stored();
    // An empty list would make every field look lost and wipe the draft, so it is left alone.
    if (fields.length === 0) return;
    const { draft, personal, search } = store.getState();
    const left = draft && withoutLostFields(draft, fields);
    const isFieldLost = search?.fieldId && !fields.some((field) => field.id === search.fieldId);
    change({
      draft: left === draft ? draft : withoutSaved(viewOf(surface), left),
      personal: personal && withoutLostPlaces(personal, fields),
      search: isFieldLost ? { ...search, fieldId: null } : search,
    });
  }

  const surface: OpenSurface = {
    id,
    session,
    store,
    rows,
    board,
    calendar,
    memory: { scrollTop: 0, scrollLeft: 0, activeCell: null, selectedRows: [], followed: new Set() },
    selectView,
    change,
    viewsChanged() {
      const views = session.views.read();
      if (views.length === 0) return;
      const { viewId } = store.getState();
      // The view is still there, but its stored rules may differ, so the parts check their queries
      // again.
      if (views.some((view) => view.id === viewId)) return refresh();
      const last = id === PANE ? lastViewOf(session.tableId) : undefined;
      // If the current view is gone or none was chosen, the last one used in the pane opens, or
      // else the first in the list.
      selectView((views.find((view) => view.id === last) ?? views[0]!).id);
    },
    fieldsChanged: forgetLostFields,
    startOver: () => parts.forEach((part) => part.startOver()),
    readAgain: () => parts.forEach((part) => part.readAgain()),
    placed: () => parts.forEach((part) => part.placed()),
    get version() {
      // Takes the highest version among the three parts, whichever of them is showing.
      return Math.max(...parts.map((part) => part.version));
    },
    end: () => parts.forEach((part) => part.end()),
  };
  return surface;
}

const savedRules = ({ filters, filter_logic, sorts, groups, config }: TableView) => [
  filters,
  filter_logic,
  config.filter_logic,
  sorts,
  groups,
  ...PLACING_SETTINGS.map((name) => config[name]),
];

/**
 * Field ids in order, such as "f1,f2". Direction is left out, so turning a group from ascending to
 * descending keeps its folds.
 */
const groupingOf = (view: TableView, state: Pick<SurfaceState, "personal" | "draft">) =>
  rulesOf(view, state)
    .groups.map(({ field_id }) => field_id)
    .join(",");
