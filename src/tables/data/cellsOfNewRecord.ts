import { applyFieldDefaultValues } from "#protocol/tables/defaults.ts";
import { isDateFilterValue, resolveDateFilterDays } from "#protocol/tables/dateFilter.ts";
import { zoneOfField } from "#protocol/tables/dates.ts";
import { canBeCopied, classOfField, takesFromOthers } from "#protocol/tables/fieldTypes.ts";
import { normalizeCell } from "#protocol/tables/cells.ts";
import type { CellValue, FilterRule, TableField } from "#protocol/tables/model.ts";
import { normalizeFilterOperator } from "#protocol/tables/operators.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { keepEntries } from "#src/services/byId.ts";
import { itemsOf, recordMatchesViewFilter } from "./query/filterRules.ts";
import type { NewRecord, TableSurface } from "./types.ts";
import { finishedRules, rulesOf, viewOf } from "./viewQuery.ts";

type NewCells = NewRecord["fields"];

/**
 * What a new record begins with so that the view's conditions go on showing it: the one state, person or day for which
 * they ask. Only what was given where no single value does.
 */
export function cellsOfNewRecord(surface: TableSurface, wanted: NewCells = {}): NewCells {
  const { filters, filter_logic } = rulesOf(viewOf(surface), surface.store.getState());
  const { fields } = surface.session.store.getState();
  const given = withoutOthers(wanted, fields);
  if (filter_logic === "or") return given;
  const cells: Record<string, CellValue | null> = {};
  for (const rule of finishedRules(filters, fields)) {
    const field = fields.find(({ id }) => id === rule.field_id);
    const value = rule.enabled !== false && field ? impliedValue(rule, field) : null;
    if (value !== null) cells[rule.field_id] ??= value;
  }
  Object.assign(cells, given);
  return passesFilters(surface, cells) ? cells : given;
}

/**
 * The cells of a new record without linked ones that it would take away from another, whose group somebody begins it
 * in.
 */
export const withoutOthers = (cells: NewCells, fields: readonly TableField[]): NewCells =>
  keepEntries(cells, (id) => !fields.some((field) => field.id === id && takesFromOthers(field)));

/** Whether the view's conditions show a new record with these cells, and with what the table adds to them. */
export function passesFilters(surface: TableSurface, cells: NewCells): boolean {
  const { filters, filter_logic } = rulesOf(viewOf(surface), surface.store.getState());
  const { fields } = surface.session.store.getState();
  const rules = { filters: finishedRules(filters, fields), filter_logic };
  const filled = applyFieldDefaultValues(cells, fields, useAuthStore.getState().user?.id) as NewCells;
  return recordMatchesViewFilter(
    (id) => filled[id],
    rules,
    new Map(fields.map((field) => [field.id, field])),
  );
}

function impliedValue({ operator, value }: FilterRule, field: TableField): CellValue | null {
  const read = canBeCopied(field) ? normalizeCell(field, wantedBy()) : null;
  return read?.valid ? read.value : null;

  function wantedBy(): unknown {
    const name = normalizeFilterOperator(operator);
    if (name === "has_all_of" || name === "is_exactly") return itemsOf(value);
    if (name === "in" || name === "has_any_of") return itemsOf(value).length === 1 ? itemsOf(value) : null;
    if (name !== "equals") return null;
    if (classOfField(field.field_type) !== "date" || !isDateFilterValue(value)) return value;
    const days = resolveDateFilterDays({ ...value, timeZone: value.timeZone?.trim() || zoneOfField(field) });
    return days?.first === days?.last ? days?.first : null;
  }
}
