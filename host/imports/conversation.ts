import type { FileHandle } from "node:fs/promises";
import type { ExternalArchiveMessage, ImportSource } from "#protocol/host/import.ts";
import { shorten } from "#protocol/shorten.ts";
import { type Piece, READERS } from "./pieces.ts";
import { recordsIn } from "./records.ts";

const MAX_TEXT = 200_000;
const MAX_TITLE = 200;
/** How much is read of a file whose beginning says what it is about. */
const HEAD_BYTES = 512 * 1024;

export interface Head {
  /** The conversation's title; empty when nobody has asked anything. */
  title: string;
  /** The folder where the agent worked; empty when the file doesn't say it. */
  cwd: string;
}

/** Reads no further than needed. */
export async function readHead(file: FileHandle, source: ImportSource): Promise<Head> {
  const head: Head = { title: "", cwd: "" };
  for await (const piece of piecesIn(file, source, HEAD_BYTES)) {
    learn(head, piece);
    if (head.title && head.cwd) break;
  }
  return head;
}

/** A file's conversation, oldest first; what an agent says step by step is one message. `head` learns on the way. */
export async function* messagesIn(
  file: FileHandle,
  source: ImportSource,
  head: Head,
): AsyncGenerator<ExternalArchiveMessage> {
  let open: ExternalArchiveMessage | undefined;
  for await (const piece of piecesIn(file, source)) {
    learn(head, piece);
    const { role, text = "", tools = [], at = "" } = piece;
    if (!role) continue;
    if (open && role === "assistant" && open.role === role && open.text.length < MAX_TEXT) {
      open.text = cut([open.text, text].filter(Boolean).join("\n\n"));
      const all = [...new Set([...(open.tools ?? []), ...tools])];
      if (all.length > 0) open.tools = all;
      continue;
    }
    if (open) yield open;
    open = { role, created_at: at, text: cut(text), ...(tools.length > 0 && { tools }) };
  }
  if (open) yield open;
}

async function* piecesIn(file: FileHandle, source: ImportSource, bytes?: number): AsyncGenerator<Piece> {
  const end = bytes === undefined ? {} : { end: bytes - 1 };
  const chunks = file.createReadStream({ start: 0, autoClose: false, ...end });
  for await (const record of recordsIn(chunks)) yield READERS[source](record);
}

function learn(head: Head, { role, text, cwd }: Piece) {
  head.cwd ||= cwd ?? "";
  if (role === "user" && text) head.title ||= text.replace(/\s+/g, " ").trim().slice(0, MAX_TITLE);
}

const cut = (text: string) => shorten(text, MAX_TEXT);
