import { isDateFilterValue, resolveDateFilterDays } from "#protocol/tables/dateFilter.ts";
import type { CellValue, FilterRule, TableField } from "#protocol/tables/model.ts";
import { normalizeFilterOperator, takesNoValue } from "#protocol/tables/operators.ts";
import { shorten } from "#protocol/shorten.ts";
import { formatCellDisplayText } from "./cellDisplay.ts";
import { memberNames } from "./members.ts";
import type { TableSurface } from "./types.ts";
import { finishedRules, queryOf, rulesOf, viewOf } from "./viewQuery.ts";

/** An agent hears it with every message: more of a view than this it isn't told. */
const MOST_RULES = 50;
const MOST_LETTERS = 400;

/**
 * The view as the person sees it, for their agent: its name and what it leaves out in words, and what it was asked with,
 * by which `sql_query` finds the same records.
 */
export function viewFacts(surface: TableSurface): Record<string, unknown> {
  const view = viewOf(surface);
  if (!view || view.view_type === "form") return {};
  const { fields } = surface.session.store.getState();
  const rules = rulesOf(view, surface.store.getState());
  const inForce = finishedRules(rules.filters, fields).filter(({ enabled }) => enabled !== false);
  const words = inForce.flatMap((rule) => inWords(rule, fields) ?? []);
  const filter = shorten(words.join(rules.filter_logic === "or" ? " or " : " and "), MOST_LETTERS);
  const { filters, search, search_field_ids = [] } = queryOf(surface);
  const isTooMuch =
    (filters && filters.length > MOST_RULES) ||
    search_field_ids.length > MOST_RULES ||
    filters?.some((rule) => JSON.stringify(rule).length > MOST_LETTERS);
  return {
    current_view: isTooMuch
      ? view.name
      : `${view.name}, whose records sql_query reads as the table "current_view"`,
    ...(filter && { current_view_shows: filter }),
    ...(search && { current_view_search: search }),
    ...(!isTooMuch && {
      current_view_id: view.id,
      ...(filters && { current_view_filters: filters, current_view_is_any: rules.filter_logic === "or" }),
      ...(search && { current_view_search_fields: search_field_ids }),
    }),
  };
}

/** A filter in words; nothing for a field that this person doesn't see. */
function inWords({ field_id, operator, value }: FilterRule, fields: readonly TableField[]) {
  const field = fields.find(({ id }) => id === field_id);
  if (!field) return undefined;
  const says = `${field.name} ${normalizeFilterOperator(operator).replaceAll("_", " ")}`;
  return takesNoValue(operator) ? says : `${says} ${JSON.stringify(wanted())}`;

  function wanted(): string {
    if (!isDateFilterValue(value)) {
      const words = { language: "en-US", userDisplayNameById: memberNames() };
      return formatCellDisplayText(value as CellValue, field!, words);
    }
    const { first = "", last = "" } = resolveDateFilterDays(value) ?? {};
    return first === last ? first : `${first} to ${last}`;
  }
}
