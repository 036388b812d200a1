import { LINK_FIELD } from "#protocol/api/table.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { apiService } from "#src/services/api.ts";
import type { PastedCell, PastedRows } from "#src/services/pastedRows.ts";

/**
 * Pasted titles of other records become links to them. `unknown` are those that none has, or several; `failure` says why
 * none could be looked for.
 */
export async function withLinkedNames(
  rows: PastedRows,
  /** The fields from the column on in which the paste begins. */
  fields: readonly TableField[],
): Promise<{ rows: PastedRows; unknown: string[]; failure?: unknown }> {
  const unknown = new Set<string>();
  let failure: unknown;
  const links = new Map<number, (text: string) => Link[] | undefined>();
  for (const [column, field] of fields.entries()) {
    const texts = rows.flatMap((row) => (isName(row[column], field) ? row[column].text.trim() : []));
    if (texts.length === 0) continue;
    // without a connection, what else was pasted arrives all the same
    const find = await finderOf(field, texts).catch((error: unknown) => void (failure = error));
    if (find) links.set(column, find);
  }
  if (links.size === 0) return { rows, unknown: [], failure };
  const linked = rows.map((row) =>
    row.map((cell, column): PastedCell => {
      const find = links.get(column);
      if (!find || !isName(cell, fields[column])) return cell;
      const text = cell.text.trim();
      const value = find(text);
      if (!value) unknown.add(text);
      return value ? { ...cell, value } : cell;
    }),
  );
  return { rows: linked, unknown: [...unknown], failure };
}

interface Link {
  id: string;
  title: string;
  table_id: string | undefined;
}

/** Links that were copied from such a field say themselves where they lead. */
const isName = (cell: PastedCell | undefined, field: TableField | undefined): cell is PastedCell =>
  field?.field_type === "link" &&
  Boolean(cell?.text.trim()) &&
  !(cell!.value as Partial<Link>[] | undefined)?.some?.(
    (link) => link?.table_id === field.options.foreignTableId,
  );

async function finderOf(field: TableField, texts: readonly string[]) {
  const partsOf = (text: string) => text.split(/[,，]/).map((part) => part.trim());
  const titles = [...new Set(texts.flatMap((text) => [text, ...partsOf(text)]))];
  const { records } = await apiService.call(LINK_FIELD.NAMED_RECORDS(field.table_id, field.id), {
    body: { titles },
  });
  const named = Map.groupBy(records, ({ title }) => title.trim());
  const linkTo = (title: string): Link | undefined => {
    const [record, another] = named.get(title) ?? [];
    return record && !another
      ? { id: record.id, title: record.title, table_id: field.options.foreignTableId }
      : undefined;
  };
  return (text: string): Link[] | undefined => {
    const whole = linkTo(text);
    if (whole) return [whole];
    const links = partsOf(text).map(linkTo);
    return links.every((link) => link !== undefined) ? links : undefined;
  };
}
