// Runs in a thread of its own: the file may be anybody's.
import { open, readFile, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { ArchiveFailure } from "#machine/archive.ts";
import type { ImportedThread } from "#protocol/api/document.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { isImageSource } from "#protocol/docs/addresses.ts";
import { markdownToDocument } from "#protocol/docs/fromMarkdown.ts";
import { normalizeMarkdownMath } from "#protocol/docs/math.ts";
import { ASSET_PREFIX, type DocumentNode, EMPTY_DOCUMENT } from "#protocol/docs/nodes.ts";
import { ApiFailure } from "../../core/failure.ts";
import { linesToDocument } from "../catalog/linesToDocument.ts";
import { fitText } from "../content/fit.ts";
import { placeComments, withoutSigns, type WordThread } from "./word/comments.ts";
import { htmlToDocument } from "./htmlToDocument.ts";
import { isOpenText, openTextToHtml } from "./openText.ts";

export interface FileToRead {
  /** The folder where the file's pictures are put, too. */
  folder: string;
  path: string;
  /** The file's name as people know it. */
  name: string;
  /** Whether the heading above everything stays in the text, too. */
  keepsHeading: boolean;
}

export interface ReadFile {
  document: DocumentNode;
  title: string;
  pages?: number;
  /** The pictures in the folder, by the `fileId` that they have in the document for now. */
  pictures: ReadPicture[];
  /** How many pictures were not in the file, or are of a kind that nothing shows. */
  skipped: number;
  /** Whether words above or below the text of each page were left out. */
  hasLeftMargins: boolean;
  comments: ImportedThread[];
}

export interface ReadPicture {
  id: string;
  content_type: string;
}

export type UnreadReason =
  | "FILE_KIND_UNSUPPORTED"
  | "FILE_DAMAGED"
  | "FILE_LOCKED"
  | "FILE_WITHOUT_TEXT"
  | "CONTENT_TOO_LARGE";

interface Read {
  document: DocumentNode;
  title?: string;
  pages?: number;
  hasLeftMargins?: boolean;
  comments?: ImportedThread[];
}

export default async function read(file: FileToRead): Promise<ReadFile | { reason: UnreadReason }> {
  try {
    const { document, title = "", pages, hasLeftMargins = false, comments = [] } = await readAnyKind(file);
    const bareName = file.name.replace(/\.\w+$/, "");
    const own = file.keepsHeading ? { document, title } : takeTitle(document, [title, bareName]);
    const taken = await takePictures(own.document, file.folder);
    const fitted = fitText(EMPTY_DOCUMENT, taken.document);
    const standing = new Set(fitted.content!.map(({ attrs }) => attrs?.blockId));
    const isThere = ({ anchor: { block_ids = [] } }: ImportedThread) =>
      block_ids.every((id) => standing.has(id));
    return {
      ...taken,
      document: fitted,
      title: own.title || bareName,
      ...(pages !== undefined && { pages }),
      hasLeftMargins,
      // the heading that they stood at may be the title now
      comments: comments.map((thread) =>
        isThere(thread) ? thread : { ...thread, scope: "document", anchor: {} },
      ),
    };
  } catch (error) {
    if (error instanceof Unread) return { reason: error.reason };
    const isTooLarge =
      error instanceof ApiFailure || (error instanceof ArchiveFailure && error.code === "TOO_LARGE");
    if (isTooLarge) return { reason: "CONTENT_TOO_LARGE" };
    if ((error as Error).name === "PasswordException") return { reason: "FILE_LOCKED" };
    return { reason: "FILE_DAMAGED" };
  }
}

class Unread extends Error {
  readonly reason: UnreadReason;
  constructor(reason: UnreadReason) {
    super(reason);
    this.reason = reason;
  }
}

/** Reads a file by what it is, not by what it is called: only texts are told apart by their names. */
async function readAnyKind({ path, name }: FileToRead): Promise<Read> {
  const start = await readStart(path);
  const kind = extname(name).toLowerCase();
  const withComments = ({ html, comments, ...rest }: { html: string; comments: WordThread[] }) => {
    const { document, title } = htmlToDocument(html);
    return { ...rest, title: withoutSigns(title), ...placeComments(document, comments) };
  };
  if (isOpenText(start)) return withComments(await openTextToHtml(path));
  if (start.startsWith("PK\x03\x04")) {
    const { wordToHtml } = await import("./word/read.ts");
    if (kind !== "" && !/^\.do[ct][xm]$/.test(kind)) throw new Unread("FILE_KIND_UNSUPPORTED");
    return withComments(await wordToHtml(path));
  }
  if (start.includes("%PDF-")) {
    const { readPdf } = await import("./readPdf.ts");
    const read = await readPdf(path);
    if (read.document.content!.length === 0) throw new Unread("FILE_WITHOUT_TEXT");
    return read;
  }
  // what older office programs wrote, or a file of today with a password
  if (start.startsWith("\xd0\xcf\x11\xe0"))
    throw new Unread(kind === ".docx" ? "FILE_LOCKED" : "FILE_KIND_UNSUPPORTED");
  if (/^\.(docx|pdf)$/.test(kind)) throw new Unread("FILE_DAMAGED");

  const text = decodeText(await readFile(path))?.text.replace(/^\uFEFF/, "");
  if (text === undefined) throw new Unread("FILE_KIND_UNSUPPORTED");
  if (/^\.x?html?$/.test(kind)) return htmlToDocument(text);
  if (/^\.(md|markdown|mdown|mdx|qmd|rmd)$/.test(kind)) {
    const document = markdownToDocument(normalizeMarkdownMath(text));
    const about = (document.content ?? []).filter(isAboutText).map(wordsOf).join("\n");
    const [, , title = ""] = /^title:[ \t]*(["']?)(.*?)\1[ \t]*$/m.exec(about) ?? [];
    return { document, title };
  }
  return { document: linesToDocument(text) };
}

async function readStart(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(1024), 0, 1024, 0);
    return buffer.toString("latin1", 0, bytesRead);
  } finally {
    await file.close();
  }
}

/** A heading above everything else, or one that says what the file is called, is its title and no part of the text. */
function takeTitle(document: DocumentNode, names: string[]): { document: DocumentNode; title: string } {
  const content = document.content ?? [];
  const first = content.find((block, place) => !isAboutText(block, place));
  const others = content.filter((block) => block !== first);
  const isTop = ({ type, attrs }: DocumentNode) => type === "heading" && (attrs?.level ?? 1) === 1;
  const words = first ? wordsOf(first).trim() : "";
  const isNamed = names.some((name) => lettersOf(name) === lettersOf(words));
  const isTitle = first && isTop(first) && words && (isNamed || !others.some(isTop));
  return isTitle
    ? { document: { ...document, content: others }, title: words }
    : { document, title: names[0]! };
}

/** What some programs write above a text: its title, its day, its tags. */
const isAboutText = ({ type, attrs }: DocumentNode, place: number) =>
  place === 0 && type === "codeBlock" && attrs?.language === "yaml";

/** A text without signs that can't stand in the name of a file. */
const lettersOf = (text: string) => text.replace(/[^\p{L}\p{N}]/gu, "");
const wordsOf = ({ text = "", content = [] }: DocumentNode): string => text + content.map(wordsOf).join("");

// ---- Pictures

/**
 * Takes a document's pictures out. Those that stand in the text go into files; those that only lay beside it are named
 * by their words.
 */
async function takePictures(document: DocumentNode, folder: string) {
  const pictures: ReadPicture[] = [];
  let skipped = 0;

  const visit = async (node: DocumentNode): Promise<DocumentNode> => {
    if (node.type === "image") return takePicture(node);
    if (!node.content) return node;
    const content: DocumentNode[] = [];
    for (const child of node.content) content.push(await visit(child));
    return { ...node, content };
  };

  const takePicture = async (node: DocumentNode): Promise<DocumentNode> => {
    const { src, alt } = node.attrs ?? {};
    const source = String(src ?? "").trim();
    const [, content_type = "", data = ""] = /^data:(image\/[\w.+-]+);base64,(.*)$/is.exec(source) ?? [];
    if (SHOWN.includes(content_type.toLowerCase())) {
      const id = `picture-${pictures.length}`;
      await writeFile(join(folder, id), Buffer.from(data, "base64"));
      pictures.push({ id, content_type: content_type.toLowerCase() });
      return { ...node, attrs: { ...node.attrs, src: null, fileId: id } };
    }
    if (/^https?:/i.test(source) && isImageSource(source)) return node;
    // a picture of another document of this system may be the person's own
    if (node.attrs?.fileId && (!source || source.startsWith(ASSET_PREFIX))) return node;
    skipped += 1;
    return { type: "text", text: String(alt ?? "") };
  };

  return { document: await visit(document), pictures, skipped };
}

const SHOWN = ["png", "jpeg", "gif", "webp", "svg+xml", "avif", "bmp"].map((kind) => `image/${kind}`);
