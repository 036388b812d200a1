/*
 * Registers the HTTP routes that bring files into tables and take tables out as files. A route
 * checks its input with a schema, admits the caller to the table and hands the work to the import,
 * export or template code. Uploads come in two ways: `withFile` takes a body that is the file
 * itself, with the options in the address, and `withRequest` takes a body that holds both table
 * and file. Both work in a folder of their own with a file reader and answer through
 * `answerPatiently`. Exports are streamed back.
 */
import { Readable } from "node:stream";
import type { Context } from "hono";
import { z } from "zod";
import {
  type ExportRequest,
  type ExportSelection,
  IMPORT_EXPORT,
  type ImportOptions,
} from "#protocol/api/table.ts";
import { ENCODINGS } from "#protocol/guessEncoding.ts";
import { languageFrom } from "#protocol/language.ts";
import { FIELD_TYPES } from "#protocol/tables/fieldTypes.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import { DAY_WRITINGS } from "#protocol/tables/writtenDays.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { answer, check, languageOf, pathId, readBody, readQuery, route } from "../../core/http.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import { fieldName } from "../catalog/fieldSettings.ts";
import { viewQuery } from "../query/routes.ts";
import { type Admitted, admitToTable, fieldsFor } from "../rights.ts";
import { answerPatiently } from "./answerPatiently.ts";
import { exportFile, exportStats } from "./exportFile.ts";
import { type FileReader, withFileReader } from "./fileReader.ts";
import { importFile, previewImport } from "./importFile.ts";
import { receiveFile, receiveRequest } from "./receiveFile.ts";
import { importTemplate } from "./template.ts";
import { takeHalfImportsBack } from "./writeImport.ts";

/** Half a million ids. */
const MOST_SELECTION_BYTES = 25 * 1024 * 1024;

const id = z.string().min(1).max(100);
/** Forms and addresses say it as text. */
const flag = z
  .union([z.boolean(), z.enum(["true", "false"]).transform((word) => word === "true")])
  .optional();
/**
 * For values that may arrive as JSON text, in a form or an address, or as they are, in a JSON
 * body. Text is parsed before the schema sees it; anything else, undefined included, goes straight
 * to the schema, so optional members stay optional.
 */
const fromText = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((value, context) => {
    if (typeof value !== "string") return value;
    try {
      return JSON.parse(value) as unknown;
    } catch {
      context.addIssue({ code: "custom", message: "is not JSON" });
      return z.NEVER;
    }
  }, schema);

/**
 * One column of the file as the preview proposes it and the person sends it back. An unknown
 * `field_type` becomes text instead of failing the request; a `field_id` of null names no existing
 * field.
 */
const column = z.object({
  index: z.number().int().min(0),
  name: fieldName,
  field_id: id.nullable(),
  field_type: z.enum(FIELD_TYPES).catch("text"),
  is_skipped: z.boolean().default(false),
  writing: z.enum(["decimal_comma", ...DAY_WRITINGS]).optional(),
  form: z
    .object({
      grouping: z.literal(false).optional(),
      decimals: z.literal(2).optional(),
      currency: z.string().max(20).optional(),
    })
    .optional(),
  samples: z.array(z.string()).default([]),
});

/**
 * An unknown name counts as none given, so the request isn't refused for it.
 */
const encoding = z.enum(ENCODINGS).optional().catch(undefined);

const importOptions = z.object({
  skip_errors: flag,
  update_existing: flag,
  primary_key_field: z.string().optional(),
  auto_create_missing_fields: flag,
  sheet_name: z.string().min(1).optional(),
  encoding,
  field_mapping: fromText(z.array(column).max(16_384).optional()),
});
/**
 * `preview_rows` falls back to 10 whenever it is missing or doesn't fit: "abc" and "500" both give
 * 10, while "0" stays 0.
 */
const previewOptions = z.object({
  file_type: z.string().optional(),
  sheet_name: z.string().min(1).optional(),
  encoding,
  preview_rows: z.coerce.number().int().min(0).max(100).catch(10),
});
/**
 * The body is the file alone, so its name can come only through the address.
 */
const named = { name: z.string().default("") };

/**
 * Pages may send null for no view; later code sees only undefined.
 */
