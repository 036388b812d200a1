import { isRecord } from "../values.ts";

/** The values of a record that an agent writes, also where they stand in "data", as in the tools for a single one. */
export function valuesOfRecord(record: Record<string, unknown>): Record<string, unknown> {
  const { data, ...others } = record;
  return isRecord(data) && Object.keys(others).length === 0 ? data : record;
}
