/*
 * Turns an uploaded PPTX into a deck or into a preview. The request is saved in a folder, and a
 * thread reads it and leaves pictures and fonts as files in that folder. These are then put into
 * storage, and withStored exchanges the folder's names in the pages for the stored ids. importPptx
 * goes on to create a project, while parsePptx returns what it found.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Context } from "hono";
import { ThreadFailure, inThread } from "#machine/threads.ts";
import type {
  EmbeddedFont,
  ImportPptxQuery,
  ParsedPptx,
  PptxWarning,
  SlideAsset,
} from "#protocol/api/slide.ts";
import type { StoredFileRecord } from "#protocol/api/storage.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { Backend } from "../../core/backend.ts";
import { inTurn } from "../../core/inTurn.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { saveBody } from "../../core/saveBody.ts";
import { createProject } from "../catalog/create.ts";
import { MAX_NAME_LENGTH } from "../catalog/update.ts";
import { slideFailure } from "../failures.ts";
import type { PptxToRead, ReadPptx, UnreadPptx } from "./readPptx.ts";

const LIMITS = { megabytes: 1024, seconds: 60 };

export interface ImportedDeck {
  id: string;
  name: string;
  warnings: PptxWarning[];
}

/** Lays a request with a presentation down and reads it, in a thread that may run out of memory or time alone. */
export async function receivePptx(c: Context, folder: string, mostBytes: number): Promise<PptxToRead> {
  // The name is fixed, so two requests at the same time need a folder each.
  const path = join(folder, "request");
  await saveBody(c, path, mostBytes);
  return { request: { path, contentType: c.req.header("Content-Type") ?? "" }, folder };
}

async function readPptx(file: PptxToRead, signal?: AbortSignal): Promise<ReadPptx> {
  const module = import.meta.resolve("./readPptx.ts");
  // A reader that knows why it can't go on returns a reason; a thread that ends otherwise gives a
  // ThreadFailure. A crash is put down to the file and other failures, such as running past
  // LIMITS, to its size. STOPPED passes through unchanged, as it says nothing about the file.
  const read = (await inThread(module, file, { ...LIMITS, signal }).catch((error) => {
    if (!(error instanceof ThreadFailure) || error.code === "STOPPED") throw error;
    throw slideFailure(error.code === "CRASHED" ? "FILE_DAMAGED" : "SLIDES_TOO_LARGE");
  })) as ReadPptx | { reason: UnreadPptx };
  if ("reason" in read) throw slideFailure(read.reason);
  return read;
}

/** Makes a deck of a file. The person's own stays as it is. */
export function importPptx(
  backend: Backend,
  who: Actor,
  file: PptxToRead,
  place: ImportPptxQuery & { untitled: string },
  signal: AbortSignal,
): Promise<ImportedDeck> {
  // who brings in ten at once leaves room for others
  return inTurn(`import ${who.userId}`, async () => {
    const { files, fonts, warnings, ...deck } = await readPptx(file, signal);
    // Declared outside the try, so the finally block also sees what was stored before a failure.
    const stored = new Map<string, StoredFileRecord>();
    try {
      await store(backend, { who, place, folder: file.folder, files }, stored);
      // A name of blanks is empty after trim and gives way to `untitled`; one that is too long is
      // cut, not refused.
      const name = deck.name.trim().slice(0, MAX_NAME_LENGTH) || place.untitled;
      const embedded_fonts: EmbeddedFont[] = [];
      for (const { file: fontFile, ...font } of fonts)
        embedded_fonts.push({ ...font, data_base64: await readFile(join(file.folder, fontFile), "base64") });
      const { organization_id, space_id = null, collection_id = null } = place;
      const left = backend.resources.placeLeft(who.userId, { organization_id, space_id, collection_id });
      // `name` has to follow ...deck, or the uncut name from the file would replace it.
      const request = { ...left, ...deck, name, embedded_fonts, pages: withStored(deck.pages, stored) };
      return { id: await createProject(backend, who, request), name, warnings };
    } finally {
      // what no page shows, or all when there is no deck
      backend.storage.discard([...stored.values()].map(({ file_id }) => file_id));
    }
  });
}

/** What is in the file, to look at. Its pictures belong to `preview`, which ends by itself. */
export async function parsePptx(
  backend: Backend,
  who: Actor,
  file: PptxToRead,
  preview: { context: string; id: string; organization_id: string },
): Promise<ParsedPptx> {
  const { files, fonts, ...deck } = await readPptx(file);
  const stored = new Map<string, StoredFileRecord>();
  await store(backend, { who, place: preview, folder: file.folder, files }, stored, preview);
  // Fonts go into the same map as the pictures, under their names in the folder. store throws if
  // one fails, so the lookup of access_url below finds an entry for each font.
  const fontFiles = fonts.map(({ name, style, file: id }) => ({
    id,
    name: `${name} ${style}`,
    content_type: "font/sfnt",
  }));
  await store(backend, { who, place: preview, folder: file.folder, files: fontFiles }, stored, preview);
  const assets = [...stored.values()].map(
    ({ file_id, access_url: url, content_type: type }): [string, SlideAsset] => [
      file_id,
      { url, width: null, height: null, type },
    ],
  );
  return {
    ...deck,
    pages: withStored(deck.pages, stored),
    embedded_fonts: fonts.map(({ file: id, ...font }) => ({
      ...font,
      data_base64: "",
      oss_url: stored.get(id)!.access_url,
    })),
    assets: Object.fromEntries(assets),
  };
}

interface FilesToStore {
  who: Actor;
  place: { organization_id: string };
  folder: string;
  files: ReadPptx["files"];
}

/** Stores a deck's files. What has been stored until this fails is in `stored` all the same. */
async function store(
  { storage }: Backend,
  { who, place, folder, files }: FilesToStore,
  stored: Map<string, StoredFileRecord>,
  owner?: { context: string; id: string },
) {
  for (const { id, name, content_type } of files) {
    const content = await readFile(join(folder, id));
    const { organization_id } = place;
    const file = { name, content_type, content, organization_id, user_id: who.userId };
    stored.set(id, await storage.add(file, owner?.context, owner?.id));
  }
}

/**
 * The digits must not run on into a word: neither file-12x nor the start of file-12 is taken for
 * file-1.
 */
const IN_FOLDER = new RegExp(`${ASSET_PREFIX}(file-\\d+)(?!\\w)`, "g");

/**
 * Works on the pages as JSON text, which reaches names at any depth. An id put in must not contain
 * signs that JSON escapes, and a name that was not stored leaves the bare prefix.
 */
const withStored = (
  pages: ReadPptx["pages"],
  stored: ReadonlyMap<string, StoredFileRecord>,
): ReadPptx["pages"] =>
  JSON.parse(
    JSON.stringify(pages).replace(
      IN_FOLDER,
      (_, id: string) => ASSET_PREFIX + (stored.get(id)?.file_id ?? ""),
    ),
  );
