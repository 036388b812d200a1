/**
 * The headers of files that anybody may have made, served as they are: shown in our pages they draw and play, opened by
 * themselves they can do nothing.
 */
export const HARMLESS = {
  "Content-Security-Policy":
    "sandbox; default-src 'none'; img-src 'self' data:; media-src 'self'; style-src 'unsafe-inline'",
  "X-Content-Type-Options": "nosniff",
  "Cross-Origin-Resource-Policy": "cross-origin",
  "Accept-Ranges": "bytes",
} as const;

export interface ByteRange {
  start: number;
  end: number;
}

/** Reads the one range for which players ask; anything else gets the whole content. */
export function rangeOf(header: string | undefined, size: number): ByteRange | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? "") ?? [];
  if (!from && !to) return undefined;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start <= end ? { start, end } : undefined;
}

/** How much comes, and which part of it. */
export const lengthHeaders = (size: number, range: ByteRange | undefined): Record<string, string> => ({
  "Content-Length": String(range ? range.end - range.start + 1 : size),
  ...(range && { "Content-Range": `bytes ${range.start}-${range.end}/${size}` }),
});
