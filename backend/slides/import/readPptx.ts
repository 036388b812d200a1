// Runs in a thread of its own: the file may be anybody's.
import { open, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ArchiveFailure, openArchive } from "#machine/archive.ts";
import {
  type EmbeddedFont,
  type ParsedPptx,
  PPTX_WARNINGS,
  type PptxWarning,
  type PptxWarningKind,
  type ProjectPage,
  SLIDE_LIMITS,
} from "#protocol/api/slide.ts";
import { resolvePreset } from "#protocol/slides/record.ts";
import { emuToPx } from "#protocol/slides/units.ts";
import { isRecord, readJson } from "#protocol/values.ts";
import { type RequestBody, unpackForm } from "../../core/unpackForm.ts";
import { readFonts } from "./pptx/fonts.ts";
import { type KeptFile, Media } from "./pptx/media.ts";
import { Pages } from "./pptx/pages.ts";
import { type Part, Parts } from "./pptx/parts.ts";
import { slideTheme } from "./pptx/theme.ts";
import { child, children, numberOf, textOf, within } from "./pptx/xml.ts";

export interface PptxToRead {
  /** The request: a form with the file, or JSON with its bytes as text. */
  request: RequestBody;
  /** The folder where the deck's pictures, films and fonts are put. */
  folder: string;
}

export interface ReadPptx extends Omit<ParsedPptx, "assets" | "embedded_fonts"> {
  /** The files in the folder; pages name them by their ids for now. */
  files: KeptFile[];
  /** Each with the file in the folder that holds it. */
  fonts: (Pick<EmbeddedFont, "name" | "style" | "format"> & { file: string })[];
}

/**
 * All but the last come from the first look at the file in whyNot; FILE_DAMAGED may also come
 * later, and SLIDES_TOO_LARGE comes only from reading the archive.
 */
export type UnreadPptx = "FILE_KIND_UNSUPPORTED" | "FILE_DAMAGED" | "FILE_LOCKED" | "SLIDES_TOO_LARGE";

/**
 * Stores the upload in the folder, looks at its first bytes and only then opens it as an archive.
 * Refusals are returned as a reason, but errors while unpacking or in that first look are thrown
 * to the caller.
 */
export default async function read({
  request,
  folder,
}: PptxToRead): Promise<ReadPptx | { reason: UnreadPptx }> {
  const path = join(folder, "source.pptx");
  const fileName = await unpack(request, path);
  const reason = await whyNot(path);
  if (reason) return { reason };
  try {
    const archive = await openArchive(path);
    try {
      // The await is needed inside the try: without it the archive would be closed while parts are
      // still being read, and the catch below would miss their errors.
      return (await readParts(new Parts(archive), fileName, folder)) ?? { reason: "FILE_DAMAGED" };
    } finally {
      archive.close();
    }
  } catch (error) {
    // Only the size limit is told apart. Any other error, also one from a reader or from writing a
    // file, counts as damage.
    const isTooLarge = error instanceof ArchiveFailure && error.code === "TOO_LARGE";
    return { reason: isTooLarge ? "SLIDES_TOO_LARGE" : "FILE_DAMAGED" };
  }
}

async function unpack(request: RequestBody, path: string): Promise<string> {
  if (request.contentType.startsWith("multipart/")) return (await unpackForm(request, path)).fileName ?? "";
  const body = readJson(await readFile(request.path, "utf8"));
  // A body that is no record, or has no file_base64, gives an empty file, which whyNot then
  // reports as FILE_DAMAGED.
  const { file_base64, file_name } = isRecord(body) ? body : {};
  await writeFile(path, Buffer.from(String(file_base64 ?? ""), "base64"));
  return String(file_name ?? "");
}

/** What older office programs wrote begins like a file of today with a password. */
async function whyNot(path: string): Promise<UnreadPptx | undefined> {
  const file = await open(path).catch(() => undefined);
  if (!file) return "FILE_DAMAGED";
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(4096), 0, 4096, 0);
    // In latin1 each byte is one character, so the signatures can be compared as text.
    const start = buffer.toString("latin1", 0, bytesRead);
    // Zip archives begin with PK, and the office files of today are such archives.
    if (start.startsWith("PK")) return undefined;
    // These four bytes begin the compound files of older office programs. An empty file has no
    // kind at all and counts as damaged.
    if (!start.startsWith("\xd0\xcf\x11\xe0")) return start ? "FILE_KIND_UNSUPPORTED" : "FILE_DAMAGED";
    // An encrypted deck is a compound file with a stream of this name. Stream names are kept in
    // UTF-16, and their directory may lie anywhere, so the whole file is searched.
    const whole = (await readFile(path)).includes(Buffer.from("EncryptedPackage", "utf16le"));
    return whole ? "FILE_LOCKED" : "FILE_KIND_UNSUPPORTED";
  } finally {
    await file.close();
  }
}

/** Letters of its record: a full page has a hundredth of them, and all windows would stop for one with more. */
const MOST_OF_PAGE = 5_000_000;

/**
 * Gives undefined where the main part is no presentation, as in a text document or a spreadsheet;
 * read reports that as damage.
 */
