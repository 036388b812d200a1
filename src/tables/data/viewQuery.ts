import type { ViewRecordsQuery } from "#protocol/api/table.ts";
import { isDateFilterValue, resolveDateFilterDays } from "#protocol/tables/dateFilter.ts";
import { classOfField } from "#protocol/tables/fieldTypes.ts";
import {
  type FilterRule,
  PLACING_SETTINGS,
  type TableField,
  type TableView,
  type ViewRules,
} from "#protocol/tables/model.ts";
import { takesList, takesNoValue } from "#protocol/tables/operators.ts";
import { isEmptyValue } from "#protocol/tables/rules.ts";
import { keepEntries } from "#src/services/byId.ts";
import { fieldNamed, resolveDisplayedFields } from "./fieldLayout.ts";
import type { PersonalView, SurfaceState, TableSurface, ViewDraft } from "./types.ts";

/** What a surface asks of its view: the saved rules, over these the person's own view, then what isn't saved. */
export function rulesOf(
  view: TableView | undefined,
  { personal, draft }: Pick<SurfaceState, "personal" | "draft">,
): ViewRules {
  return {
    filters: view?.filters ?? [],
    filter_logic: view?.config.filter_logic ?? view?.filter_logic ?? "and",
    sorts: view?.sorts ?? [],
    groups: view?.groups ?? [],
    ...rulesIn(personal),
    ...draft,
  };
}

function rulesIn(personal: SurfaceState["personal"]): Partial<ViewRules> {
  if (!personal) return {};
  const { layout: _, ...rules } = personal;
  return rules;
}

/** The view as the surface shows it: with the person's own layout and with what isn't saved. */
export function shownView(view: TableView, state: Pick<SurfaceState, "personal" | "draft">): TableView {
  const { layout } = state.personal ?? {};
  return {
    ...view,
    ...layout,
    config: { ...view.config, ...layout?.config },
    ...rulesOf(view, state),
  };
}

export const viewOf = ({ session, store }: TableSurface): TableView | undefined => {
  const { viewId } = store.getState();
  return session.store.getState().views.find(({ id }) => id === viewId);
};

/**
 * The query by which a surface reads, exports and counts its records. What is as the server has it in the view stays out:
 * the view's own rules may use fields that the person doesn't see.
 */
export function queryOf(
  surface: TableSurface,
  saved: TableView | undefined = viewOf(surface),
): ViewRecordsQuery {
  const state = surface.store.getState();
  const rules = rulesOf(viewOf(surface), state);
  const filters = finishedRules(rules.filters, surface.session.store.getState().fields);
  const stored = rulesOf(saved, { personal: null, draft: null });
  const query: ViewRecordsQuery = {};
  if (!isSame(filters, stored.filters) || rules.filter_logic !== stored.filter_logic) {
    query.filters = filters;
    query.filter_logic = rules.filter_logic;
  }
  if (!isSame(rules.sorts, stored.sorts)) query.sorts = rules.sorts;
  if (!isSame(rules.groups, stored.groups)) query.groups = rules.groups;
  const { layout } = state.personal ?? {};
  const placing = PLACING_SETTINGS.flatMap((name) => {
    const own = layout?.config?.[name];
    return own === undefined || own === saved?.config[name] ? [] : [[name, own] as const];
  });
  if (placing.length > 0) query.config = Object.fromEntries(placing);
  const text = state.search?.hidesOthers ? state.search.text.trim() : "";
  if (text) {
    query.search = text;
    query.search_hide_not_match_rows = true;
    if (state.search!.fieldId) query.search_field_ids = [state.search!.fieldId];
  }
  // the search looks where the person sees what it finds
  if (state.search && layout && saved && !query.search_field_ids)
    query.search_field_ids = resolveDisplayedFields(
      surface.session.store.getState().fields,
      shownView(saved, state),
    ).map(({ id }) => id);
  return query;
}

/** Conditions without those that somebody has only begun: comparing with nothing would hide every record. */
export const finishedRules = (rules: readonly FilterRule[], fields: readonly TableField[]): FilterRule[] =>
  rules.filter(({ field_id, operator, value }) => {
    const field = fields.find(({ id }) => id === field_id);
    if (!field || takesNoValue(operator)) return true;
    const fieldClass = classOfField(field.field_type);
    // other programs write a day as text, and a single item without its list
    if (fieldClass === "date" && isDateFilterValue(value)) return resolveDateFilterDays(value) !== null;
    if (fieldClass === "date" || takesList(operator)) return !isEmptyValue(value);
    // "no option" and "not checked" are answers
    return fieldClass === "select" || fieldClass === "checkbox" || !isEmptyValue(value);
  });

/** What differs from the saved view; null when nothing does. */
export function withoutSaved(view: TableView | undefined, draft: ViewDraft | null): ViewDraft | null {
  if (!draft) return null;
  const saved = rulesOf(view, { personal: null, draft: null });
  const changed = Object.entries(draft).filter(
    ([name, value]) => !isSame(value, saved[name as keyof ViewRules]),
  );
  return changed.length > 0 ? Object.fromEntries(changed) : null;
}

/**
 * A view's rules without what was asked of fields that have been deleted since, as the server does it with saved views.
 */
export function withoutLostFields<Rules extends ViewDraft>(
  rules: Rules,
  fields: readonly TableField[],
): Rules {
  const stays = ({ field_id }: { field_id: string }) => fieldNamed(fields, field_id) !== undefined;
  const { filters, sorts, groups } = rules;
  if ([filters, sorts, groups].every((list) => !list || list.every(stays))) return rules;
  return {
    ...rules,
    ...(filters && { filters: filters.filter(stays) }),
    ...(sorts && { sorts: sorts.filter(stays) }),
    ...(groups && { groups: groups.filter(stays) }),
  };
}

/** The same for a view of one's own, which may place its records by one of them. */
export function withoutLostPlaces(personal: PersonalView, fields: readonly TableField[]): PersonalView {
  const left = withoutLostFields(personal, fields);
  const { config } = left.layout ?? {};
  const lost = PLACING_SETTINGS.filter((name) => config?.[name] && !fieldNamed(fields, config[name]));
  if (lost.length === 0) return left;
  const kept = keepEntries(config!, (name) => !lost.some((other) => other === name));
  return { ...left, layout: { ...left.layout, config: kept } };
}

/** Fields whose cells say where a record stands, or whether it shows; null: any may. */
export function fieldsThatPlace(surface: TableSurface): ReadonlySet<string> | null {
  const state = surface.store.getState();
  if (state.search?.hidesOthers && !state.search.fieldId) return null;
  const view = viewOf(surface);
  const { filters, sorts, groups } = rulesOf(view, state);
  const fields = new Set([...filters, ...sorts, ...groups].map(({ field_id }) => field_id));
  if (state.search?.hidesOthers && state.search.fieldId) fields.add(state.search.fieldId);
  const { config } = view ? shownView(view, state) : {};
  for (const name of PLACING_SETTINGS) if (config?.[name]) fields.add(config[name]);
  return fields;
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
