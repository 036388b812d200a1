import { readPage, readPageOrder, slideDocument } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { wordsOfPage } from "#protocol/slides/words.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { nameOf } from "../catalog/names.ts";
import { findProject } from "../schema.ts";

const PREVIEW_LENGTH = 300;

/** The pages as they are now. */
export function readStoredPages(backend: Backend, projectId: string): SlidePage[] {
  settle(backend, projectId);
  return backend.db.all<{ record: string }>`SELECT record FROM slide_pages WHERE project_id = ${projectId}
    ORDER BY place`.map(({ record }) => JSON.parse(record) as SlidePage);
}

/**
 * Brings the rows of the pages up to date with the shared document: lists, search, versions and requests read these.
 * Only pages that somebody has touched are read anew. Storing them seals the version.
 */
export function settle(backend: Backend, projectId: string, who?: Actor) {
  const { db, collaboration, resources, search } = backend;
  const project = findProject(db, projectId);
  if (!project || project.stored_version === project.version) return;
  const rows = db.all<{ page_id: string; place: number; is_behind: number }>`SELECT page_id, place, is_behind
    FROM slide_pages WHERE project_id = ${projectId}`;
  const known = new Map(rows.map((row) => [row.page_id, row]));
  const { order, changed } = collaboration.documents("slide").read(nameOf(project), (document) => {
    const ids = readPageOrder(document);
    const { pages } = slideDocument(document);
    const isBehind = (id: string) => known.get(id)?.is_behind !== 0;
    return { order: ids, changed: ids.filter(isBehind).map((id) => readPage(id, pages.get(id)!)) };
  });

  db.transaction(() => {
    const places = new Map(order.map((id, place) => [id, place]));
    for (const id of known.keys())
      if (!places.has(id))
        db.run`DELETE FROM slide_pages WHERE project_id = ${projectId} AND page_id = ${id}`;
    for (const page of changed)
      db.run`INSERT OR REPLACE INTO slide_pages (project_id, page_id, place, record, plaintext, is_behind)
        VALUES (${projectId}, ${page.id}, ${places.get(page.id)!}, ${JSON.stringify(page)}, ${wordsIn(page)}, 0)`;
    for (const [id, place] of places)
      if (known.has(id) && known.get(id)!.place !== place)
        db.run`UPDATE slide_pages SET place = ${place} WHERE project_id = ${projectId} AND page_id = ${id}`;

    const words = db.all<{ plaintext: string }>`SELECT plaintext FROM slide_pages
      WHERE project_id = ${projectId} AND plaintext <> '' ORDER BY place LIMIT 10`;
    const preview = words.map(({ plaintext }) => plaintext).join("\n");
    db.run`UPDATE slide_projects SET stored_version = version, is_sealed = 1,
      preview = ${preview.slice(0, PREVIEW_LENGTH).toWellFormed()} WHERE id = ${projectId}`;
    const by = who?.userId ?? project.owner_id;
    resources.changed("kivslide", projectId, { by, run: who?.run, change: "updated" });
    search.changed("resource", `kivslide/${projectId}`);
  });
}

/** Notes which pages an edit has touched. Joins its transaction. */
export function noteTouched({ db }: Pick<Backend, "db">, projectId: string, ids: Iterable<string>) {
  for (const id of ids)
    db.run`UPDATE slide_pages SET is_behind = 1 WHERE project_id = ${projectId} AND page_id = ${id}`;
}

/** What a stranger's program has written may be anything, and must not keep the other pages from being found. */
function wordsIn(page: SlidePage): string {
  try {
    return wordsOfPage(page);
  } catch {
    return "";
  }
}
