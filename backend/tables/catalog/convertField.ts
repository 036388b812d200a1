import type { ConversionPreview, ConversionResult } from "#protocol/api/table.ts";
import { newId } from "#protocol/ids.ts";
import { languageFrom } from "#protocol/language.ts";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import { convertCell, isConvertible } from "#protocol/tables/convertCell.ts";
import { classOfField, normalizeFieldType } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { CellValue, FieldOptions } from "#protocol/tables/model.ts";
import { decimalSign, decimalSignOf } from "#protocol/tables/numberText.ts";
import { DAY_WRITINGS, dayIn, dayWritingIn, dayWritingOf } from "#protocol/tables/writtenDays.ts";
import { currencyIn } from "#protocol/tables/writtenValues.ts";
import type { Backend } from "../../core/backend.ts";
import { inSlices } from "../../core/slices.ts";
import { isoTime } from "../../core/time.ts";
import { profilesIn } from "../../organizations/profiles.ts";
import { fromColumn, toColumn } from "../columns.ts";
import { tableFailure } from "../failures.ts";
import { fieldRecord, fieldsOf, type StoredField } from "../fields.ts";
import { column, recordsTable, takeSlot } from "../physical.ts";
import { cellOf } from "../query/where.ts";
import type { Admitted } from "../rights.ts";
import { findTable, type TableRow } from "../schema.ts";
import { changeSchema } from "./changeSchema.ts";
import { renameChoices } from "./choices.ts";
import { noteFields } from "./fieldHistory.ts";
import { setSettings } from "./fieldRows.ts";
import { forgetFilters } from "./viewRows.ts";

const ROWS_AT_ONCE = 500;
const MOST_SAMPLES = 50;

export interface Target {
  target_type: string;
  target_options?: FieldOptions | undefined;
}

/** What a conversion would do, without doing it. */
export async function previewConversion(
  backend: Backend,
  { table }: Admitted,
  field: StoredField,
  { sample_size = 10, ...given }: Target & { sample_size?: number | undefined },
  language: string,
): Promise<ConversionPreview> {
  const { target_type } = given;
  const preview: ConversionPreview = {
    can_convert: isConvertible(field, target_type),
    field_name: field.name,
    from_type: field.field_type,
    to_type: target_type,
    success_rate: 100,
    cleared_count: 0,
    samples: [],
  };
  if (!preview.can_convert) return preview;

  const lost: ConversionPreview["samples"] = [];
  const kept: ConversionPreview["samples"] = [];
  const most = Math.min(sample_size, MOST_SAMPLES);
  let filled = 0;
  const convert = converter(backend, table, field, withWriting(backend, table, field, given, language));
  await inSlices(
    eachCell(backend, table, field, ({ id, value }) => {
      // an empty box says nothing that could be lost
      if (value === false) return;
      const after = convert(value);
      filled++;
      if (after === null) preview.cleared_count++;
      const samples = after === null ? lost : kept;
      if (samples.length < most) samples.push({ record_id: id, before: value, after });
    }),
  );
  if (filled > 0) preview.success_rate = Math.round(((filled - preview.cleared_count) / filled) * 100);
  // what would be lost is what people have to see
  preview.samples = [...lost, ...kept].slice(0, most);
  return preview;
}

/**
 * Gives a field another type. Its cells are converted into a new column while people go on working; then the field
 * takes that one, all at once. The old column stays with a deleted field, from which everything can come back.
 */
export async function convertField(
  backend: Backend,
  { who, table }: Admitted,
  field: StoredField,
  given: Target,
  language = "",
): Promise<ConversionResult> {
  const { db, now } = backend;
  if (!isConvertible(field, given.target_type)) throw tableFailure("FIELD_TYPE_UNSUPPORTED");
  const target = withWriting(backend, table, field, given, language);
  const type = normalizeFieldType(target.target_type)!;
  const convert = converter(backend, table, field, target);
  const name = recordsTable(table.no);
  const [spareId, choices] = [newId(now()), new Set<string>()];

  // a deleted field holds the new column until it is ready, and then the old one
  const slot = db.transaction(() => {
    const free = takeSlot(db, table);
    db.run`INSERT INTO table_fields (id, table_id, name, type, slot, place, settings, deleted_at)
      SELECT ${spareId}, table_id, name, type, ${free}, place, json_set(settings, '$.convertedInto', id), ${isoTime(now())}
      FROM table_fields WHERE id = ${field.id}`;
    return free;
  });
  const fill = ({ n, value }: Cell) => {
    const after = value === null ? null : convert(value);
    if (classOfField(type) === "select" || type === "multi_select")
      for (const choice of [after ?? []].flat()) choices.add(String(choice));
    db.query({
      text: `UPDATE ${name} SET ${column(slot)} = ? WHERE n = ?`,
      values: [toColumn({ field_type: type }, after), n],
    });
  };
  try {
    const begun = findTable(db, table.id)!.version;
    await inSlices(eachCell(backend, table, field, fill));
    changeSchema(backend, who, table, "converted", () => switchColumns(begun));
  } catch (error) {
    // nothing brings it back: the next start empties its column
    db.run`UPDATE table_fields SET deleted_at = '' WHERE id = ${spareId}`;
    throw error;
  }
  await renameChoices(backend, who, field.id);

  const [count] = db.query<{ filled: number; lost: number }>({
    text: `SELECT count(*) AS filled, count(*) - count(${column(slot)}) AS lost FROM ${name}
      WHERE ${cellOf(field)} ${field.field_type === "checkbox" ? "= 1" : "IS NOT NULL"}`,
  });
  const converted = fieldsOf(db, table.id).find(({ id }) => id === field.id)!;
  return {
    success: true,
    field: fieldRecord(converted),
    affected_records: count!.filled,
    cleared_count: count!.lost,
  };

  function switchColumns(begun: number): string[] {
    const current = fieldsOf(db, table.id).find(({ id }) => id === field.id);
    if (current?.field_type !== field.field_type || current.slot !== field.slot)
      throw tableFailure("SCHEMA_VERSION_CONFLICT");
    // whatever people have changed meanwhile
    for (const cell of readCells(backend, table, field, "version > ?", begun)) fill(cell);

    const options = { ...target.target_options, ...offered(type, target, choices) };
    db.run`UPDATE table_fields SET slot = ${field.slot} WHERE id = ${spareId}`;
    db.run`UPDATE table_fields SET type = ${type}, slot = ${slot} WHERE id = ${field.id}`;
    setSettings(backend, field.id, { options, default_value: null, validation_rules: null });
    // a date can't be asked whether it contains a word
    if (classOfField(type) !== classOfField(field.field_type)) forgetFilters(db, table.id, field.id);
    return noteFields(backend, { who, table }, { kind: "converted", fields: [field.id], spare: spareId });
  }
}

