import { isEmptyValue } from "#protocol/tables/rules.ts";
import type { TableField, TableRecord, TableView } from "#protocol/tables/model.ts";
import { type CellWords, formatCellDisplayText } from "#src/tables/data/cellDisplay.ts";
import { fieldNamed, fieldsOnCards } from "#src/tables/data/fieldLayout.ts";

/** What of a record stands on its card. */
export interface CardLayout {
  /** The first whose cell says something is the title. */
  titles: readonly TableField[];
  /** Whether a record without a title shows its id, by which programs find it; else it is called untitled. */
  showsId: boolean;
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
  const usual = usualTitles(fields);
  const apart = new Set([...(own ? [own] : usual), cover, description, column]);
  return {
    titles: titleFields(fields, usual, view_type, own),
    showsId: view_type === "gallery" && own === undefined,
    cover,
    description,
    facts: fieldsOnCards(fields, view).filter((field) => !apart.has(field)),
  };
}

/** The table's own, and the first text. */
const usualTitles = (fields: readonly TableField[]) => [
  fields.find(({ is_primary }) => is_primary),
  fields.find(({ field_type }) => field_type === "text"),
];

/**
 * The fields for a card's title. Where nobody has chosen one, or a day would have nothing to show: the usual ones, then
 * whatever is called so.
 */
function titleFields(
  fields: readonly TableField[],
  usual: readonly (TableField | undefined)[],
  view_type: TableView["view_type"],
  own: TableField | undefined,
): TableField[] {
  if (own && view_type !== "calendar") return [own];
  const found = [own, ...usual, fieldNamed(fields, "name"), fieldNamed(fields, "title")];
  return [...new Set(found.filter((field) => field !== undefined))];
}

/** A record's title; undefined for one that says nothing there. */
export function getRecordTitle(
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
