import type { CreateSlideProjectRequest } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import { editSlideDocument, writePages } from "#protocol/slides/document.ts";
import { createPageId } from "#protocol/slides/ids.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { requirePlace } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { nameOf } from "./records.ts";

/** A new deck where its person may make one; answers its id. */
export async function createProject(
  backend: Backend,
  who: Actor,
  request: CreateSlideProjectRequest,
): Promise<string> {
  const { db, collaboration, resources, now } = backend;
  const { organization_id, space_id = null, collection_id } = request;
  requirePlace(backend, who.userId, { organization_id, space_id });

  const [id, time] = [newId(now()), isoTime(now())];
  const { name, preset, canvasWidth, canvasHeight, theme, pages } = projectToPresentation(request, id);
  db.transaction(() => {
    db.run`INSERT INTO slide_projects
        (id, organization_id, space_id, owner_id, name, preset, canvas_width, canvas_height, theme, created_at, updated_at)
      VALUES (${id}, ${organization_id}, ${space_id}, ${who.userId}, ${name}, ${preset}, ${canvasWidth},
        ${canvasHeight}, ${JSON.stringify(theme)}, ${time}, ${time})`;
    resources.changed("kivslide", id, { by: who.userId, change: "created", run: who.run, collection_id });
  });
  const changed = pages.length > 0 ? pages : [{ id: createPageId(), elements: [] }];
  await collaboration.documents("slide").change(nameOf({ id, organization_id }), (document) => {
    writePages(document, { changed });
    const canvas = { width: canvasWidth, height: canvasHeight, preset };
    editSlideDocument(document).updateMeta({ name, theme, canvas });
  });
  return id;
}