const selection = z.object({
  view_id: id.nullish().transform((view) => view ?? undefined),
  query: viewQuery.optional(),
  record_ids: z.array(id).max(TABLE_LIMITS.records).optional(),
});
/**
 * Those for `stats` come from an address, where lists and objects are JSON text; `selection` and
 * `export` come in bodies and need no such step.
 */
const requests = {
  previewFile: previewOptions.extend({ ...named, table_id: id.optional() }),
  importFile: importOptions.extend(named),
  selection,
  export: selection.extend({
    table_id: id,
    field_ids: z.array(id).max(TABLE_LIMITS.fields).optional(),
    include_headers: z.boolean().optional(),
    sheet_name: z.string().max(200).optional(),
    decimal_sign: z.enum([".", ","]).optional().catch(undefined),
    orientation: z.enum(["portrait", "landscape"]).optional().catch(undefined),
    title: z.string().max(500).optional(),
  }),
  stats: z.object({
    record_ids: z.string().optional(),
    view_id: id.optional(),
    filters: fromText(viewQuery.shape.filters),
    sorts: fromText(viewQuery.shape.sorts),
    groups: fromText(viewQuery.shape.groups),
    filter_logic: viewQuery.shape.filter_logic,
  }),
  template: z.object({ file_format: z.enum(["csv", "json"]).catch("csv") }),
};

const EXPORTS = {
  csv: { path: IMPORT_EXPORT.EXPORT_CSV, type: "text/csv;charset=utf-8" },
  json: { path: IMPORT_EXPORT.EXPORT_JSON, type: "application/json;charset=utf-8" },
  excel: {
    path: IMPORT_EXPORT.EXPORT_EXCEL,
    type: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  },
  pdf: { path: IMPORT_EXPORT.EXPORT_PDF, type: "application/pdf" },
} as const;

interface NamedFile {
  reader: FileReader;
  path: string;
  fileName: string;
}

/**
 * Brings options and file into the shape that preview and import share. Whether it's JSON is told
 * by `file_type` or the name's ending; `importOptions` has no `file_type`, so for an import the
 * name alone decides.
 */
const fileFor = (
  c: Context,
  { reader, path, fileName }: NamedFile,
  {
    sheet_name: sheetName,
    encoding,
    file_type,
  }: { sheet_name?: string | undefined; encoding?: string | undefined; file_type?: string | undefined },
) => ({
  reader,
  file: {
    path,
    sheetName,
    encoding,
    language: languageFrom(languageOf(c)),
    isJson: file_type === "json" || /\.json$/i.test(fileName),
  },
  language: languageOf(c),
});

