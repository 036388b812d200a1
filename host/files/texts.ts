import { type BigIntStats, constants } from "node:fs";
import { access, lstat, open, readlink, rm } from "node:fs/promises";
import { relative } from "node:path";
import { nameFromBytes } from "#protocol/diskNames.ts";
import type { LineEnd, TextFile, TextForm, TextToWrite } from "#protocol/host/files.ts";
import { onDisk } from "../core/diskNames.ts";
import { errorCode, HostFailure } from "../core/failure.ts";
import { writeAtomically } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { decodeText } from "#protocol/decodeText.ts";
import type { Place } from "./grants.ts";
import { MAX_FILE_BYTES, within, withFile } from "./inside.ts";
import { written } from "./written.ts";

const MAX_TEXT_BYTES = 20 * 1024 * 1024;

/** A text as an editor wants it, with all that is needed to write it back as it was. */
export async function readText({ root, path }: Place): Promise<TextFile> {
  const { bytes, found } = await withFile(root, path, async (file, size) => {
    if (size > MAX_TEXT_BYTES) throw new HostFailure("TOO_LARGE", "The file is too large to be edited.");
    const found = await file.stat({ bigint: true });
    return { bytes: await file.readFile(), found };
  });
  const decoded = decodeText(bytes);
  if (!decoded) throw new HostFailure("BINARY", "The file holds no text.");
  const { text, label: encoding } = decoded;
  const { lineEnd, hasMixedLineEnds } = lineEndsOf(text);
  const hasBom = encoding.startsWith("utf-16") || (bytes[0] === 0xef && bytes[1] === 0xbb);
  const form = { encoding, lineEnd, hasBom };
  const comesBack = encoding === "utf-8" || (await encode(text, form)).equals(bytes);
  return {
    ...form,
    text: text.replace(/\r\n?/g, "\n"),
    version: versionOf(found),
    ...(hasMixedLineEnds && { hasMixedLineEnds }),
    isWritable: comesBack && (await mayWrite({ root, path }, found)),
  };
}

/** Where a link leads, as a text; null for anything else. */
export async function readLink({ root, path }: Place): Promise<TextFile | null> {
  if (path === root) return null;
  const target = await within(root, path, (name) => readlink(onDisk(name), "buffer")).catch(() => null);
  if (!target) return null;
  const form: TextForm = { encoding: "utf-8", lineEnd: "\n", hasBom: false };
  return { ...form, text: nameFromBytes(target), version: "", isWritable: false, isLink: true };
}

const enqueue = createQueues();

/** Writes a text, and answers the version that now lies there. */
export async function writeText(place: Place, file: TextToWrite): Promise<string> {
  const lines = file.lineEnd === "\n" ? file.text : file.text.replaceAll("\n", file.lineEnd);
  const content = await encode(lines, file);
  if (file.encoding !== "utf-8" && new TextDecoder(file.encoding).decode(content) !== lines)
    throw new HostFailure("ENCODING", `Some of these letters don't exist in ${file.encoding}.`);
  const options = { make: file.version === null };
  const found = await enqueue(place.path, () =>
    within(place.root, place.path, (name) => replace(name, content, file.version), options),
  );
  written(place.root, [relative(place.root, place.path)]);
  return versionOf(found);
}

/** Writes what `change` makes of the file, unless that is nothing or somebody else was faster. Answers whether it did. */
export async function changeFile(
  { root, path }: Place,
  change: (content: Buffer) => Buffer | null,
): Promise<boolean> {
  const { content, version } = await withFile(root, path, async (file, size) => {
    if (size > MAX_FILE_BYTES) throw new HostFailure("TOO_LARGE", "The file is too large.");
    const found = await file.stat({ bigint: true });
    return { content: await file.readFile(), version: versionOf(found) };
  });
  const changed = change(content);
  if (!changed) return false;
  await enqueue(path, () => within(root, path, (name) => replace(name, changed, version)));
  written(root, [relative(root, path)]);
  return true;
}

