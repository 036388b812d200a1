import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { TableField, TableRecord, TableView } from "#protocol/tables/model.ts";
import { type CellWords, formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { fieldNamed, fieldsOnCards } from "#src/tables/data/fieldLayout.ts";

/** What of a record stands on its card. */
export interface CardLayout {
  /** The first whose cell says something is the title. */
  titles: readonly TableField[];
  /** The view has a field of its own for titles: no other takes its place. */
  hasOwnTitle: boolean;
  cover: TableField | undefined;
  description: TableField | undefined;
  facts: readonly TableField[];
}

export function cardLayout(view: TableView, fields: readonly TableField[]): CardLayout {
  const { config, view_type } = view;
  const named = (key: string) => fieldNamed(fields, config[key]);
  const own = named(view_type === "kanban" ? "card_title_field" : "title_field");
  const cover = named("cover_field");
  const description = named("description_field");
  // all cards of a column have the same there
  const column = view_type === "kanban" ? named("group_by_field") : undefined;
  const titles = own ? [own] : titleFields(fields);
  const apart = new Set([...titles, cover, description, column]);
  return {
    titles,
    hasOwnTitle: own !== undefined,
    cover,
    description,
    facts: fieldsOnCards(fields, view).filter((field) => !apart.has(field)),
  };
}

/** Where nobody has chosen one: the table's own, then the first text, then whatever is called so. */
function titleFields(fields: readonly TableField[]): TableField[] {
  const found = [
    fields.find(({ is_primary }) => is_primary),
    fields.find(({ field_type }) => field_type === "text"),
    fieldNamed(fields, "name"),
    fieldNamed(fields, "title"),
  ];
  return [...new Set(found.filter((field) => field !== undefined))];
}

/** Undefined for a record that says nothing there. */
export function titleOf(
  { fields }: Pick<TableRecord, "fields">,
  candidates: readonly TableField[],
  words: CellWords,
): string | undefined {
  for (const field of candidates) {
    const text = isEmptyValue(fields[field.id])
      ? ""
      : formatCellDisplayText(fields[field.id], field, words).trim();
    if (text) return text;
  }
  return undefined;
}
