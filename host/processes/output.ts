import { createWriteStream, type WriteStream } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { stripVTControlCharacters } from "node:util";

export interface OutputLimits {
  head: number;
  tail: number;
  fileBytes: number;
}

/**
 * What a command prints: its beginning and its end in memory, and all of it in a file, for whoever needs more. Programs
 * may print without end.
 */
export async function openOutput(file: string, limits: OutputLimits) {
  await mkdir(dirname(file), { recursive: true, mode: 0o700 });
  const streams = { stdout: createText(limits), stderr: createText(limits) };
  const all = createText(limits);
  let bytes = 0;
  let kept: WriteStream | undefined;
  let isLost = false;

  return {
    add(from: "stdout" | "stderr", chunk: Buffer) {
      const text = streams[from].add(chunk);
      all.addText(text);
      if (bytes < limits.fileBytes && !isLost) {
        kept ??= createWriteStream(file, { mode: 0o600 }).on("error", () => (isLost = true));
        kept.write(chunk.subarray(0, limits.fileBytes - bytes));
      }
      bytes += chunk.length;
    },

    stdout: () => streams.stdout.read(),
    stderr: () => streams.stderr.read(),
    /** Both outputs as they came, from a place on. */
    since: (place: number) => all.since(place),
    length: () => all.length(),
    bytes: () => bytes,
    isCut: () => streams.stdout.isCut() || streams.stderr.isCut(),

    /** Keeps the file only for those who will ask for it. */
    async close(isNeeded: boolean) {
      const file = kept;
      if (file) await new Promise<void>((resolve) => file.end(() => resolve())).catch(() => undefined);
      if (file && (!isNeeded || isLost)) await rm(file.path, { force: true });
      return file !== undefined && isNeeded && !isLost;
    },
  };
}

export type Output = Awaited<ReturnType<typeof openOutput>>;

/** A growing text of which the middle is forgotten. Letters may come in pieces. */
function createText({ head: headLength, tail: tailLength }: OutputLimits) {
  const decoder = new TextDecoder();
  let head = "";
  let tail = "";
  let length = 0;

  function addText(text: string) {
    const room = headLength - head.length;
    head += text.slice(0, Math.max(0, room));
    tail = (tail + text.slice(Math.max(0, room))).slice(-tailLength);
    length += text.length;
  }
  const isCut = () => length > head.length + tail.length;

  return {
    addText,
    isCut,
    length: () => length,
    add(chunk: Buffer): string {
      const text = decoder.decode(chunk, { stream: true });
      addText(text);
      return text;
    },
    read: () =>
      isCut()
        ? `${tidy(head)}\n… ${length - head.length - tail.length} characters left out …\n${tidy(tail)}`
        : tidy(head + tail),
    since(place: number): string {
      if (!isCut()) return tidy((head + tail).slice(place));
      return tidy(tail.slice(Math.max(0, tail.length - (length - place))));
    },
  };
}

/**
 * An output as a screen would show it in the end: without colours, and of a line that was overwritten only the last
 * state.
 */
function tidy(text: string): string {
  return stripVTControlCharacters(text)
    .replace(/\r\n/g, "\n")
    .replace(/[^\n]*\r(?=[^\n])/g, "")
    .trimEnd();
}
