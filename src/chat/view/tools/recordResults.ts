import { isRecord, strings, text } from "#src/bridge/values.ts";
import { firstSet, numberOf, unwrapToolResult } from "./answers.ts";

export interface SqlResult {
  columns: string[];
  rows: unknown[][];
  total_rows: number;
}

/** The answer to a query: rows with names above them, as lists or as records. */
export function decodeSqlResult(answer: unknown): SqlResult | null {
  if (!isRecord(answer)) return null;
  const { columns, rows, total_rows: total, data, result } = answer;
  if (Array.isArray(columns) && Array.isArray(rows)) {
    const names = columns.map((column) => String(isRecord(column) ? (column["name"] ?? "") : column));
    const values = rows.map((row) =>
      isRecord(row) ? names.map((name) => row[name]) : Array.isArray(row) ? row : [row],
    );
    return { columns: names, rows: values, total_rows: typeof total === "number" ? total : rows.length };
  }
  return tableOf(firstSet(data, result));
}

/** The first record names the columns. */
export function tableOf(records: unknown): SqlResult | null {
  if (!Array.isArray(records) || !isRecord(records[0])) return null;
  const columns = Object.keys(records[0]);
  const rows = records.map((record) => columns.map((name) => (isRecord(record) ? record[name] : undefined)));
  return { columns, rows, total_rows: records.length };
}

/** Records as a CSV file that spreadsheets read. */
export function writeCsv({ columns, rows }: SqlResult): string {
  const cell = (value: unknown) => {
    const words = value === null || value === undefined ? "" : cellText(value);
    return /[",\r\n]/.test(words) ? `"${words.replaceAll('"', '""')}"` : words;
  };
  return [columns, ...rows].map((row) => row.map(cell).join(",")).join("\n");
}

export const cellText = (value: unknown): string =>
  typeof value === "object" ? JSON.stringify(value) : String(value);

export interface RecordOp {
  record_id?: string;
  /** What the tool said in words. */
  message?: string;
}

/** Which record was created, changed or deleted. */
export function decodeRecordOp(answer: unknown): RecordOp | null {
  if (text(answer)) {
    const id = /ID:\s*(\S+)/.exec(String(answer))?.[1];
    return { message: String(answer), ...(id && { record_id: id }) };
  }
  if (!isRecord(answer)) return null;
  const result = unwrapToolResult(answer);
  const ids = strings(result["record_ids"]);
  const id = firstSet(result["id"], result["record_id"], ids.length > 0 ? describeIds(ids) : undefined);
  return typeof id === "string" || typeof id === "number" ? { record_id: String(id) } : null;
}

/** Names records by their ids, but not hundreds of them, which nobody reads. */
const describeIds = (ids: readonly string[]) =>
  ids.length > 3 ? `${ids.slice(0, 3).join(", ")} … (${ids.length})` : ids.join(", ");

export type FilterUpdate =
  | { phase: "preflight"; matched_total: number; sample_records: unknown[] }
  | {
      phase: "committed";
      matched_total: number;
      updated_count: number;
      /** Whether other records matched than in the preview. */
      drift_warning: boolean;
      /** Why a record was left as it was, by its id. */
      failures: Map<string, string>;
    };

/** An update of all records that match: what it would do, or what it has done. */
export function decodeUpdateByFilterResult(answer: unknown): FilterUpdate | null {
  const result = isRecord(answer) ? firstSet(answer["data"], answer) : null;
  if (!isRecord(result)) return null;
  const matched_total = numberOf(result["matched_total"]) ?? 0;
  if ("confirm_token" in result && "matched_total" in result) {
    const { sample_records: samples } = result;
    return { phase: "preflight", matched_total, sample_records: Array.isArray(samples) ? samples : [] };
  }
  const updated_count = numberOf(result["updated_count"]);
  if (updated_count === undefined) return null;
  return {
    phase: "committed",
    matched_total,
    updated_count,
    drift_warning: Boolean(result["drift_warning"]),
    failures: readFailures(result),
  };
}

function readFailures({ errors, failed_record_ids: ids }: Record<string, unknown>): Map<string, string> {
  const failures = new Map<string, string>();
  for (const error of Array.isArray(errors) ? errors.filter(isRecord) : [])
    failures.set(String(error["record_id"] ?? ""), text(error["reason"]) ?? "—");
  for (const id of strings(ids)) if (!failures.has(id)) failures.set(id, "—");
  return failures;
}