/** How the texts of a field write what it shall hold from now on. */
function withWriting(
  backend: Backend,
  table: TableRow,
  field: StoredField,
  target: Target,
  language: string,
): Target {
  const wanted = normalizeFieldType(target.target_type);
  const type = wanted && classOfField(wanted);
  if ((type !== "date" && type !== "number") || classOfField(field.field_type) !== "text") return target;
  const cells = readCells(backend, table, field, `n > ? AND ${cellOf(field)} IS NOT NULL`, 0, TEXTS_READ);
  const texts = cells.map(({ value }) => String(value));
  const written = type === "date" ? daysIn(texts, language) : decimalsIn(texts, language);
  const currency = wanted === "currency" && !target.target_options?.currency && currencyOf(texts);
  const target_options = { ...target.target_options, ...written, ...(currency && { currency }) };
  return { ...target, target_options };
}

/** The one that all of these amounts have beside them; nothing for several. */
function currencyOf(texts: readonly string[]): string | undefined {
  const [currency, another] = new Set(texts.flatMap((text) => currencyIn(text) ?? []));
  return another ? undefined : currency;
}

function daysIn(texts: readonly string[], language: string): FieldOptions {
  if (!texts.some((text) => DAY_WRITINGS.some((writing) => dayIn(text, writing)))) return {};
  const likely = dayWritingIn(language);
  return {
    writing: dayWritingOf(texts, likely) ?? (likely === "month_first" ? "month_first" : "day_first"),
  };
}

function decimalsIn(texts: readonly string[], language: string): FieldOptions {
  return (decimalSignOf(texts) ?? decimalSign(languageFrom(language))) === "," ? { decimal: "," } : {};
}

const TEXTS_READ = 5000;

/** Choices that cells hold are offered, also where nobody has named any. */
function offered(type: string, { target_options }: Target, found: ReadonlySet<string>): FieldOptions {
  if (type !== "select" && type !== "single_select" && type !== "multi_select") return {};
  const named = target_options?.choices ?? [];
  // a renamed one is still called as before in the cells, which get its new name next
  const more = [...found].filter(
    (value) => !named.some((choice) => choice.value === value || choice.was === value),
  );
  return {
    choices: [...named, ...choicesNamed(more, named)].slice(0, TABLE_LIMITS.choices),
  };
}

export function converter(
  { db }: Backend,
  table: TableRow,
  field: StoredField,
  { target_type, target_options }: Target,
) {
  const to = { field_type: normalizeFieldType(target_type)!, options: target_options ?? {} };
  const isAboutPeople = [field.field_type, to.field_type].some((type) => classOfField(type) === "user");
  const members = isAboutPeople
    ? db.all<{ user_id: string }>`SELECT user_id FROM members WHERE organization_id = ${table.organization_id}
        UNION SELECT user_id FROM former_members WHERE organization_id = ${table.organization_id}`
    : [];
  const ids = members.map(({ user_id }) => user_id);
  const names = new Map(profilesIn(db, table.organization_id, ids).map(({ id, nickname }) => [id, nickname]));
  return (value: CellValue) => convertCell(field, to, value, names);
}

interface Cell {
  n: number;
  id: string;
  value: CellValue | null;
}

/** Goes through all filled cells of a field, for `inSlices`. */
function* eachCell(
  backend: Backend,
  table: TableRow,
  field: StoredField,
  visit: (cell: Cell & { value: CellValue }) => void,
) {
  for (let last = 0; ;) {
    const cells = backend.db.transaction(() => {
      const some = readCells(
        backend,
        table,
        field,
        `n > ? AND ${cellOf(field)} IS NOT NULL`,
        last,
        ROWS_AT_ONCE,
      );
      for (const cell of some) visit(cell as Cell & { value: CellValue });
      return some;
    });
    if (cells.length === 0) return;
    last = cells.at(-1)!.n;
    yield;
  }
}

/** `which` compares a column of the records with a number. */
export function readCells(
  { db }: Backend,
  { no }: TableRow,
  field: StoredField,
  which: string,
  least: number,
  most = -1,
): Cell[] {
  const rows = db.query<{ n: number; id: string; cell: unknown }>({
    text: `SELECT n, id, ${cellOf(field)} AS cell FROM ${recordsTable(no)} WHERE ${which} ORDER BY n LIMIT ?`,
    values: [least, most],
  });
  return rows.map(({ n, id, cell }) => ({ n, id, value: fromColumn(field, cell) ?? null }));
}
