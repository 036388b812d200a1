/*
 * Works out, from a bitable field and the values that stand in it, which column type can hold them
 * all, and then reads the cells in that type. The findings gather in the closure of createColumn:
 * look takes batches of records, settle fixes name, type and options, and the cellOf that it
 * returns reads one record at a time. Both passes unwrap formulas and lookups first and share
 * typeFor and cellFor. All batches have to go through look before settle, since a later value can
 * still turn the column into text.
 */
import { normalizeCell } from "#protocol/tables/cells.ts";
import { choicesNamed } from "#protocol/tables/choiceColors.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FieldOptions } from "#protocol/tables/model.ts";

export interface BitableField {
  field_name: string;
  type: number;
  ui_type?: string;
  is_primary?: boolean;
  property?: {
    options?: { name: string }[];
    /** For a relation: the table that it leads to, and the field there that shows it from the other side. */
    table_id?: string;
    back_field_name?: string;
  } | null;
}

export interface BitableRecord {
  record_id: string;
  /** The values by the names of fields. */
  fields: Record<string, unknown>;
}

export interface Column {
  name: string;
  field_type: FieldType;
  options: FieldOptions;
  cellOf(record: BitableRecord): unknown;
}

const [TEXT, NUMBER, CHOICE, CHOICES, DATE, CHECKBOX, PHONE, URL] = [1, 2, 3, 4, 5, 7, 13, 15];
export const ATTACHMENT = 17;
const [ONE_WAY, BOTH_WAYS] = [18, 21];
const [LOOKUP, FORMULA] = [19, 20];
const [CREATED, CHANGED] = [1001, 1002];

export const isRelation = ({ type }: Pick<BitableField, "type">) => type === ONE_WAY || type === BOTH_WAYS;
export const goesBothWays = ({ type }: BitableField) => type === BOTH_WAYS;

const NUMBERS: Partial<Record<string, FieldType>> = {
  Progress: "percent",
  Currency: "currency",
  Rating: "rating",
};

/**
 * What a field of a bitable becomes here. Its cells are looked through first: a field gets its type only if everything
 * that stands in it fits, and else shows it as text, so that nothing gets lost.
 */
export function createColumn(field: BitableField, timeZone: string) {
  const { field_name, property } = field;
  // The choices that the field declares come first; labels met only in cells are added behind
  // them, each once.
  const labels = new Set(property?.options?.map(({ name }) => name));
  let type: FieldType | undefined;
  // A primary field is text whatever it holds, so look passes over its cells.
  let isPlain = field.is_primary === true;
  let hasTimes = false;

  return {
    field,
    look(records: readonly BitableRecord[]) {
      for (const { fields } of records) {
        const { kind, value } = unwrap(field, fields[field_name]);
        if (isPlain || value === null || value === undefined) continue;
        const wanted = typeFor(kind, field.ui_type);
        // The first value that isn't empty sets the type, and later ones are measured against it.
        type ??= wanted;
        const cell = cellFor(type, value, timeZone, true);
        // A formula that gives 7 and then "?" wants "number" first and "text" next, which makes
        // the whole column plain. Nothing turns that back.
        const isFitting = wanted === type && normalizeCell({ field_type: type }, cell).valid;
        if (!isFitting) isPlain = true;
        // A single moment off midnight is enough to give the whole column times.
        if (type === "date") hasTimes ||= typeof value === "number" && !isMidnight(value, timeZone);
        // One choice comes as a string and several as an array; flat makes a list of either.
        if (type === "select" || type === "multi_select")
          for (const label of [cell].flat()) labels.add(String(label));
      }
    },
    /** The column's type, once all records were looked through. */
    settle(): Column {
      // Without any value the field's own kind decides. An empty formula or lookup has no inner
      // kind to go by and counts as text.
      const wanted = type ?? typeFor(unwrap(field, null).kind, field.ui_type);
      const isChoice = wanted === "select" || wanted === "multi_select";
      // Too many labels make the column text, instead of some of them being dropped.
      const field_type = isPlain || (isChoice && labels.size > TABLE_LIMITS.choices) ? "text" : wanted;
      const formatting = { time: hasTimes ? "HH:mm" : "None", timeZone };
      return {
        name: field_name,
        field_type,
        options: {
          ...(isChoice && field_type === wanted && { choices: choicesNamed([...labels]) }),
          ...(field_type === "date" && { formatting }),
        },
        cellOf({ fields }) {
          const { kind, value } = unwrap(field, fields[field_name]);
          if (value === null || value === undefined) return null;
          const isWrittenTime = field_type === "text" && typeFor(kind, field.ui_type) === "date";
          // Seconds of zero are cut off, and so is a whole midnight: "2027-01-01 08:30:00" becomes
          // "2027-01-01 08:30", and "2027-01-01 00:00:00" becomes "2027-01-01".
          return isWrittenTime && typeof value === "number"
            ? partsIn(value, timeZone).replace(/( 00:00)?:00$/, "")
            : cellFor(field_type, value, timeZone, hasTimes);
        },
      };
    },
  };
}

