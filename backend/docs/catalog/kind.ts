import type { DocumentNode } from "#protocol/docs/nodes.ts";
import { documentToPlaintext } from "#protocol/docs/plaintext.ts";
import { documentToMarkdown } from "#protocol/docs/toMarkdown.ts";
import { dropComments } from "../../comments/writeComments.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { agentChanges } from "../../versions/agentSteps.ts";
import { forgetPast } from "../../versions/forget.ts";
import { nameOf } from "../content/body.ts";
import { documentPast } from "../content/past.ts";
import { readContent } from "../content/settle.ts";
import { documentPieces } from "../content/takeBack.ts";
import { publicPage } from "../publicPage.ts";
import { FILE_CONTEXT, findDocument } from "../schema.ts";
import { requireRoomForDocument } from "./create.ts";
import { factsOf } from "./records.ts";

/** How many blocks are read for a hover card: more than it shows. */
const CARD_BLOCKS = 12;

export function documentKind(backend: Backend): ResourceKind {
  const { db, collaboration, storage, now } = backend;

  return {
    facts(id) {
      const document = findDocument(db, id);
      return document && factsOf(document);
    },
    rename: (_who, id, title) =>
      void db.run`UPDATE documents SET title = ${title}, updated_at = ${isoTime(now())} WHERE id = ${id}`,
    archive(_who, id) {
      db.run`UPDATE documents SET status = 'archived' WHERE id = ${id}`;
      reviewEditors(id);
    },
    trash(_who, id) {
      db.run`UPDATE documents SET trashed_at = ${isoTime(now())} WHERE id = ${id}`;
      reviewEditors(id);
    },
    restore(_who, id) {
      const { trashed_at, organization_id } = findDocument(db, id)!;
      if (trashed_at) requireRoomForDocument(backend, organization_id);
      // what was archived when it was trashed is archived again
      db.run`UPDATE documents SET status = iif(trashed_at IS NULL, 'active', status), trashed_at = NULL
        WHERE id = ${id}`;
      reviewEditors(id);
    },
    move(id, { space_id, owner_id }) {
      db.run`UPDATE documents SET space_id = ${space_id}, owner_id = ${owner_id} WHERE id = ${id}`;
      reviewEditors(id);
    },
    remove(id) {
      const document = findDocument(db, id);
      if (!document) return;
      db.run`DELETE FROM documents WHERE id = ${id}`;
      collaboration.documents("docs").remove(nameOf(document));
      storage.drop(FILE_CONTEXT, id);
      forgetPast(db, "kivdoc", id);
      dropComments(backend, { type: "kivdoc", id });
    },

    words(id) {
      const row = db.get<{ json: string; plaintext: string }>`SELECT json, plaintext FROM document_contents
        WHERE document_id = ${id}`;
      if (!row) return { text: "" };
      const { content = [] } = JSON.parse(row.json) as DocumentNode;
      const blocks = content.flatMap((block) => {
        const [blockId, text] = [
          block.attrs?.blockId,
          documentToPlaintext({ type: "doc", content: [block] }),
        ];
        return typeof blockId === "string" && text ? [{ id: blockId, text }] : [];
      });
      return { text: row.plaintext, blocks };
    },
    card(_who, id) {
      const { title } = findDocument(db, id)!;
      const { content = [], ...text } = readContent(backend, id).json;
      return {
        name: title,
        description: documentToMarkdown({ ...text, content: content.slice(0, CARD_BLOCKS) }),
      };
    },
    page: (id, link) => publicPage(backend, id, link),
    embeds(id, type, otherId) {
      if (type !== "kivdata") return null;
      const row = db.get<{ added_by: string }>`SELECT added_by FROM document_tables
        WHERE document_id = ${id} AND table_id = ${otherId}`;
      return row?.added_by ?? null;
    },
    past: documentPast(backend),
    agents: agentChanges(backend, "kivdoc", documentPieces(backend)),
    topics: ["doc.events"],
  };

  /** Has whoever may no longer write, or read, notice at once. */
  function reviewEditors(id: string) {
    const document = findDocument(db, id);
    if (document) db.afterCommit(() => collaboration.documents("docs").review(nameOf(document)));
  }
}
