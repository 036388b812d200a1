/*
 * Makes a new deck on the server from a chosen file. A .json file is parsed in the window, its
 * pictures are uploaded, and the deck is created from the result; other names take the .pptx way,
 * where the server converts the file and is polled until it's done. Both ways end in a deck and
 * warning texts, which importDeck shows. Failures are thrown to the caller, except that of the
 * fonts, which costs a warning.
 */
import { type PptxImportStatus, SLIDE } from "#protocol/api/slide.ts";
import { withQuery } from "#protocol/api/path.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { fontsInside, withStoredFiles } from "./deckSources.ts";
import { KIVSLIDE_ENDING, parseKivslideFile } from "./kivslideFile.ts";
import { warningTexts } from "./warnings.ts";

export interface DeckPlace {
  organizationId: string;
  spaceId: string | null;
  collectionId?: string | undefined;
}

export interface NewDeck {
  id: string;
  name: string;
}

/**
 * 52,428,800 bytes; a file of just this size is still taken.
 */
const MAX_PPTX_BYTES = 50 * 1024 * 1024;
export const DECK_FILES = `.pptx,${KIVSLIDE_ENDING},.json`;

/** A deck of its own, of a file of another program or of ours. Says what isn't in it as the file had it. */
export async function importDeck(file: File, place: DeckPlace): Promise<NewDeck> {
  // The name alone decides, in any case of letters. What isn't .json goes on to importPptx, which
  // refuses all but .pptx.
  const { deck, warnings } = /\.json$/i.test(file.name)
    ? await importKivslideFile(file, place)
    : await importPptxFile(file, place);
  if (warnings.length > 0)
    toast.warning(warnings.join("\n"), {
      title: i18n.t("kivslide:import.withLosses", "已导入，部分内容有变化"),
      duration: 0,
    });
  return deck;
}

async function importPptxFile(file: File, place: DeckPlace) {
  const { warnings, ...deck } = await importPptx(file, place);
  return { deck, warnings: warningTexts(warnings) };
}

type ImportedPptx = Extract<PptxImportStatus, { status: "completed" }>["result"];

async function importPptx(
  file: File,
  { organizationId, spaceId, collectionId }: DeckPlace,
  onTask?: (taskId: string) => void,
): Promise<ImportedPptx> {
  // Checked before the upload, so that a wrong, empty or too large file costs no request.
  if (!/\.pptx$/i.test(file.name) || file.size === 0 || file.size > MAX_PPTX_BYTES)
    throw new Error(i18n.t("context:pptxEditor.invalidFile"));
  const body = new FormData();
  body.append("file", file);
  const place = { organization_id: organizationId, space_id: spaceId, collection_id: collectionId };
  const { task_id } = await apiService.call(withQuery(SLIDE.IMPORT_PPTX, place), { body });
  onTask?.(task_id);
  return pollPptxImport(task_id);
}

/**
 * The pauses grow by 150 ms up to 1500 at the tenth: 8.25 s for the first ten, 105 s for the other
 * 70, so about 113 s plus the requests.
 */
const POLLS = 80;
const FIRST_PAUSE_MS = 150;
const PAUSE_MS = 1500;

/** Most files are there at once; large ones are asked for less often. */
async function pollPptxImport(taskId: string): Promise<ImportedPptx> {
  for (let poll = 0; poll < POLLS; poll++) {
    const answer = await apiService.call(SLIDE.IMPORT_STATUS(taskId));
    if (answer.status === "completed") return answer.result;
    if (answer.status === "failed")
      throw new ApiError(answer.error || i18n.t("context:pptxEditor.importFailed"), 400, answer);
    await new Promise((resolve) => setTimeout(resolve, Math.min(PAUSE_MS, FIRST_PAUSE_MS * (poll + 1))));
  }
  // Only the waiting ends here; nothing tells the server to stop its task.
  throw new Error(i18n.t("context:pptxEditor.stillImporting"));
}

// ---- Files of our own

async function importKivslideFile(file: File, { organizationId, spaceId, collectionId }: DeckPlace) {
  const read = parseKivslideFile(await file.text());
  if (!read.success) throw new Error(read.error);
  // Comes before the deck is created, as its pages must already name the stored files. If an
  // upload fails, no deck is made.
  const { name, preset, canvasWidth, canvasHeight, theme, pages } = await withStoredFiles(
    read.presentation,
    organizationId,
  );
  const deck = await apiService.call(SLIDE.CREATE, {
    body: {
      organization_id: organizationId,
      space_id: spaceId,
      ...(collectionId && { collection_id: collectionId }),
      name,
      preset,
      canvas_width: canvasWidth,
      canvas_height: canvasHeight,
      theme,
      pages: slidePagesToProjectPages(pages),
    },
  });
  // A copy, since a warning may be pushed below and the parsed result should stay as it was.
  const warnings = [...(read.warnings ?? [])];
  // Fonts need a request of their own, which takes the id of the created deck.
  const fonts = fontsInside(read.presentation);
  // large ones cost nobody the deck
  if (fonts)
    await apiService
      .call(SLIDE.UPDATE(deck.id), { method: "PATCH", body: fonts })
      .catch(() => warnings.push(...warningTexts([{ kind: "fonts", pages: [] }])));
  return { deck: { id: deck.id, name: deck.name }, warnings };
}
