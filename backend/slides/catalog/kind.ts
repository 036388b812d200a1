import type { Backend } from "../../core/backend.ts";
import type { ResourceKind } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { FILE_CONTEXT, findProject } from "../schema.ts";
import { factsOf, nameOf } from "./records.ts";

export function slideKind({ db, collaboration, storage, now }: Backend): ResourceKind {
  return {
    facts(id) {
      const project = findProject(db, id);
      return project && factsOf(project);
    },
    rename: (_who, id, name) =>
      void db.run`UPDATE slide_projects SET name = ${name}, updated_at = ${isoTime(now())} WHERE id = ${id}`,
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
    },
  };

  /** Whoever may no longer write, or read, notices at once. */
  function reviewEditors(id: string) {
    const project = findProject(db, id);
    if (project) db.afterCommit(() => collaboration.documents("slide").review(nameOf(project)));
  }
}