/** Changes whenever a program writes to the file or puts another one in its place. */
const versionOf = ({ ino, size, mtimeNs }: BigIntStats) => `${ino}-${size}-${mtimeNs}`;

async function replace(name: string, content: Buffer, version: string | null): Promise<BigIntStats> {
  const found = await lstat(onDisk(name), { bigint: true }).catch((error) => {
    if (errorCode(error) === "ENOENT") return null;
    throw error;
  });
  if ((found && versionOf(found)) !== version)
    throw new HostFailure("CHANGED", "Somebody else has written to this file.");
  if (!found) return create(name, content);
  if (!isMeantToChange(found)) throw new HostFailure("EACCES", "The file is write-protected.");
  // a new file in its place would part it from its other names, or give it another owner
  const isOthersToo = found.nlink > 1n || Number(found.uid) !== (process.getuid?.() ?? Number(found.uid));
  if (isOthersToo) return overwrite(name, content);
  return writeAtomically(name, content).catch((error) => {
    // the file may be written, its folder not
    if (errorCode(error) === "EACCES" || errorCode(error) === "EPERM") return overwrite(name, content);
    throw error;
  });
}

async function create(name: string, content: Buffer): Promise<BigIntStats> {
  const file = await open(onDisk(name), "wx").catch((error) => {
    if (errorCode(error) === "EEXIST") throw new HostFailure("CHANGED", "There is such a file by now.");
    throw error;
  });
  try {
    await file.writeFile(content);
    await file.sync();
    return await file.stat({ bigint: true });
  } catch (error) {
    await rm(onDisk(name), { force: true });
    throw error;
  } finally {
    await file.close();
  }
}

/**
 * Overwrites a file in its place. Where the disk gets full on the way, the old words come back into the room that they
 * had.
 */
async function overwrite(name: string, content: Buffer): Promise<BigIntStats> {
  const file = await open(onDisk(name), constants.O_RDWR | constants.O_NOFOLLOW);
  const put = async (bytes: Buffer) => {
    for (let at = 0; at < bytes.length;)
      at += (await file.write(bytes, at, bytes.length - at, at)).bytesWritten;
    await file.truncate(bytes.length);
    await file.sync();
  };
  try {
    const before = await file.readFile();
    try {
      await put(content);
    } catch (error) {
      await put(before);
      throw error;
    }
    return await file.stat({ bigint: true });
  } finally {
    await file.close();
  }
}

/** The folder's rights would let it be replaced, against what the person set for the file. */
const isMeantToChange = ({ mode }: BigIntStats) => (mode & 0o222n) !== 0n;

async function mayWrite({ root, path }: Place, found: BigIntStats): Promise<boolean> {
  if (!isMeantToChange(found)) return false;
  return within(root, path, (name) => access(onDisk(name), constants.W_OK)).then(
    () => true,
    () => false,
  );
}

async function encode(
  text: string,
  { encoding, hasBom }: Pick<TextForm, "encoding" | "hasBom">,
): Promise<Buffer> {
  const whole = hasBom ? `\uFEFF${text}` : text;
  if (encoding === "utf-8") return Buffer.from(whole);
  const { encode } = await import("iconv-lite");
  return Buffer.from(encode(whole, encoding));
}

function lineEndsOf(text: string): { lineEnd: LineEnd; hasMixedLineEnds: boolean } {
  if (!text.includes("\r")) return { lineEnd: "\n", hasMixedLineEnds: false };
  const counts: Record<LineEnd, number> = { "\n": 0, "\r\n": 0, "\r": 0 };
  for (const [end] of text.matchAll(/\r\n?|\n/g)) counts[end as LineEnd]++;
  const found = (Object.keys(counts) as LineEnd[]).filter((end) => counts[end] > 0);
  const lineEnd = found.reduce((most, end) => (counts[end] > counts[most] ? end : most), found[0] ?? "\n");
  return { lineEnd, hasMixedLineEnds: found.length > 1 };
}
