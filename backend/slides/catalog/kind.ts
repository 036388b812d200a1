import { editSlideDocument } from "#protocol/slides/document.ts";
import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { agentChanges } from "../../versions/agentSteps.ts";
import { forgetPast } from "../../versions/forget.ts";
import { deckPieces } from "../agents/takeBack.ts";
import { deckPast } from "../pages/past.ts";
import { FILE_CONTEXT, findProject } from "../schema.ts";
import { nameOf } from "./names.ts";
import { factsOf } from "./records.ts";

export function slideKind(backend: Backend): ResourceKind {
  const { db, collaboration, storage, now } = backend;
  return {
    facts(id) {
      const project = findProject(db, id);
      return project && factsOf(project);
    },
    rename(_who, id, name) {
      db.run`UPDATE slide_projects SET name = ${name}, updated_at = ${isoTime(now())} WHERE id = ${id}`;
      db.afterCommit(() => void showName(id));
    },
    archive(_who, id) {
      db.run`UPDATE slide_projects SET status = 'archived' WHERE id = ${id}`;
      reviewEditors(id);
    },
    trash(_who, id) {
      db.run`UPDATE slide_projects SET trashed_at = ${isoTime(now())} WHERE id = ${id}`;
      reviewEditors(id);
    },
    restore(_who, id) {
      // what was archived when it was trashed is archived again
      db.run`UPDATE slide_projects SET status = iif(trashed_at IS NULL, 'active', status), trashed_at = NULL
        WHERE id = ${id}`;
      reviewEditors(id);
    },
    move(id, { space_id, owner_id }) {
      db.run`UPDATE slide_projects SET space_id = ${space_id}, owner_id = ${owner_id} WHERE id = ${id}`;
      reviewEditors(id);
    },
    remove(id) {
      const project = findProject(db, id);
      if (!project) return;
      db.run`DELETE FROM slide_projects WHERE id = ${id}`;
      collaboration.documents("slide").remove(nameOf(project));
      storage.drop(FILE_CONTEXT, id);
      forgetPast(db, "kivslide", id);
    },

    words(id) {
      const pages = db.all<{ page_id: string; plaintext: string }>`SELECT page_id, plaintext FROM slide_pages
        WHERE project_id = ${id} AND plaintext <> '' ORDER BY place`;
      return {
        text: pages.map(({ plaintext }) => plaintext).join("\n"),
        blocks: pages.map(({ page_id, plaintext }) => ({ id: page_id, text: plaintext })),
      };
    },
    past: deckPast(backend),
    agents: agentChanges(backend, "kivslide", deckPieces(backend)),
  };

  /** Shows a deck's new name to whoever has it open. */
  async function showName(id: string) {
    const project = findProject(db, id);
    if (!project) return;
    const { name } = project;
    await collaboration
      .documents("slide")
      .change(nameOf(project), (document) => editSlideDocument(document).updateMeta({ name }))
      .catch((error: unknown) => console.error(`[backend] the new name of deck ${id} shows later:`, error));
  }

  /** Has whoever may no longer write, or read, notice at once. */
  function reviewEditors(id: string) {
    const project = findProject(db, id);
    if (project) db.afterCommit(() => collaboration.documents("slide").review(nameOf(project)));
  }
}