/** The value of a formula or lookup, which hold what another field could hold. */
function unwrap({ type }: BitableField, value: unknown): { kind: number; value: unknown } {
  if (type !== LOOKUP && type !== FORMULA) return { kind: type, value };
  const inner = value as { type?: number; value?: unknown } | null | undefined;
  if (typeof inner !== "object" || inner === null || !("value" in inner)) return { kind: TEXT, value };
  const isSingle =
    Array.isArray(inner.value) && inner.value.length === 1 && typeof inner.value[0] !== "object";
  // A list of one simple value stands for that value, so { type: 2, value: [7] } gives 7. A single
  // object stays in its list, for plainText to read.
  return { kind: inner.type ?? TEXT, value: isSingle ? (inner.value as unknown[])[0] : inner.value };
}

function typeFor(kind: number, shownAs = ""): FieldType {
  switch (kind) {
    case NUMBER:
      return NUMBERS[shownAs] ?? "number";
    case CHOICE:
      return "select";
    case CHOICES:
      return "multi_select";
    case DATE:
    case CREATED:
    case CHANGED:
      return "date";
    case CHECKBOX:
      return "checkbox";
    case PHONE:
      return "phone";
    case URL:
      return "url";
    case ATTACHMENT:
      return "attachment";
    default:
      return shownAs === "Email" ? "email" : "text";
  }
}

function cellFor(type: FieldType, value: unknown, timeZone: string, withTime: boolean): unknown {
  // Attachments get no value here; their cells stay null.
  if (type === "attachment") return null;
  if (type === "date" && typeof value === "number") {
    // Midnight is reckoned in the given time zone and gives a bare day. Other moments become UTC,
    // so 08:30 in Shanghai ends as "00:30:00.000Z", but only if times are wanted.
    if (!withTime || isMidnight(value, timeZone)) return dayIn(value, timeZone);
    return new Date(value).toISOString();
  }
  // Numbers and booleans keep their kind even in a text column.
  if (typeof value === "number" || typeof value === "boolean") return value;
  return type === "multi_select" && Array.isArray(value) ? value.map(plainText) : plainText(value);
}

/**
 * Formatters are costly to make and needed for each date, so one is kept per time zone.
 */
const clocks = new Map<string, Intl.DateTimeFormat>();

function partsIn(instant: number, timeZone: string): string {
  const options = { dateStyle: "short", timeStyle: "medium", timeZone } as const;
  // "2027-01-01 00:00:00"
  if (!clocks.has(timeZone)) clocks.set(timeZone, new Intl.DateTimeFormat("sv-SE", options));
  return clocks.get(timeZone)!.format(instant);
}

const dayIn = (instant: number, timeZone: string) => partsIn(instant, timeZone).slice(0, 10);
const isMidnight = (instant: number, timeZone: string) => partsIn(instant, timeZone).endsWith("00:00:00");

/** A cell's value as people read it: pieces of a text, names of people and files, a place, a link with its words. */
function plainText(value: unknown): string {
  if (value === null || value === undefined) return "";
  if (Array.isArray(value)) {
    // Pieces of one text join without a gap, "a" and "b" to "ab", while names are listed, as in
    // "Ada, Ben".
    const isText = value.some((piece) => typeof piece === "object" && piece !== null && "text" in piece);
    return value.map(plainText).join(isText ? "" : ", ");
  }
  if (typeof value !== "object") return String(value as string | number | boolean);
  const { text, link, name, full_address, value: inner } = value as Record<string, unknown>;
  if (typeof link === "string" && link)
    return typeof text === "string" && text && text !== link ? `${text} (${link})` : link;
  const words = text ?? name ?? full_address;
  // Without words of its own, an object is read through its inner value; if that is missing too,
  // the result is empty.
  return typeof words === "string" ? words : plainText(inner);
}
