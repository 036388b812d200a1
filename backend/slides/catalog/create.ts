/*
 * Makes a deck in two stages: its row is inserted in a transaction, then fonts, pictures and pages
 * are stored in steps that have to be awaited. If one of these fails, the row is removed again and
 * the error goes on. Pages from an agent's run take an extra way, by which they get room and their
 * pictures are stored. Apart from this, a font is chosen for requests that name none.
 */
import type { CreateSlideProjectRequest } from "#protocol/api/slide.ts";
import { newId } from "#protocol/ids.ts";
import { type Language, languageIn, OFFICE_FONTS } from "#protocol/language.ts";
import { createPageId } from "#protocol/slides/ids.ts";
import type { SlideTheme } from "#protocol/slides/model.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import { requirePlace } from "../../access/roles.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { isoTime } from "../../core/time.ts";
import { noteCreated } from "../../versions/agentSteps.ts";
import { withRoom } from "../agents/applyEdits.ts";
import { storeGiven } from "../agents/givenPictures.ts";
import { writePages } from "../pages/writePages.ts";
import { storeFonts } from "./fonts.ts";
import { acceptName } from "./update.ts";

/** A new deck where its person may make one; answers its id. One whose pages can't be written doesn't stay. */
export async function createProject(
  backend: Backend,
  who: Actor,
  request: CreateSlideProjectRequest,
): Promise<string> {
  const { db, resources, now } = backend;
  const { userId, run } = who;
  const { organization_id, space_id = null, collection_id } = request;
  // Place and name are checked before anything is stored, so a refusal here leaves nothing to
  // undo.
  requirePlace(backend, userId, { organization_id, space_id });
  const name = acceptName(request.name);

  const [id, time] = [newId(now()), isoTime(now())];
  const {
    preset,
    canvasWidth: width,
    canvasHeight: height,
    theme,
    pages,
  } = projectToPresentation(request, id);
  // The row, the note for the agent's run and the notice of the new deck are made together or not
  // at all. The row has to be there before the fonts, since storeFonts looks it up.
  db.transaction(() => {
    db.run`INSERT INTO slide_projects
        (id, organization_id, space_id, owner_id, name, preset, canvas_width, canvas_height, theme, created_at, updated_at)
      VALUES (${id}, ${organization_id}, ${space_id}, ${userId}, ${name}, ${preset}, ${width}, ${height},
        ${JSON.stringify(theme)}, ${time}, ${time})`;
    if (run) noteCreated(db, run, { type: "kivslide", id, organization_id });
    resources.changed("kivslide", id, { by: userId, change: "created", run, collection_id });
  });
  try {
    const fonts = await storeFonts(backend, who, id, request);
    // A deck is never written without a page: an empty list becomes one blank page.
    const filled = pages.length > 0 ? pages : [{ id: createPageId(), elements: [] }];
    const changed = run
      ? (
          await storeGiven(
            backend,
            who,
            id,
            filled.map((page) => withRoom(page)),
          )
        ).stored
      : filled;
    const meta = { name, theme, canvas: { width, height, preset }, ...(fonts && { fonts }) };
    await writePages(backend, id, { changed, meta }, { who, origin: run ? "agent" : "import" });
  } catch (error) {
    // The creation is already committed, so it is undone by a second transaction, which also
    // announces the deletion.
    db.transaction(() => {
      resources.kindOf("kivslide")!.remove(id);
      resources.changed("kivslide", id, { by: userId, change: "deleted" });
    });
    throw error;
  }
  return id;
}

/** A new deck that names no font has one for the language of its words, or else of whoever makes it. */
export function withFontFor(reader: Language, request: CreateSlideProjectRequest): CreateSlideProjectRequest {
  // The language is sought in the JSON of all pages; if none is found there, the reader's counts.
  const fontName = OFFICE_FONTS[languageIn(JSON.stringify(request.pages ?? "")) ?? reader];
  // The font comes before the theme in the spread, so a fontName in the request wins. A language
  // without a font here leaves the request as it is.
  return fontName ? { ...request, theme: { fontName, ...request.theme } as SlideTheme } : request;
}
