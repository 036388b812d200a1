import type { ImportColumn } from "#protocol/api/table.ts";
import { canBeImported, isPrimaryFieldAllowedType } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { TableField } from "#protocol/tables/model.ts";
import type { ColumnSurvey } from "./surveyColumns.ts";

type Field = Pick<TableField, "id" | "name" | "field_type" | "is_primary">;

interface Target {
  fields: readonly Field[];
  /** Whether the table is empty: its first records get a title from the file, whatever that calls it. */
  isEmpty: boolean;
  /** Whether to make fields for columns that none is like. */
  makesFields: boolean;
}

/**
 * Proposes a field for each column: that of its name, or a new one. Columns without a name and without cells stay out.
 */
export function proposeMapping(
  names: readonly string[],
  surveys: readonly (ColumnSurvey | undefined)[],
  { fields, isEmpty, makesFields }: Target,
  /** What a column without a name is called. */
  unnamed: (index: number) => string,
): ImportColumn[] {
  const free = new Set(fields);
  const taken = new Set(fields.map(({ name }) => plain(name)));
  let room = TABLE_LIMITS.fields - fields.length;
  const titles = isEmpty ? titleColumn(names, surveys, fields) : -1;

  return Array.from({ length: Math.max(names.length, surveys.length) }, (_, index) => index)
    .filter((index) => names[index] || surveys[index])
    .map((index): ImportColumn => {
      const survey = surveys[index] ?? { field_type: "text", samples: [] };
      const name = names[index]?.slice(0, 100).trim() || unnamed(index);
      const field = index === titles ? fields.find(({ is_primary }) => is_primary) : findField(name);
      if (field) free.delete(field);
      if (index === titles) taken.add(plain(name));
      const isWritable = !field || canBeImported(field);
      const isNew = !field && makesFields && room-- > 0;
      return {
        index,
        name: isNew ? freeName(name) : name,
        field_id: isWritable ? (field?.id ?? null) : null,
        field_type: survey.field_type,
        is_skipped: !isWritable || (!field && !isNew),
        ...(survey.writing && { writing: survey.writing }),
        ...(survey.form && { form: survey.form }),
        samples: survey.samples,
      };
    });

  function findField(name: string): Field | undefined {
    const like = [...free].filter((field) => plain(field.name) === plain(name));
    return like.find((field) => field.name === name) ?? like[0];
  }

  function freeName(name: string): string {
    let wanted = name;
    for (let count = 2; taken.has(plain(wanted)); count++) wanted = `${name} ${count}`;
    taken.add(plain(wanted));
    return wanted;
  }
}

/** Columns with something in them for which a table has no room. */
export function countWithoutRoom(mapping: readonly ImportColumn[], fields: number): number {
  const news = mapping.filter(({ field_id, is_skipped }) => field_id === null && !is_skipped).length;
  if (fields + news < TABLE_LIMITS.fields) return 0;
  return mapping.filter(({ is_skipped, samples }) => is_skipped && samples.length > 0).length;
}

/** The first that can be a title and that no field is like; none where one of them bears the title's name. */
function titleColumn(
  names: readonly string[],
  surveys: readonly (ColumnSurvey | undefined)[],
  fields: readonly Field[],
): number {
  const known = new Map(fields.map((field) => [plain(field.name), field]));
  if (names.some((name) => known.get(plain(name))?.is_primary)) return -1;
  return names.findIndex(
    (name, index) =>
      name && !known.has(plain(name)) && isPrimaryFieldAllowedType(surveys[index]?.field_type ?? "text"),
  );
}

const plain = (name: string) => name.trim().toLowerCase();
