/*
 * Sets up tables when the backend starts: migrations and the resource kind come first, then the
 * read checks for stored files and live topics, then the routes. Both checks rest on one function,
 * which looks up a table's facts and from them the user's role. At the end, clean-up of what an
 * earlier run left is started in the background, and the caller gets back what ends the live part.
 */
import { TABLE_TOPIC_PREFIX } from "#protocol/api/table.ts";
import { roleOn } from "../access/roles.ts";
import type { BackendPart } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { DAY, isoTime } from "../core/time.ts";
import { attachmentRoutes } from "./attachments/routes.ts";
import { renameLeftChoices } from "./catalog/choices.ts";
import { fieldRoutes } from "./catalog/fieldRoutes.ts";
import { tableKind } from "./catalog/kind.ts";
import { linkRoutes } from "./catalog/linkRoutes.ts";
import { tableRoutes } from "./catalog/tableRoutes.ts";
import { viewRoutes } from "./catalog/viewRoutes.ts";
import { historyRoutes } from "./history/routes.ts";
import { forgetHistory } from "./history/versions.ts";
import { liveTables } from "./live/routes.ts";
import { admitTokens } from "./openApi/admitTokens.ts";
import { openApiRoutes } from "./openApi/routes.ts";
import { OPEN_API_MIGRATIONS } from "./openApi/schema.ts";
import { queryRoutes } from "./query/routes.ts";
import { recordRoutes } from "./records/routes.ts";
import { sqlRoutes } from "./sql/routes.ts";
import { recordComments } from "./recordComments.ts";
import { transferRoutes } from "./transfer/routes.ts";
import { dropLostLinks, dropRecordsTable, freeColumns, orphanedRecordsTables } from "./physical.ts";
import { FILE_CONTEXT, TABLE_MIGRATIONS } from "./schema.ts";

/** How long a deleted field, and what it held, can come back. */
const HISTORY_KEPT = 365 * DAY;

/** Smart tables: their fields, views and records, who may do what with them, and what windows hear of it. */
export const tables: BackendPart = (backend) => {
  const { db, gateway, resources, storage, now } = backend;
  db.migrate("tables", TABLE_MIGRATIONS);
  resources.add("kivdata", tableKind(backend));
  // Any role will do here; a table without facts counts as unreadable, just like one on which the
  // user has no role.
  const mayRead = (userId: string, tableId: string) => {
    const facts = resources.facts("kivdata", tableId);
    return facts !== undefined && roleOn(backend, userId, facts) !== null;
  };
  storage.judge(FILE_CONTEXT, mayRead);
  gateway.judgeTopics(TABLE_TOPIC_PREFIX, ({ userId }, tableId, context) => {
    // of the document in which the table is shown
    const documentId = String(context?.parent_document_id ?? "");
    // The user's own role is asked first. Only without one does the document count, so its readers
    // can follow a table on which they have no role.
    return mayRead(userId, tableId) || resources.readsWithin(userId, documentId, "kivdata", tableId);
  });

  db.migrate("openApi", OPEN_API_MIGRATIONS);
  admitTokens(backend);
  openApiRoutes(backend);
  tableRoutes(backend);
  fieldRoutes(backend);
  viewRoutes(backend);
  linkRoutes(backend);
  recordRoutes(backend);
  historyRoutes(backend);
  const endLive = liveTables(backend);
  queryRoutes(backend);
  sqlRoutes(backend);
  transferRoutes(backend);
  recordComments(backend);
  attachmentRoutes(backend);

  // what was deleted, or only half done, when the backend ended
  const orphans = orphanedRecordsTables(db);
  // Nothing here is awaited, so the start doesn't wait for the drops. Each orphan has its own run
  // and its own catch: one that fails is logged while the others go on.
  for (const no of orphans) void inSlices(dropRecordsTable(db, no)).catch(console.error);
  if (orphans.length > 0) void inSlices(dropLostLinks(db)).catch(console.error);
  // One limit serves both passes below, so columns and history go by the same age: what was
  // deleted 364 days ago is kept, 366 days ago is past it.
  const forgotten = isoTime(now() - HISTORY_KEPT);
  void inSlices(freeColumns(db, forgotten)).catch(console.error);
  void inSlices(forgetHistory(db, forgotten)).catch(console.error);
  void renameLeftChoices(backend).catch(console.error);
  return endLive;
};
