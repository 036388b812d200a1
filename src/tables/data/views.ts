import type { CreateViewRequest, UpdateViewRequest } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import type { ColumnMeta, TableView, ViewRules } from "#protocol/tables/model.ts";
import { insideOf, insideOfSurface } from "./session/inside.ts";
import type { PersonalView, TableSearch, TableSession, TableSurface, ViewDraft } from "./types.ts";
import { finishedRules, rulesOf, shownView, viewOf, withoutSaved } from "./viewQuery.ts";

export { queryOf, rulesOf, shownView, viewOf } from "./viewQuery.ts";

// ---- Saved views, which everybody sees. They show at once, and go back when the server refuses.

/**
 * Changes of one view are sent one after the other, each made of what the one before has left: two quick ones never undo
 * each other.
 */
export function changeView(
  session: TableSession,
  viewId: string,
  change: (view: TableView) => UpdateViewRequest,
): Promise<TableView> {
  const { server, views } = insideOf(session);
  const merge = (view: TableView): TableView => ({ ...view, ...change(view) });
  const stored = () => {
    const view = views.stored().find(({ id }) => id === viewId);
    if (!view) throw new Error("the view has gone");
    return view;
  };
  return views.change({
    turn: viewId,
    show: (list) => list.map((view) => (view.id === viewId ? merge(view) : view)),
    request: async () => server.updateView(viewId, change(stored())),
    merge: (list, answer) => list.map((view) => (view.id === viewId ? answer : view)),
  });
}

/** Width, place and statistic of single columns; what isn't named stays. */
function changeColumns(
  session: TableSession,
  viewId: string,
  columns: Readonly<Record<string, ColumnMeta>>,
): Promise<TableView> {
  const { server, views } = insideOf(session);
  const merge = (view: TableView): TableView => {
    const column_meta = { ...view.column_meta };
    for (const [fieldId, meta] of Object.entries(columns))
      column_meta[fieldId] = { ...column_meta[fieldId], ...meta };
    return { ...view, column_meta };
  };
  return views.change({
    turn: viewId,
    show: (list) => list.map((view) => (view.id === viewId ? merge(view) : view)),
    request: () => server.updateColumns(viewId, { ...columns }),
    merge: (list, answer) => list.map((view) => (view.id === viewId ? answer : view)),
  });
}

export async function createView(
  session: TableSession,
  view: Omit<CreateViewRequest, "table_id">,
): Promise<TableView> {
  const { server, views } = insideOf(session);
  return views.change({
    request: () => server.createView(view),
    merge: (list, made) => [...list.filter(({ id }) => id !== made.id), made],
  });
}

export function deleteView(session: TableSession, viewId: string): Promise<void> {
  const { server, views } = insideOf(session);
  const without = (list: readonly TableView[]) => list.filter(({ id }) => id !== viewId);
  return views.change({ show: without, request: () => server.deleteView(viewId), merge: without });
}

/** The first one is what a table opens with. */
export function reorderViews(session: TableSession, viewIds: readonly string[]): Promise<void> {
  const { server, views } = insideOf(session);
  const order = (list: readonly TableView[]) => {
    const places = new Map(viewIds.map((id, place) => [id, place]));
    return list
      .toSorted((one, other) => (places.get(one.id) ?? Infinity) - (places.get(other.id) ?? Infinity))
      .map((view, place) => ({ ...view, order: place }));
  };
  return views.change({ show: order, request: () => server.reorderViews([...viewIds]), merge: order });
}

// ---- What one surface shows

export const selectView = (surface: TableSurface, viewId: string): void =>
  insideOfSurface(surface).selectView(viewId);

export const search = (surface: TableSurface, searched: TableSearch | null): void =>
  insideOfSurface(surface).change({ search: searched });

export function toggleGroupCollapse(surface: TableSurface, path: string): void {
  const { folded } = surface.store.getState();
  const isFolded = folded.includes(path);
  foldGroups(surface, isFolded ? folded.filter((other) => other !== path) : [...folded, path]);
}

/** Folds these groups, and opens all others. */
export const foldGroups = (surface: TableSurface, folded: readonly string[]): void =>
  insideOfSurface(surface).change({ folded });

export function toggleTreeRecordExpanded(surface: TableSurface, recordId: string): void {
  const openRows = new Set(surface.store.getState().openRows);
  if (!openRows.delete(recordId)) openRows.add(recordId);
  insideOfSurface(surface).change({ openRows });
}

/** Whether the person's changes of this view reach everybody, only themselves, or nobody until they are saved. */
export function howViewChanges(surface: TableSurface): "saved" | "personal" | "draft" {
  if (surface.store.getState().personal) return "personal";
  const view = viewOf(surface);
  return view && !view.is_locked && surface.session.store.getState().rights.views ? "saved" : "draft";
}

