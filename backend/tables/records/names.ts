import type { FieldKeyType } from "#protocol/api/table.ts";
import type { StoredField } from "../fields.ts";

type Cells = Readonly<Record<string, unknown>>;

/** Agents, files and tokens name fields as people read them; from here on their ids count. */
export function namedCells<Sent extends { fields: Cells; base?: Cells | undefined }>(
  fields: readonly StoredField[],
  records: readonly Sent[],
  keyType: FieldKeyType,
): readonly Sent[] {
  if (keyType === "id") return records;
  const ids = new Map(fields.map(({ id, name }) => [name, id]));
  const byId = (cells: Cells) =>
    Object.fromEntries(Object.entries(cells).map(([name, value]) => [ids.get(name) ?? name, value]));
  return records.map((record) => ({
    ...record,
    fields: byId(record.fields),
    ...(record.base && { base: byId(record.base) }),
  }));
}
