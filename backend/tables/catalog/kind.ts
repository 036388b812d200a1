/*
 * Gives the resource desk its handlers for tables, each working on a table's row by id. Archiving,
 * trashing, restoring and moving write the row first and then have its open documents reviewed
 * after the commit, because these steps can change who may read or write. Removal also clears the
 * links, the cells in other tables that pointed here, files, comments and live documents, and
 * leaves the records table itself for after the commit.
 */
import { dropComments } from "../../comments/writeComments.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { inSlices } from "../../core/slices.ts";
import { isoTime } from "../../core/time.ts";
import { TABLE_TOPIC_PREFIX } from "#protocol/api/table.ts";
import { agentChanges } from "../agentChanges.ts";
import { fieldsOf, hasHiddenFields } from "../fields.ts";
import { documentsOf } from "../live/names.ts";
import { dropRecordsTable } from "../physical.ts";
import { publicPage } from "../publicPage.ts";
import { fieldsLinkingTo } from "../records/links.ts";
import { FILE_CONTEXT, findTable } from "../schema.ts";
import { cardFor } from "./card.ts";
import { renewRecords } from "./changeSchema.ts";
import { requireRoomForTable } from "./createTable.ts";
import { factsOf } from "./tableInfo.ts";

export function tableKind(backend: Backend): ResourceKind {
  const { db, collaboration, storage, now } = backend;
  const touch = () => isoTime(now());

  return {
    facts(id) {
      const table = findTable(db, id);
      return table && factsOf(backend, table);
    },
    rename: (_who, id, title) =>
      void db.run`UPDATE tables SET name = ${title}, updated_at = ${touch()} WHERE id = ${id}`,
    archive(_who, id) {
      db.run`UPDATE tables SET status = 'archived' WHERE id = ${id}`;
      reviewPeople(id);
    },
    trash(_who, id) {
      db.run`UPDATE tables SET trashed_at = ${touch()} WHERE id = ${id}`;
      reviewPeople(id);
    },
    restore(_who, id) {
      // Works on two states, one step at a time: a table archived and then trashed comes back
      // archived, and a second restore makes it active.
      const { trashed_at, organization_id } = findTable(db, id)!;
      // Only a trashed table needs room, since an archived one still counts towards the
      // organisation's allowance.
      if (trashed_at) requireRoomForTable(backend, organization_id);
      // what was archived when it was trashed is archived again
      db.run`UPDATE tables SET status = iif(trashed_at IS NULL, 'active', status), trashed_at = NULL
        WHERE id = ${id}`;
      reviewPeople(id);
    },
    move(id, { space_id, owner_id }) {
      db.run`UPDATE tables SET space_id = ${space_id}, owner_id = ${owner_id} WHERE id = ${id}`;
      reviewPeople(id);
    },
    remove(id) {
      const table = findTable(db, id);
      if (!table) return;
      // The table's links to itself are left out: its own cells go with it and need no renewal.
      const linking = fieldsLinkingTo(db, id).filter(({ table_id }) => table_id !== id);
      // Covers links from both sides: those of this table's own fields, and those of fields
      // elsewhere whose options name it as their foreign table.
      db.run`DELETE FROM record_links WHERE link IN (
        SELECT link FROM table_fields WHERE table_id = ${id} AND link IS NOT NULL
        UNION SELECT link FROM table_fields
          WHERE link IS NOT NULL AND settings ->> '$.options.foreignTableId' = ${id})`;
      db.run`DELETE FROM tables WHERE id = ${id}`;
      // these cells are empty now, in windows and shared documents, too
      for (const [tableId, fields] of Map.groupBy(linking, ({ table_id }) => table_id)) {
        const fieldIds = fields.map((field) => field.id);
        // No actor is passed to a removal, so the renewal runs under the table's owner.
        renewRecords(backend, { userId: table.owner_id }, tableId, fieldIds);
      }
      storage.drop(FILE_CONTEXT, id);
      dropComments(backend, { type: "kivdata", id });
      for (const name of documentsOf(table)) collaboration.documents("table").remove(name);
      // Nobody waits for this: a failure is only logged, and the removal stands. The number comes
      // from the row read before its deletion.
      db.afterCommit(() => void inSlices(dropRecordsTable(db, table.no)).catch(console.error));
    },

    words(id) {
      const table = findTable(db, id);
      // Names of hidden fields stay out of these words. An unknown table yields an empty text.
      const fields = table ? fieldsOf(db, id).filter((field) => !hasHiddenFields([field])) : [];
      return { text: [table?.description, ...fields.map(({ name }) => name)].filter(Boolean).join("\n") };
    },
    card: (who, id) => cardFor(backend, who, id),
    page: (id, link, part, language) => publicPage(backend, id, link, { part, language }),
    agents: agentChanges(backend),
    topics: [TABLE_TOPIC_PREFIX],
  };

  /** Tells whoever has a table open and may no longer write, or read, at once. */
  function reviewPeople(id: string) {
    // Read after the caller's update, so the row already carries its new state. The table must
    // exist.
    const table = findTable(db, id)!;
    db.afterCommit(() => documentsOf(table).forEach(collaboration.documents("table").review));
  }
}
