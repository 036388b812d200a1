import { useRef, useState } from "react";
import { isSystemField } from "#protocol/tables/fieldTypes.ts";
import type { Cells, CellValue, TableField } from "#protocol/tables/model.ts";
import { without } from "#src/services/byId.ts";
import { refusalText } from "#src/tables/data/refusalText.ts";
import { readEntered } from "#src/tables/data/readCellText.ts";

/** What the person has put into a field of the form. */
interface Entered {
  /** A text as it was typed, or what a list or panel has given. */
  value: unknown;
  /** What the record held when the person began. */
  base: CellValue | null;
}

export interface EnteredCell {
  fieldId: string;
  value: CellValue | null;
  base: CellValue | null;
}

export interface RecordForm {
  valueOf(fieldId: string): unknown;
  change(fieldId: string, value: unknown): void;
  errorOf(fieldId: string): string | undefined;
  /** The server didn't take it, which may be another matter the next time. */
  isRefused(fieldId: string): boolean;
  isChanged: boolean;
  isSaving: boolean;
  /** Saves the record. False when something stays unsaved; the fields say why. */
  save(): Promise<boolean>;
  /** Puts the fields back to what the record holds. */
  reset(): void;
}

export interface RecordFormOptions {
  fields: readonly TableField[];
  /** The record as it is now: what others write shows where the person has changed nothing. */
  stored: Cells;
  /** What a new record begins with. */
  initial?: Readonly<Record<string, unknown>>;
  /** Writes the cells. Fails with why nothing was written. */
  submit(cells: readonly EnteredCell[]): Promise<unknown>;
}

type Errors = Readonly<Record<string, string>>;
const NONE: Errors = {};

/** What somebody changes in a record before it is saved as a whole. */
export function useRecordForm({ fields, stored, initial, submit }: RecordFormOptions): RecordForm {
  const start = () =>
    new Map(
      Object.entries(initial ?? {}).map(([id, value]): [string, Entered] => [id, { value, base: null }]),
    );
  const [entered, show] = useState<ReadonlyMap<string, Entered>>(start);
  /** The latest values, also for whoever has begun before the last drawing, such as a file on its way. */
  const latest = useRef(entered);
  const setEntered = (next: ReadonlyMap<string, Entered>) => {
    latest.current = next;
    show(next);
  };
  const [isTouched, setIsTouched] = useState(false);
  const [errors, setErrors] = useState(NONE);
  const [refused, setRefused] = useState(NONE);
  const [isSaving, setIsSaving] = useState(false);
  const running = useRef<Promise<boolean>>(null);

  const change = (fieldId: string, value: unknown) => {
    const next = new Map(latest.current);
    const base = next.get(fieldId)?.base ?? stored[fieldId] ?? null;
    // a new record keeps also what was emptied: else the field's default would come back
    if (!initial && isSame(value, stored[fieldId])) next.delete(fieldId);
    else next.set(fieldId, { value, base });
    setEntered(next);
    setIsTouched(initial ? true : next.size > 0);
    setErrors((now) => without(now, fieldId));
  };

  const send = async (): Promise<boolean> => {
    const sent = latest.current;
    const { cells, errors: found } = validateRecordValues(fields, sent);
    setErrors(found);
    if (Object.keys(found).length > 0) return false;
    const changed = initial ? cells : cells.filter(({ value, base }) => !isSame(value, base));
    setIsSaving(true);
    try {
      if (initial || changed.length > 0) await submit(changed);
      setRefused(NONE);
      // the person may have gone on typing
      const later = [...latest.current].filter(([id, one]) => !initial && one !== sent.get(id));
      const saved = new Map(changed.map(({ fieldId, value }): [string, Entered["base"]] => [fieldId, value]));
      setEntered(
        new Map(
          later.map(([id, { value, base }]) => [id, { value, base: saved.has(id) ? saved.get(id)! : base }]),
        ),
      );
      setIsTouched(later.length > 0);
      return later.length === 0;
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      setRefused(Object.fromEntries(changed.map(({ fieldId }) => [fieldId, message])));
      return false;
    } finally {
      setIsSaving(false);
    }
  };

  return {
    valueOf: (fieldId) => (entered.has(fieldId) ? entered.get(fieldId)!.value : stored[fieldId]),
    change,
    errorOf: (fieldId) => errors[fieldId] ?? refused[fieldId],
    isRefused: (fieldId) => !errors[fieldId] && fieldId in refused,
    isChanged: isTouched,
    isSaving,
    save() {
      running.current ??= send().finally(() => (running.current = null));
      return running.current;
    },
    reset() {
      setEntered(start());
      setIsTouched(false);
      setErrors(NONE);
      setRefused(NONE);
    },
  };
}

/** What the entered values are as cells, and why some can't be any. */
function validateRecordValues(
  fields: readonly TableField[],
  entered: ReadonlyMap<string, Entered>,
): { cells: EnteredCell[]; errors: Errors } {
  const cells: EnteredCell[] = [];
  const errors: Record<string, string> = {};
  for (const field of fields) {
    const cell = entered.get(field.id);
    if (!cell || isSystemField(field.field_type)) continue;
    const read = readEntered(field, cell.value);
    if (read.valid) cells.push({ fieldId: field.id, value: read.value, base: cell.base });
    else errors[field.id] = refusalText(read);
  }
  return { cells, errors };
}

const isSame = (one: unknown, other: unknown) =>
  JSON.stringify(one ?? null) === JSON.stringify(other ?? null);
