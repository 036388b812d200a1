/*
 * Prepares values for the log: one path walks nested data and shortens the addresses in it, the
 * other reduces a replacement request to counts and a folder name. Both accept any input and build
 * new values instead of changing what they are given.
 */
import { isPlainObject } from "../values.ts";

const MAX_DEPTH = 8;

/** Addresses lose their query and fragment, where signatures and tokens stand. */
export function redactUrlsForLog(value: unknown, depth = 0): unknown {
  // The outermost value has depth 0, so levels 0 to 8 are kept and the ninth nesting is replaced.
  // This also ends the walk on an object that contains itself.
  if (depth > MAX_DEPTH) return "<max-depth>";
  if (typeof value === "string") return redactUrl(value);
  if (Array.isArray(value)) return value.map((element) => redactUrlsForLog(element, depth + 1));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, redactUrlsForLog(member, depth + 1)]),
  );
}

export function redactUrl(text: string): string {
  const url = /^https?:\/\//i.test(text) ? URL.parse(text) : null;
  if (!url) return text;
  return url.origin + url.pathname + (url.search || url.hash ? "?<redacted>" : "");
}

/** How much a replacement over many files does, without the texts themselves. */
export function summarizeReplaceInFiles([request]: unknown[]): [object] {
  if (typeof request !== "object" || request === null || Array.isArray(request)) return [{ invalid: true }];
  const { rootPath, edits: given } = request as { rootPath?: unknown; edits?: unknown };
  const edits = Array.isArray(given) ? given : [];
  const readable = edits.filter(isPlainObject);
  const lengthOf = (text: unknown) => (typeof text === "string" ? text.length : 0);
  return [
    {
      rootName: lastFolder(rootPath) ?? "<unknown>",
      fileCount: new Set(readable.map(({ file }) => file).filter((file) => typeof file === "string")).size,
      editCount: edits.length,
      textLength: readable.reduce(
        (sum, { expectedText, replacement }) => sum + lengthOf(expectedText) + lengthOf(replacement),
        0,
      ),
    },
  ];
}

function lastFolder(path: unknown): string | undefined {
  // Skips the empty pieces that a trailing separator leaves: "/work/app/" gives "app", while "/"
  // gives undefined.
  return typeof path === "string" ? path.split(/[/\\]/).findLast(Boolean) : undefined;
}