/** Tables as files of other programs, in and out. */
export function transferRoutes(backend: Backend) {
  const { api, sessions } = backend;
  // Runs once, as the routes are set up: imports that the last run left half done are taken back.
  takeHalfImportsBack(backend);

  // ---- In

  api.post(IMPORT_EXPORT.IMPORT_PREVIEW, (c) =>
    withRequest(c, ({ admitted, file, members }) => {
      // `preview_rows` is for the preview only and is kept apart from the options that describe
      // the file.
      const { preview_rows: previewRows, ...options } = check(previewOptions, members);
      return previewImport(backend, admitted, fileFor(c, file, options), { previewRows });
    }),
  );

  // The three paths share one handler, which isn't told which of them was called: a CSV file sent
  // to the path for Excel comes in as well.
  for (const path of [IMPORT_EXPORT.IMPORT_CSV, IMPORT_EXPORT.IMPORT_EXCEL, IMPORT_EXPORT.IMPORT_JSON])
    api.post(path, (c) =>
      withRequest(c, ({ admitted, file, members, folder }) => {
        const options = check(importOptions, members) as ImportOptions;
        return importFile(backend, admitted, fileFor(c, file, options), options, folder);
      }),
    );

  api.post(IMPORT_EXPORT.PREVIEW_FILE, (c) => {
    // Stands here because `table_id` may be missing, and then no `admitToTable` follows.
    sessions.actor(c.req);
    const { table_id, preview_rows, name, ...options } = readQuery(c, requests.previewFile);
    const admitted = table_id === undefined ? undefined : admitToTable(backend, c, table_id, "editor");
    return withFile(c, name, (file) =>
      previewImport(backend, admitted, fileFor(c, file, options), { previewRows: preview_rows }),
    );
  });

  api.post(route(IMPORT_EXPORT.IMPORT_FILE, "id"), (c) => {
    // The table is in the address, so somebody without the right is refused before the body is
    // read.
    const admitted = admitToTable(backend, c, pathId(c, "id"), "editor");
    const { name, ...options } = readQuery(c, requests.importFile) as ImportOptions & { name: string };
    return withFile(c, name, (file, folder) =>
      importFile(backend, admitted, fileFor(c, file, options), options, folder),
    );
  });

  api.get(route(IMPORT_EXPORT.IMPORT_TEMPLATE, "id"), (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const { file_format } = readQuery(c, requests.template);
    const type = file_format === "csv" ? "text/csv" : "application/json";
    return c.body(importTemplate(fieldsFor(backend, admitted), file_format), 200, {
      "Content-Type": `${type};charset=utf-8`,
    });
  });

  // ---- Out

  api.get(route(IMPORT_EXPORT.STATS, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const { record_ids, view_id, ...query } = readQuery(c, requests.stats);
    // Drops empty pieces, so "a,b," names two records. Without the parameter it stays undefined,
    // which isn't the same as an empty list.
    const ids = record_ids?.split(",").filter(Boolean);
    const asked = { view_id, query, record_ids: ids } as ExportSelection;
    return answer<typeof IMPORT_EXPORT.STATS>(c, await exportStats(backend, admitted, asked));
  });

  api.post(route(IMPORT_EXPORT.SELECTION_STATS, "id"), async (c) => {
    const admitted = admitToTable(backend, c, pathId(c, "id"), "viewer");
    const asked = (await readBody(c, requests.selection, MOST_SELECTION_BYTES)) as ExportSelection;
    return answer<typeof IMPORT_EXPORT.SELECTION_STATS>(c, await exportStats(backend, admitted, asked));
  });

  for (const [format, { path, type }] of Object.entries(EXPORTS) as [
    keyof typeof EXPORTS,
    { path: string; type: string },
  ][])
    api.post(path, async (c) => {
      const request = (await readBody(c, requests.export, MOST_SELECTION_BYTES)) as ExportRequest;
      // The table is named in the body, so this can't come before reading it; the size limit above
      // applies first.
      const admitted = admitToTable(backend, c, request.table_id, "viewer");
      const file = await exportFile(backend, admitted, request, format, languageFrom(languageOf(c)));
      return c.body(Readable.toWeb(file) as ReadableStream, 200, { "Content-Type": type });
    });

  // A constant declared after the routes that use it: that works because they call it only when a
  // request arrives, long after `transferRoutes` has run through.
  const withFile = (
    c: Context,
    fileName: string,
    work: (file: NamedFile, folder: string) => Promise<unknown>,
  ): Promise<Response> =>
    answerPatiently(
      c,
      inOwnFolder(async (folder) => {
        // `work` gets its path only after the whole body is saved, and its promise is returned
        // through the reader and the folder, so that both can last until it has settled.
        const path = await receiveFile(c, folder);
        return withFileReader((reader) => work({ reader, path, fileName }, folder));
      }),
    );

  interface Received {
    admitted: Admitted;
    file: NamedFile;
    members: Record<string, unknown>;
    folder: string;
  }

  /** The table is named within the request, so that only a thread can say which it is. */
  function withRequest(c: Context, work: (received: Received) => Promise<unknown>): Promise<Response> {
    sessions.actor(c.req);
    return answerPatiently(
      c,
      inOwnFolder((folder) =>
        withFileReader(async (reader) => {
          // What remains in `file` is the path of the unpacked file and its name, just what
          // `NamedFile` needs beside the reader.
          const { members, hasFile, ...file } = await receiveRequest(c, reader, folder);
          // A request that names no table asks for "", so it goes through the same check. Only
          // after that is a missing file reported.
          const admitted = admitToTable(backend, c, String(members.table_id ?? ""), "editor");
          if (!hasFile) throw failure("VALIDATION_ERROR", { data: { problem: "there is no file" } });
          return work({ admitted, file: { reader, ...file }, members, folder });
        }),
      ),
    );
  }
}
