/*
 * Turns what is selected in the grid into a reference and puts it into the chat. The selected row
 * ranges become record ids, the first of these records lends its texts, and a plain function
 * without side effects words label and preview from them. The reference then gets an id made from
 * its meta and is injected with the tab of the table. Without records or a tab key nothing is
 * injected.
 */
import type { TableField, TableRecord } from "#protocol/tables/model.ts";
import { injectContextIntoChat } from "#src/opening/injectContext.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry, type TabContext } from "#src/shell/contextRegistry.ts";
import { stableHash } from "#src/ui/colors.ts";
import type { SelectionValue } from "../engine/types.ts";
import type { GridPlace } from "./gridPlace.ts";
import { selectedFields, selectedRows } from "./selectedCells.ts";

const SEPARATOR = " · ";

interface TableSelection {
  tableId: string;
  tableName: string;
  spaceId: string | null;
  recordIds: readonly string[];
  /** The chosen fields; none: whole records. */
  fields: readonly TableField[];
  /** The text of the first record in a field. */
  textOf(field: TableField): string;
  title: string;
  countLabel: string;
}

/** Chosen records as a message refers to them; nothing without records. */
export function buildTableSelectionContext(selection: TableSelection) {
  const { tableId, recordIds, fields, textOf, title, countLabel, spaceId } = selection;
  const [first] = recordIds;
  if (!tableId || !first) return null;
  const table = selection.tableName.trim() || tableId;
  // A record without a title goes by its id, so the preview has a name in any case.
  const name = title || first;
  const [field] = fields;
  let label = [table, name];
  let preview = name;
  // Several records are told by their number, and fields show up only in meta: five records give
  // the label "Boats · 5 records" and the preview "Anna (+4)".
  if (recordIds.length > 1) {
    label = [table, countLabel];
    preview = `${name} (+${recordIds.length - 1})`;
  } else if (field && fields.length === 1) {
    // A blank text is left out of the label, so that it doesn't end in a separator. "12" in Size
    // gives "Boats · Size · 12".
    const text = textOf(field).trim();
    label = [table, field.name, ...(text ? [text] : [])];
    preview = text || `${field.name}: (empty)`;
  } else if (field) preview = fields.map((one) => `${one.name}: ${textOf(one)}`).join("\n");
  return {
    type: "table_selection" as const,
    resourceId: tableId,
    label: label.join(SEPARATOR),
    ...(spaceId && { spaceId }),
    preview,
    meta: {
      record_ids: [...recordIds],
      ...(fields.length > 0 && { field_ids: fields.map(({ id }) => id) }),
    },
  };
}

/** Points the agent beside this table to what is chosen in it. */
export async function sendToChat(
  place: GridPlace,
  selection: SelectionValue,
  pane: TabContext,
): Promise<void> {
  const { surface, fields, contentOf } = place;
  const { rows, session } = surface;
  const recordIds: string[] = [];
  // The ranges are read one after the other, which keeps the ids in the order of the ranges; the
  // first id decides whose texts are shown.
  for (const [from, to] of selectedRows(selection, rows.count))
    recordIds.push(...(await rows.idsBetween(from, to)));
  // Undefined if the session doesn't hold this record; textOf then answers "" for each field, and
  // the record goes by its id.
  const record: TableRecord | undefined = session.records.get(recordIds[0] ?? "");
  const { table, fields: all } = session.store.getState();
  const textOf = (field: TableField) => {
    const cell = record && contentOf(record, field);
    // One text and a list of texts are read alike: "a" stays "a", and ["a", "b"] becomes "a, b".
    return cell && "displayData" in cell ? [cell.displayData ?? ""].flat().join(", ") : "";
  };
  const primary = all.find((field) => field.is_primary);
  const reference = buildTableSelectionContext({
    tableId: session.tableId,
    tableName: table?.name ?? "",
    spaceId: table?.space_id ?? null,
    recordIds,
    fields: selection.type === "Rows" ? [] : selectedFields(selection, fields),
    textOf,
    title: primary ? textOf(primary) : "",
    countLabel: i18n.t("table:selection.records", "记录：{{count}}", { count: recordIds.length }),
  });
  const tabKey = contextRegistry.buildTabKey("kivdata", session.tableId);
  if (!reference || !tabKey) return;
  const tab = { tabKey, type: "kivdata", id: session.tableId, title: table?.name ?? "" };
  // another selection stands beside this one
  const hash = stableHash(JSON.stringify(reference.meta)).toString(36);
  // The hash covers the ids of records and fields in their order, but no cell texts.
  const ref = { ...reference, id: `table_selection:${session.tableId}:${hash}` };
  injectContextIntoChat(ref, { tab, tabScopeKey: pane.tabScopeKey });
}
