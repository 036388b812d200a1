import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { zipSync } from "fflate";
import { inThread } from "#machine/threads.ts";
import type { ProjectPage, SlideExportFormat, SlideProject } from "#protocol/api/slide.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import { PPTX_TYPE } from "#protocol/mediaTypes.ts";
import type { DrawingFault } from "#protocol/slides/drawing.ts";
import { normalizeSlidePageId } from "#protocol/slides/links.ts";
import { projectToPresentation } from "#protocol/slides/record.ts";
import type { Backend } from "../../core/backend.ts";
import { failure, textIn } from "../../core/failure.ts";
import type { PageArea } from "../../core/hiddenPages.ts";
import { inOwnFolder } from "../../core/ownFolder.ts";
import { recordFor } from "../catalog/records.ts";
import { FILE_CONTEXT, findProject } from "../schema.ts";
import { type Drawing, type DrawnDeck, openDeck } from "./openDeck.ts";
import type { PrintedDeck } from "./printed.ts";

const LIMITS = { megabytes: 2048, seconds: 120 };
/** How many pixels a picture has for one of the page: sharp on dense screens, too. */
const SCALE = 2;

/** Who wants to see which pages of what. */
export interface DeckView {
  projectId: string;
  userId: string;
  language: string;
  /** The ids of the pages; all unless given. */
  pages?: string[] | undefined;
}

export interface ExportedDeck {
  content: Uint8Array;
  type: string;
  fileName: string;
  warnings: string[];
}

const UNNAMED = { zh: "演示文稿", en: "Presentation" };