async function readParts(parts: Parts, fileName: string, folder: string): Promise<ReadPptx | undefined> {
  const start = await parts.read("_rels/.rels").then((part) => children(part?.xml, "Relationship"));
  // Only the end of the type is compared, because the address before it differs between the two
  // variants of the standard.
  const named = start.find((each) => textOf(each, "Type")?.endsWith("/officeDocument"));
  // Targets may begin with a slash but names in the archive do not: "/ppt/presentation.xml" is
  // read as "ppt/presentation.xml". Without a target the usual place is tried.
  const presentation = await parts.read(
    (textOf(named, "Target") ?? "ppt/presentation.xml").replace(/^\//, ""),
  );
  if (presentation?.xml.name !== "presentation") return undefined;

  const warnings = createWarnings();
  const { paths, lost } = pathsOf(presentation);
  // Checked before any page is read, so a deck with too many costs no further work.
  if (paths.length > SLIDE_LIMITS.pages) throw new ArchiveFailure("TOO_LARGE");
  const media = new Media(parts, folder);
  const pages = new Pages({
    parts,
    media,
    defaultText: child(presentation.xml, "defaultTextStyle"),
    pageNumbers: new Map(paths.map((path, at) => [path, at + 1])),
    firstNumber: numberOf(presentation.xml, "firstSlideNum") ?? 1,
    sections: sectionsOf(presentation),
    warn: warnings.add,
  });
  const read: ProjectPage[] = [];
  for (const [at, path] of paths.entries()) {
    // Pages are read one after another, and at + 1 counts those in the file. If the second of
    // three fails, two are kept and the warning still says 2.
    const part = await parts.read(path);
    const page = part && (await pages.read(part, at + 1));
    if (page && JSON.stringify(page).length > MOST_OF_PAGE) throw new ArchiveFailure("TOO_LARGE");
    if (page) read.push(page);
    else warnings.add("pages", at + 1);
  }
  if (lost > 0) warnings.add("pages");
  // A part that is no page has the index -1, which becomes 0 and then undefined, so the warning
  // names no page. The third page has index 2 and is named as 3.
  for (const path of parts.cutOff) warnings.add("damage", paths.indexOf(path) + 1 || undefined);
  if (parts.names.some((name) => /vbaProject\.bin$/i.test(name))) warnings.add("macros");

  const fonts = await readFonts(presentation, parts);
  if (fonts.some(({ format }) => format === "eot")) warnings.add("fonts");
  // The place in the list makes the file name, and the result below builds the same name from the
  // same list, so neither may be filtered or sorted alone.
  for (const [at, { bytes }] of fonts.entries()) await writeFile(join(folder, `font-${at}`), bytes);

  const size = child(presentation.xml, "sldSz");
  const [width, height] = [lengthOf(numberOf(size, "cx"), 1280), lengthOf(numberOf(size, "cy"), 720)];
  const theme = await pages.mainTheme();
  return {
    name: fileName.replace(/\.\w+$/, ""),
    preset: resolvePreset(undefined, width, height),
    canvas_width: width,
    canvas_height: height,
    page_count: read.length,
    theme: slideTheme(theme),
    theme_fonts: theme.fonts,
    pages: read,
    warnings: warnings.all(),
    files: media.files,
    fonts: fonts.map(({ bytes: _bytes, ...font }, at) => ({ ...font, file: `font-${at}` })),
  };
}

/**
 * A missing, zero or negative length takes the standard. Others are rounded and kept from 10 to
 * 10,000 pixels, so 25,000 becomes 10,000.
 */
const lengthOf = (emu: number | undefined, standard: number) =>
  emu && emu > 0 ? Math.min(10_000, Math.max(10, Math.round(emuToPx(emu)))) : standard;

/** The pages in the order in which they are shown, each once. Of some a damaged file may have lost where they lie. */
function pathsOf({ xml, relationships }: Part): { paths: string[]; lost: number } {
  const ids = children(child(xml, "sldIdLst"), "sldId").map((each) => textOf(each, "r:id") ?? "");
  const found = ids.flatMap((id) => relationships.get(id)?.target ?? []);
  // Lost pages are counted before repeated ones are removed. Of four entries, one without a target
  // and two for the same page, two paths remain and one is lost.
  return { paths: [...new Set(found)], lost: ids.length - found.length };
}

function sectionsOf({ xml, relationships }: Part): Map<string, { id: string; title: string }> {
  // Sections name slides by their id, not by the relationship, so the slide list is needed to get
  // from that id to a path.
  const pathOf = new Map(
    children(child(xml, "sldIdLst"), "sldId").map((each) => [
      textOf(each, "id"),
      relationships.get(textOf(each, "r:id") ?? "")?.target,
    ]),
  );
  const sections = within(child(xml, "extLst"), "section").flatMap((section) => {
    // A section is filed under the path of its first slide. One that is empty, or whose first
    // slide has no path, is left out.
    const path = pathOf.get(textOf(within(section, "sldId")[0], "id"));
    const id = textOf(section, "id")?.replace(/[{}]/g, "");
    return path && id ? [[path, { id, title: textOf(section, "name") ?? "" }] as const] : [];
  });
  return new Map(sections);
}

/**
 * Gathers warnings by kind, each page once. The add function does not use "this", so it can be
 * handed to Pages by itself.
 */
function createWarnings() {
  const pages = new Map<PptxWarningKind, Set<number>>();
  return {
    add(kind: PptxWarningKind, page?: number) {
      const found = pages.get(kind) ?? new Set();
      // A warning without a page still enters its kind, with an empty set if nothing else is
      // known.
      if (page !== undefined) found.add(page);
      pages.set(kind, found);
    },
    /** What was left out comes first. */
    all: (): PptxWarning[] =>
      PPTX_WARNINGS.flatMap((kind) => {
        const found = pages.get(kind);
        return found ? [{ kind, pages: [...found] }] : [];
      }),
  };
}
