import { useEffect, useState } from "react";
import { toLocalFileUrl } from "../localFileUrl.ts";

/** A file to look at: its bytes, or where it lies on this computer. */
export type ViewedFile = { data: Uint8Array; filePath?: undefined } | { filePath: string; data?: undefined };

export class FileTooLargeError extends Error {
  readonly size: number;
  readonly limit: number;
  constructor(size: number, limit: number) {
    super(`The file has ${size} bytes; up to ${limit} can be shown.`);
    this.size = size;
    this.limit = limit;
  }
}

/** Reads a file to be seen, and nothing of one that is too large. */
export async function readViewedFile(
  file: Uint8Array | string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  if (typeof file === "string")
    return new Uint8Array(await (await ask(file, maxBytes, signal)).arrayBuffer());
  if (file.length > maxBytes) throw new FileTooLargeError(file.length, maxBytes);
  return file as Uint8Array<ArrayBuffer>;
}

/** The same for a worker, without a moment in which the window holds up over all its bytes. */
export async function passViewedFile(
  file: Uint8Array | string,
  maxBytes: number,
  signal?: AbortSignal,
): Promise<Blob> {
  if (typeof file === "string") return (await ask(file, maxBytes, signal)).blob();
  return new Blob([await readViewedFile(file, maxBytes)]);
}

async function ask(path: string, maxBytes: number, signal?: AbortSignal): Promise<Response> {
  const answer = await fetch(toLocalFileUrl(path), { signal: signal ?? null });
  if (!answer.ok) throw new Error(`The file can't be read: ${answer.status}`);
  const size = Number(answer.headers.get("Content-Length"));
  if (size > maxBytes) {
    await answer.body?.cancel();
    throw new FileTooLargeError(size, maxBytes);
  }
  return answer;
}

/** What became of a file. Who leaves stops waiting; who comes back finds it as it was. */
export function useLoaded<Source, Result>(
  source: Source,
  load: (source: Source, signal: AbortSignal) => Promise<Result>,
): { result?: Result; error?: unknown } {
  const [loaded, setLoaded] = useState<{ source: Source; result?: Result; error?: unknown }>();
  const isLoaded = loaded?.source === source;
  useEffect(() => {
    if (isLoaded) return undefined;
    const end = new AbortController();
    const keep = (found: { result?: Result; error?: unknown }) => {
      if (!end.signal.aborted) setLoaded({ source, ...found });
    };
    load(source, end.signal).then(
      (result) => keep({ result }),
      (error: unknown) => keep({ error }),
    );
    return () => end.abort();
  }, [source, load, isLoaded]);
  return isLoaded ? loaded : {};
}
