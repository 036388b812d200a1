import { cellText } from "#protocol/tables/cellText.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { liveKey } from "#protocol/tables/liveTable.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { dropCopy, listCopiedDocuments, readCopyOf } from "#src/realtime/collabCopies.ts";
import { accounts } from "#src/services/accountsPort.ts";
import i18n from "#src/services/i18n.ts";
import { orNothing, type UnsentWork, unsentWork } from "#src/services/unsentWork.ts";
import { readStructure } from "./live/keptStructures.ts";
import { unsentRecords } from "./live/unsentEdits.ts";

/** A table with cells that the server lacks. */
interface UnsentTable extends UnsentWork {
  records: Record<string, string>[];
}

export const unsentTables = unsentWork(async () =>
  (await orNothing(list())).map(({ records: _records, ...work }) => work),
);

/** So that nobody's words are stuck here when their table has gone. */
export async function exportUnsentTables() {
  const tables = (await orNothing(list())).map(({ id, label, records }) => ({ id, name: label, records }));
  return {
    filename: "kivdata-offline-edits.json",
    mimeType: "application/json",
    data: JSON.stringify(tables, null, 2),
  };
}

async function list(): Promise<UnsentTable[]> {
  const userId = accounts().userId();
  if (!userId) return [];
  const found: UnsentTable[] = [];
  for (const documentName of await listCopiedDocuments(userId)) {
    const id = /^org\/[^/]+\/table\/([^/]+)$/.exec(documentName)?.[1];
    const copy = id && (await readCopyOf(documentName, userId));
    const records = copy ? unsentRecords(copy) : [];
    if (!id || !copy || records.length === 0) continue;
    const structure = await readStructure(id).catch(() => undefined);
    found.push({
      id,
      label: structure?.table.name || i18n.t("context:label.untitledTable", "未命名表格"),
      bytes: copy.updates.reduce((sum, { length }) => sum + length, 0),
      records: records.map(({ cells }) => wordsOf(cells, structure?.fields ?? [])),
      metadata: {},
      clear: () => dropCopy(documentName, userId),
    });
  }
  return found;
}

/** By the names of their fields, as far as these are known. */
function wordsOf(cells: readonly [string, unknown][], fields: readonly TableField[]): Record<string, string> {
  const byKey = new Map(fields.map((field) => [liveKey(field.id), field]));
  const words = cells.flatMap(([key, value]): [string, string][] => {
    const field = byKey.get(key);
    if (!field) return [[key, typeof value === "string" ? value : JSON.stringify(value)]];
    return isSystemField(field.field_type) ? [] : [[field.name, cellText(field, value as CellValue)]];
  });
  return Object.fromEntries(words);
}
