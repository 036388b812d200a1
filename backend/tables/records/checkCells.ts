import type { RecordRefusal } from "#protocol/api/table.ts";
import { normalizeCell } from "#protocol/tables/cells.ts";
import type { CellValue } from "#protocol/tables/model.ts";
import type { StoredField } from "../fields.ts";
import { createPatternJudge } from "./patterns.ts";

/** Cells that were checked, by the ids of their fields. */
export type CheckedCells = ReadonlyMap<string, CellValue | null>;
/** Why a cell refuses a value. The sentence is written by whoever knows the person's language. */
export type Refusal = Omit<RecordRefusal, "message">;

interface Sent {
  id?: string | undefined;
  fields: Readonly<Record<string, unknown>>;
}

/**
 * What each of these records would hold, and what it can't. With `alone` a refused cell refuses only itself, else
 * its record, which is then missing here. `refusalOf` judges what no cell tells by itself.
 */
export function checkCells(
  fields: readonly StoredField[],
  records: readonly Sent[],
  {
    alone,
    refusalOf,
  }: {
    alone: boolean;
    refusalOf?: (field: StoredField, value: CellValue, recordId?: string) => Refusal["code"] | undefined;
  },
): { cells: (CheckedCells | undefined)[]; refused: Refusal[] } {
  const byId = new Map(fields.map((field) => [field.id, field]));
  const judge = createPatternJudge();
  if (fields.some(({ validation_rules }) => validation_rules?.pattern))
    for (const { fields: sent } of records)
      for (const [id, value] of Object.entries(sent)) {
        const field = byId.get(id);
        if (field?.validation_rules?.pattern) normalizeCell(field, value, judge.ask);
      }

  const refused: Refusal[] = [];
  const cells = records.map(({ id: record_id, fields: sent }, index) => {
    const checked = new Map<string, CellValue | null>();
    const before = refused.length;
    const refuse = (field_id: string, why: Pick<Refusal, "code" | "params">) =>
      refused.push({ ...(record_id && { record_id }), index, field_id, ...why });
    // imports come here with millions of cells, for which `Object.entries` takes longer than all checks
    for (const id of Object.keys(sent)) {
      const field = byId.get(id);
      const check = field && normalizeCell(field, sent[id], judge.matches);
      if (!check) refuse(id, { code: "FIELD_GONE" });
      else if (check.valid) {
        const code = check.value === null ? undefined : refusalOf?.(field, check.value, record_id);
        if (code) refuse(id, { code });
        else checked.set(id, check.value);
      } else refuse(id, { code: check.errorCode, ...(check.params && { params: check.params }) });
    }
    return alone || refused.length === before ? checked : undefined;
  });
  return { cells, refused };
}
