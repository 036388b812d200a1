import {
  type ExportRequest,
  type ExportSelection,
  type ExportStats,
  IMPORT_EXPORT,
  type ImportOptions,
  type ImportPreview,
  type ImportResult,
  TABLE_EVENT,
  type TableImportPayload,
  tableTopic,
} from "#protocol/api/table.ts";
import { subscribeGatewayTopic } from "#src/realtime/topics.ts";
import { apiService } from "#src/services/api.ts";
import { fetchApiFile } from "#src/services/apiFile.ts";

/** Tables into files of other programs, and back. */

export const IMPORTED_FILES = ".csv,.tsv,.xlsx,.xls,.ods,.json";

/** The server is silent until the last row is written. */
const LONGEST_IMPORT_MS = 30 * 60_000;

/** What is in the file, and where its columns would go. Its first bytes say what kind it is, not its name. */
export function previewTableFile(
  tableId: string,
  file: File,
  reading: Pick<ImportOptions, "sheet_name" | "encoding"> = {},
): Promise<ImportPreview> {
  const form = formOf(tableId, file, { ...reading });
  return apiService.call(IMPORT_EXPORT.IMPORT_PREVIEW, { body: form, timeoutMs: LONGEST_IMPORT_MS });
}

/** Imports a file. Answers also when nothing could be written: see `hasFailed`. */
export function importTableFile(
  file: File,
  tableId: string,
  options: ImportOptions = {},
): Promise<ImportResult> {
  const { field_mapping: mapping, ...rest } = options;
  const form = formOf(tableId, file, { ...rest, field_mapping: mapping && JSON.stringify(mapping) });
  return apiService.call(IMPORT_EXPORT.IMPORT_EXCEL, { body: form, timeoutMs: LONGEST_IMPORT_MS });
}

export const hasFailed = ({ created_count, updated_count, errors }: ImportResult): boolean =>
  created_count + updated_count === 0 && errors.length > 0;

function formOf(tableId: string, file: File, options: Record<string, string | boolean | undefined>) {
  const form = new FormData();
  form.append("table_id", tableId);
  form.append("file", file);
  for (const [name, value] of Object.entries(options))
    if (value !== undefined && value !== "") form.append(name, String(value));
  return form;
}

/** How far the import into this table is, until the returned function is called. */
export const followImport = (
  tableId: string,
  listener: (progress: TableImportPayload) => void,
): (() => void) =>
  subscribeGatewayTopic(tableTopic(tableId), {
    logPrefix: "TableImport",
    onEvent({ type, payload }) {
      if (type === TABLE_EVENT.IMPORT) listener(payload as unknown as TableImportPayload);
    },
  });

export const getExportStats = (tableId: string, selection: ExportSelection): Promise<ExportStats> =>
  apiService.call(IMPORT_EXPORT.SELECTION_STATS(tableId), { body: selection });

const ENDPOINTS = {
  csv: IMPORT_EXPORT.EXPORT_CSV,
  excel: IMPORT_EXPORT.EXPORT_EXCEL,
  json: IMPORT_EXPORT.EXPORT_JSON,
  pdf: IMPORT_EXPORT.EXPORT_PDF,
};

export async function exportTableFile(format: keyof typeof ENDPOINTS, request: ExportRequest): Promise<Blob> {
  return (await fetchApiFile(ENDPOINTS[format], request)).blob;
}
