import { cellText } from "#protocol/tables/cellText.ts";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import { liveKey } from "#protocol/tables/liveTable.ts";
import type { CellValue, TableField } from "#protocol/tables/model.ts";
import { listUnsentCopies } from "#src/realtime/unsentCopies.ts";
import i18n from "#src/services/i18n.ts";
import { orNothing, type UnsentWork, unsentWork } from "#src/services/unsentWork.ts";
import { dropKeptWrites, listKeptWrites, wordsInWrites } from "./keptWrites.ts";
import { readStructure } from "./live/keptStructures.ts";
import { unsentRecords } from "./live/leftEdits.ts";

/** A table with cells that the server lacks. */
interface UnsentTable extends UnsentWork {
  records: Record<string, string>[];
}

export const unsentTables = unsentWork(async () =>
  (await list()).map(({ records: _records, ...work }) => work),
);

/** Exports edits that were never sent, so that nobody's words are stuck here when their table has gone. */
export async function exportUnsentTables() {
  const tables = (await list()).map(({ id, label, records }) => ({ id, name: label, records }));
  return {
    filename: "kivdata-offline-edits.json",
    mimeType: "application/json",
    data: JSON.stringify(tables, null, 2),
  };
}

const list = async (): Promise<UnsentTable[]> =>
  (await Promise.all([orNothing(listCopies()), orNothing(listWrites())])).flat();

const untitled = () => i18n.t("context:label.untitledTable", "未命名表格");

/** Unsent edits of tables that are edited by requests. */
const listWrites = async (): Promise<UnsentTable[]> =>
  (await listKeptWrites()).map((kept) => {
    const records = wordsInWrites(kept);
    return {
      id: kept.tableId,
      label: kept.name || untitled(),
      bytes: JSON.stringify(records).length,
      metadata: {},
      clear: () => dropKeptWrites(kept.id),
      records,
    };
  });

/** Unsent edits of tables that people edit together. */
const listCopies = async (): Promise<UnsentTable[]> =>
  Promise.all(
    (await listUnsentCopies("table")).map(async ({ copy, ...work }) => {
      const structure = await readStructure(work.id).catch(() => undefined);
      return {
        ...work,
        label: structure?.table.name || untitled(),
        records: unsentRecords(copy).map((cells) => wordsOf(cells, structure?.fields ?? [])),
      };
    }),
  );

/** Cells in words, by the names of their fields, as far as these are known. */
function wordsOf(cells: readonly [string, unknown][], fields: readonly TableField[]): Record<string, string> {
  const byKey = new Map(fields.map((field) => [liveKey(field.id), field]));
  const words = cells.flatMap(([key, value]): [string, string][] => {
    const field = byKey.get(key);
    if (!field) return [[key, typeof value === "string" ? value : JSON.stringify(value)]];
    return isSystemField(field.field_type) ? [] : [[field.name, cellText(field, value as CellValue)]];
  });
  return Object.fromEntries(words);
}