/** A deck as a file, with pictures of other sites: a person has asked for it. */
export async function exportDeck(
  backend: Backend,
  view: DeckView,
  format: SlideExportFormat,
): Promise<ExportedDeck> {
  const record = recordFor(backend, view.userId, view.projectId);
  const pages = (record.pages ?? []).filter(({ id }) => !view.pages || view.pages.includes(id));
  if (pages.length === 0) throw failure("NOT_FOUND");
  const shown = pages.filter(({ slide_type }) => slide_type !== "hidden");
  // no folder of an archive, and nothing that some systems can't keep
  const name = record.name.replace(/[\\/:*?"<>|]/g, "_") || textIn(view.language, UNNAMED);
  const file = (content: Uint8Array, type: string, fileName: string, warnings: string[] = []) => ({
    content,
    type,
    fileName,
    warnings,
  });
  if (format === "json")
    return file(await writeJson(backend, { ...record, pages }), "application/json", `${name}.kivslide.json`);

  const drawing = { ...view, project: record, loadsFromSites: true };
  if (format === "pdf") {
    // whoever gets it sees what an audience would
    const printed = view.pages || shown.length === 0 ? pages : shown;
    return file(await exportPresentationToPdf(backend, drawing, printed), "application/pdf", `${name}.pdf`);
  }
  return openDeck(backend, drawing, async (deck) => {
    if (format === "pptx") {
      const content = await deck.readBlob(
        "window.drawing.writePptx().then((written) => (window.written = written).file)",
      );
      return file(
        content,
        PPTX_TYPE,
        `${name}.pptx`,
        await deck.evaluate<string[]>("window.written.warnings"),
      );
    }
    const rendered = await renderAllPages(deck, { ...record, pages }, format);
    const pictures = rendered.map(({ pageId, picture }): [string, Uint8Array] => {
      const number = record.pages!.findIndex(({ id }) => id === pageId) + 1;
      const page = textIn(view.language, { zh: `第${number}页`, en: `${number}` });
      return [`${name}-${page}.${format}`, picture];
    });
    const [first, ...others] = pictures;
    if (others.length === 0) return file(first![1], `image/${format}`, first![0]);
    // pictures are packed already
    return file(zipSync(Object.fromEntries(pictures), { level: 0 }), "application/zip", `${name}.zip`);
  });
}

/** The area of the page that shows alone. */
const areaOf = ({ canvas_width: width, canvas_height: height }: SlideProject): PageArea => ({
  x: 0,
  y: 0,
  width,
  height,
});

interface PageImageResult {
  pageId: string;
  picture: Uint8Array;
}

/** Draws all pages of a deck, one after the other. */
async function renderAllPages(
  deck: DrawnDeck,
  record: SlideProject,
  format: "png" | "jpeg",
): Promise<PageImageResult[]> {
  const results = new Array<PageImageResult>();
  for (const { id } of record.pages ?? [])
    results.push({ pageId: id, picture: await renderPageToImage(deck, record, id, format, SCALE) });
  return results;
}

async function renderPageToImage(
  deck: DrawnDeck,
  record: SlideProject,
  pageId: string,
  format: "png" | "jpeg",
  scale: number,
): Promise<Uint8Array> {
  await deck.run("show", pageId);
  return deck.capture(areaOf(record), format, scale);
}

/**
 * How many decks are printed at once: each costs a start of its own, and more wouldn't leave the windows enough of a
 * small machine.
 */
const PRINTED_AT_ONCE = 4;
const PAGES_WORTH_A_PART = 30;

/**
 * Prints a deck as a PDF whose words can be searched, and whose links lead on. A long deck is drawn and printed in
 * several parts side by side.
 */
async function exportPresentationToPdf(
  backend: Backend,
  drawing: Drawing,
  pages: readonly ProjectPage[],
): Promise<Uint8Array> {
  const { name: title, pages: all = [], canvas_width: width, canvas_height: height } = drawing.project;
  const ids = pages.map(({ id }) => id);
  const count = Math.min(PRINTED_AT_ONCE, Math.ceil(ids.length / PAGES_WORTH_A_PART));
  const length = Math.ceil(ids.length / count);
  return inOwnFolder(async (folder) => {
    const parts = await Promise.all(
      Array.from({ length: count }, async (_, part) => {
        const own = { ...drawing, pages: ids.slice(part * length, (part + 1) * length) };
        const path = join(folder, `${part}.pdf`);
        await writeFile(path, await openDeck(backend, own, (deck) => deck.print()));
        return path;
      }),
    );
    const path = join(folder, "deck.pdf");
    const numbers = pages.map((page) => all.indexOf(page) + 1);
    const printed: PrintedDeck = { parts, path, title, numbers, width, height };
    await inThread(import.meta.resolve("./printed.ts"), printed, LIMITS);
    return readFile(path);
  });
}

/** The deck as it stands in memory, with its files in it: elsewhere nobody else has them. */
async function writeJson({ db, storage }: Backend, record: SlideProject): Promise<Uint8Array> {
  const fonts = JSON.parse(findProject(db, record.id)!.fonts) as object;
  const presentation = { ...projectToPresentation(record), fonts };
  let text = JSON.stringify({
    format: "kivslide",
    version: 1,
    savedAt: new Date().toISOString(),
    presentation,
  });
  for (const [id, { type }] of Object.entries(record.assets)) {
    if (!text.includes(ASSET_PREFIX + id)) continue;
    const content = await storage.contentOf(id, FILE_CONTEXT, record.id);
    if (content)
      text = text.replaceAll(
        ASSET_PREFIX + id,
        `data:${type};base64,${Buffer.from(content).toString("base64")}`,
      );
  }
  return Buffer.from(text);
}

export const findDeckFaults = async (backend: Backend, view: DeckView): Promise<DrawingFault[]> => {
  const project = recordFor(backend, view.userId, view.projectId);
  return openDeck(backend, { ...view, project }, (deck) => deck.run("findFaults"));
};

// ---- One page at a time

export interface PageView extends Omit<DeckView, "pages"> {
  /** The page's id, or "page-2". */
  page: string;
}

function pageIdOf(
  backend: Backend,
  { userId, projectId, page }: PageView,
): [id: string, record: SlideProject] {
  const record = recordFor(backend, userId, projectId);
  const place = Number(normalizeSlidePageId(page)?.slice("page-".length));
  const found = record.pages?.find(({ id }) => id === page) ?? record.pages?.[place - 1];
  if (!found) throw failure("NOT_FOUND");
  return [found.id, record];
}

const WIDEST = 4096;

/** A page as PNG, and what looks wrong on it. Marked elements are framed and numbered. */
export async function lookAtPage(
  backend: Backend,
  view: PageView,
  { width, marks = [] }: { width?: number | undefined; marks?: readonly string[] },
): Promise<{ picture: Uint8Array; faults: DrawingFault[] }> {
  const [id, record] = pageIdOf(backend, view);
  return openDeck(backend, { ...view, project: record, pages: [id] }, async (deck) => {
    const faults = await deck.run("findFaults");
    if (marks.length > 0) await deck.run("mark", marks);
    const scale = Math.min(WIDEST, width ?? record.canvas_width) / record.canvas_width;
    return { picture: await renderPageToImage(deck, record, id, "png", scale), faults };
  });
}
