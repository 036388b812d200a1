import { createStore } from "zustand/vanilla";
import type { TableView } from "#protocol/tables/model.ts";
import { changeOnly } from "#src/services/changeOnly.ts";
import { keepLastView, keepView, keptView, lastViewOf } from "../keptViews.ts";
import { createServerRows, type RowsQuery, type ServerRows } from "../rows/viewRows.ts";
import type { SurfaceState, TableSurface } from "../types.ts";
import { queryOf, rulesOf, viewOf } from "../viewQuery.ts";
import type { OpenSession } from "./openSession.ts";

/** A surface with what its own room needs of it. */
export interface OpenSurface extends TableSurface {
  readonly rows: ServerRows;
  /** Takes what this computer remembers of the view along. */
  showView(viewId: string): void;
  change(patch: Partial<SurfaceState>): void;
  /** The table's views are others now. */
  viewsChanged(): void;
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

  const rows = createServerRows({
    page: (viewId, query) => session.server.page(viewId, query),
    query,
    records: session.records,
    placements: () => session.pending.placements,
    shown: store.getState,
    open: (folded, openRows) => change({ folded, openRows }),
    onStatus: (status) => store.setState((state) => changeOnly(state, { status })),
    onRead,
  });

  function query(): RowsQuery | null {
    const stored = session.views.stored().find((view) => view.id === store.getState().viewId);
    if (!stored) return null;
    const asked = queryOf(surface, stored);
    return { viewId: stored.id, query: asked, key: JSON.stringify([asked, savedRules(stored)]) };
  }

  function change(patch: Partial<SurfaceState>): void {
    const before = store.getState();
    store.setState((state) => changeOnly(state, patch));
    const after = store.getState();
    if (after === before) return;
    const view = viewOf(surface);
    if (view && after.viewId === before.viewId) {
      const grouping = groupingOf(view, after);
      // folded groups are named by their values, which mean nothing under other fields
      if (grouping !== groupingOf(view, before) && after.folded === before.folded) {
        store.setState({ folded: [] });
        keepView(view.id, { folded: [], grouping });
      } else if (after.folded !== before.folded) keepView(view.id, { folded: after.folded, grouping });
      if (after.openRows !== before.openRows) keepView(view.id, { openRows: [...after.openRows] });
      if (after.personal !== before.personal) keepView(view.id, { personal: after.personal ?? undefined });
    }
    rows.refresh();
  }

  function showView(viewId: string): void {
    const before = store.getState();
    if (before.viewId === viewId) return;
    if (before.viewId) drafts.set(before.viewId, before.draft);
    const draft = drafts.get(viewId) ?? null;
    const { folded = [], grouping, openRows = [], personal = null } = keptView(viewId);
    const view = session.views.read().find((one) => one.id === viewId);
    const isSameGrouping = view && grouping === groupingOf(view, { personal, draft });
    store.setState({
      viewId,
      draft,
      personal,
      folded: isSameGrouping ? folded : [],
      openRows: new Set(openRows),
      status: "loading",
    });
    if (id === PANE) keepLastView(session.tableId, viewId);
    rows.refresh();
  }

  const surface: OpenSurface = {
    id,
    session,
    store,
    rows,
    memory: { scrollTop: 0, scrollLeft: 0, activeCell: null, selectedRows: [] },
    showView,
    change,
    viewsChanged() {
      const views = session.views.read();
      if (views.length === 0) return;
      const { viewId } = store.getState();
      if (views.some((view) => view.id === viewId)) return rows.refresh();
      const last = id === PANE ? lastViewOf(session.tableId) : undefined;
      showView((views.find((view) => view.id === last) ?? views[0]!).id);
    },
  };
  return surface;
}

const savedRules = ({ filters, filter_logic, sorts, groups, config }: TableView) => [
  filters,
  filter_logic,
  config.filter_logic,
  sorts,
  groups,
  config.subRecordParentFieldId,
];

const groupingOf = (view: TableView, state: Pick<SurfaceState, "personal" | "draft">) =>
  rulesOf(view, state)
    .groups.map(({ field_id }) => field_id)
    .join(",");