/** Shows another query. It is unsaved, unless the view is the person's own at the moment. */
export function changeQuery(surface: TableSurface, rules: ViewDraft): void {
  const { change } = insideOfSurface(surface);
  const { personal, draft } = surface.store.getState();
  if (personal) change({ personal: { ...personal, ...rules } });
  else change({ draft: withoutSaved(viewOf(surface), { ...draft, ...rules }) });
}

/** Sorts count for everybody at once, where the person may change the view. */
export async function changeSorts(surface: TableSurface, sorts: ViewRules["sorts"]): Promise<void> {
  const view = viewOf(surface);
  if (!view || howViewChanges(surface) !== "saved") return changeQuery(surface, { sorts });
  await changeView(surface.session, view.id, () => ({ sorts }));
}

/** Which fields show, how wide and how high. Nothing in a view that the person can't change. */
export async function changeLayout(
  surface: TableSurface,
  layout: NonNullable<PersonalView["layout"]>,
): Promise<void> {
  const view = viewOf(surface);
  const { personal } = surface.store.getState();
  if (personal) {
    const config = { ...personal.layout?.config, ...layout.config };
    insideOfSurface(surface).change({
      personal: { ...personal, layout: { ...personal.layout, ...layout, config } },
    });
  } else if (view && howViewChanges(surface) === "saved")
    await changeView(surface.session, view.id, (latest) => ({
      ...layout,
      ...(layout.config && { config: { ...latest.config, ...layout.config } }),
    }));
}

/** How one column shows. Whoever changes another one at the same time keeps theirs. */
export async function changeColumn(surface: TableSurface, fieldId: string, meta: ColumnMeta): Promise<void> {
  const view = viewOf(surface);
  if (!view) return;
  if (surface.store.getState().personal) {
    const { column_meta } = shownView(view, surface.store.getState());
    await changeLayout(surface, {
      column_meta: { ...column_meta, [fieldId]: { ...column_meta[fieldId], ...meta } },
    });
  } else if (howViewChanges(surface) === "saved")
    await changeColumns(surface.session, view.id, { [fieldId]: meta });
}

/** Back to what the view has for everybody; one's own view stays switched on. */
export function discardDraft(surface: TableSurface): void {
  const { personal } = surface.store.getState();
  insideOfSurface(surface).change({ draft: null, personal: personal && {} });
}

/** Saves the query into the view, for everybody. */
export async function saveDraft(surface: TableSurface): Promise<void> {
  const view = viewOf(surface);
  const begun = surface.store.getState().draft;
  if (!view || !begun) return;
  const draft = withoutBegun(surface, begun);
  insideOfSurface(surface).change({ draft });
  await changeView(surface.session, view.id, (latest) => ({
    ...draft,
    ...(draft.filter_logic && { config: { ...latest.config, filter_logic: draft.filter_logic } }),
  }));
  // what was changed while it was on its way is still unsaved
  const now = surface.store.getState();
  if (now.viewId === view.id)
    insideOfSurface(surface).change({ draft: withoutSaved(viewOf(surface), now.draft) });
}

/** The view as it shows now, under another name. The one that it came from keeps its unsaved query. */
export async function saveDraftAsView(surface: TableSurface, name: string): Promise<TableView | undefined> {
  const view = viewOf(surface);
  if (!view) return undefined;
  const state = surface.store.getState();
  const rules = { ...rulesOf(view, state) };
  rules.filters = finishedRules(rules.filters, surface.session.store.getState().fields);
  const { view_type, description, visible_fields, field_order, column_meta, config } = shownView(view, state);
  const made = await createView(surface.session, {
    name,
    view_type,
    description,
    visible_fields,
    field_order,
    column_meta,
    ...rules,
    config: {
      ...config,
      filter_logic: rules.filter_logic,
      // a board's own setting would count before its groups
      ...(view_type === "kanban" &&
        state.draft?.groups?.[0] && { group_by_field: state.draft.groups[0].field_id }),
    },
  });
  if (surface.store.getState().viewId === view.id) selectView(surface, made.id);
  return made;
}

/** Changes the person's own view. Null switches it off; what they had set there goes. */
export const changePersonalView = (surface: TableSurface, personal: PersonalView | null): void =>
  insideOfSurface(surface).change({ personal, draft: null });

const withoutBegun = (surface: TableSurface, draft: ViewDraft): ViewDraft =>
  draft.filters
    ? { ...draft, filters: finishedRules(draft.filters, surface.session.store.getState().fields) }
    : draft;

export const newRuleId = newId;
