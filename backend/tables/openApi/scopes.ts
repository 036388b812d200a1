/*
 * Pairs the name of a token's scope with the calls it covers, written as an HTTP method and a
 * path. The paths come from the protocol's constants, and where a path has variable parts, `route`
 * gets their names with it. The Record type asks for an entry for each TokenScope, so a scope new
 * in the protocol doesn't compile until it has a list here. Scopes follow what a call does, not
 * its method: searching records is a POST under recordRead, deleting many is a POST under
 * recordDelete, and fetching an import template is a GET under importWrite.
 */
import { ATTACHMENT } from "#protocol/api/attachment.ts";
import type { TokenScope } from "#protocol/api/openApi.ts";
import { FIELD, IMPORT_EXPORT, LINK_FIELD, RECORD, TABLE, TABLE_QUERY, VIEW } from "#protocol/api/table.ts";
import { route } from "../../core/http.ts";

/**
 * The method is half of each entry: a path listed with GET says nothing about a DELETE on the same
 * path, which needs a pair of its own. With this union a misspelt or lower-case method fails to
 * compile, and one outside these five has to be added here first. The path beside it is a plain
 * string, so the compiler can't tell whether it fits the scope or the method.
 */
type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/** All that programs can do with a token, and the permission that each takes. */
export const SCOPE_ROUTES: Readonly<Record<TokenScope, readonly (readonly [Method, string])[]>> = {
  tableRead: [
    ["GET", TABLE.LIST],
    ["GET", route(TABLE.LIST_BY_SPACE, "space")],
    ["GET", route(TABLE.DETAIL, "id")],
    ["GET", route(TABLE.STATS, "id")],
  ],
  tableCreate: [
    ["POST", TABLE.CREATE],
    ["POST", route(TABLE.CREATE_IN_SPACE, "space")],
  ],
  tableUpdate: [
    ["PATCH", route(TABLE.UPDATE, "id")],
    ["POST", route(TABLE.ARCHIVE, "id")],
    ["POST", route(TABLE.RESTORE, "id")],
  ],
  tableDelete: [["DELETE", route(TABLE.DELETE, "id")]],
  recordRead: [
    ["GET", route(RECORD.LIST, "id")],
    ["GET", route(RECORD.DETAIL, "id")],
    ["POST", route(RECORD.SEARCH, "id")],
    ["POST", route(RECORD.SEARCH_COUNT, "id")],
    ["POST", route(VIEW.RECORDS, "id")],
    ["GET", route(LINK_FIELD.LINKABLE_RECORDS, "id", "field")],
  ],
  recordCreate: [
    ["POST", RECORD.CREATE],
    ["POST", RECORD.BULK_CREATE],
  ],
  recordUpdate: [
    ["POST", RECORD.BULK_UPDATE],
    ["POST", RECORD.MOVE],
    ["POST", route(TABLE_QUERY.UPDATE_BY_FILTER, "id")],
  ],
  recordDelete: [
    ["DELETE", route(RECORD.DELETE, "id")],
    ["POST", RECORD.BULK_DELETE],
  ],
  fieldRead: [
    ["GET", route(FIELD.LIST, "id")],
    ["GET", route(FIELD.DETAIL, "id")],
    ["GET", route(FIELD.DELETE_REFERENCES, "id")],
    ["GET", route(FIELD.EXPLAIN, "id")],
    ["GET", route(LINK_FIELD.LINKABLE_FIELDS, "id", "field")],
  ],
  fieldCreate: [
    ["POST", FIELD.CREATE],
    ["POST", route(FIELD.BULK_CREATE, "id")],
  ],
  fieldUpdate: [
    ["PUT", route(FIELD.UPDATE, "id")],
    ["POST", route(FIELD.REORDER, "id")],
    ["PUT", route(FIELD.CONVERT, "id")],
    ["POST", route(FIELD.CHECK_CONVERSION, "id")],
    ["POST", route(FIELD.PREVIEW_CONVERSION, "id")],
    ["PUT", route(ATTACHMENT.CONVERT_FIELD, "id")],
  ],
  fieldDelete: [["DELETE", route(FIELD.DELETE, "id")]],
  viewRead: [["GET", route(VIEW.LIST, "id")]],
  viewCreate: [["POST", VIEW.CREATE]],
  viewUpdate: [
    ["PATCH", route(VIEW.UPDATE, "id")],
    ["PATCH", route(VIEW.COLUMN_META, "id")],
    ["POST", route(VIEW.REORDER, "id")],
  ],
  viewDelete: [["DELETE", route(VIEW.DELETE, "id")]],
  aggregationRead: [["POST", route(VIEW.STATISTICS, "id")]],
  storageRead: [
    ["POST", ATTACHMENT.ACCESS_URL],
    ["GET", route(ATTACHMENT.RECORD_ATTACHMENTS, "record")],
  ],
  storageWrite: [
    ["POST", ATTACHMENT.CREATE_UPLOAD_TASK],
    ["POST", route(ATTACHMENT.UPLOAD_PART, "task", "item")],
    ["POST", route(ATTACHMENT.COMPLETE_UPLOAD, "task", "item")],
    ["POST", route(ATTACHMENT.ABORT_UPLOAD, "task", "item")],
    ["POST", ATTACHMENT.REUSE],
    ["DELETE", route(ATTACHMENT.REMOVE_REFERENCE, "reference")],
  ],
  importWrite: [
    ["POST", IMPORT_EXPORT.IMPORT_PREVIEW],
    ["POST", IMPORT_EXPORT.IMPORT_CSV],
    ["POST", IMPORT_EXPORT.IMPORT_EXCEL],
    ["POST", IMPORT_EXPORT.IMPORT_JSON],
    ["POST", route(IMPORT_EXPORT.IMPORT_FILE, "id")],
    ["POST", IMPORT_EXPORT.PREVIEW_FILE],
    ["GET", route(IMPORT_EXPORT.IMPORT_TEMPLATE, "id")],
  ],
  exportRead: [
    ["GET", route(IMPORT_EXPORT.STATS, "id")],
    ["POST", route(IMPORT_EXPORT.SELECTION_STATS, "id")],
    ["POST", IMPORT_EXPORT.EXPORT_CSV],
    ["POST", IMPORT_EXPORT.EXPORT_EXCEL],
    ["POST", IMPORT_EXPORT.EXPORT_PDF],
  ],
  sqlQuery: [["POST", TABLE_QUERY.SQL]],
};
