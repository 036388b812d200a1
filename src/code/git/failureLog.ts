import { shorten } from "#protocol/shorten.ts";
import { fnv1aHex } from "#src/services/fnv1a.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { gitErrorToText } from "./gitErrors.ts";

const log = createLogger("Norvane Code:GitAction");

const SAMPLES = 5;
const LONGEST = 2_000;

/** Notes what failed without saying where: a log may be shown to others. Hashes tell which lines speak of the same. */
export function logGitActionFailure(
  action: string,
  rootPath: string,
  paths: readonly string[],
  error: unknown,
): void {
  log.warn("failed", {
    action,
    rootBase: fileNameOf(rootPath),
    rootHash: fnv1aHex(rootPath),
    pathCount: paths.length,
    pathSamples: paths.slice(0, SAMPLES).map((path) => ({
      name: fileNameOf(path),
      pathHash: fnv1aHex(path),
      depth: path.split(/[\\/]/).filter(Boolean).length,
    })),
    error: redactGitErrorText(gitErrorToText(error), rootPath, paths),
  });
}

/** An error's text without the names of people, folders and files. */
export function redactGitErrorText(text: string, rootPath: string, paths: readonly string[]): string {
  const separator = rootPath.includes("\\") ? "\\" : "/";
  const root = rootPath.replace(/[\\/]+$/, "");
  const named: [string, string][] = paths.map((path) => [
    `${root}${separator}${path.replace(/^[\\/]+/, "")}`,
    `<git-path:${fnv1aHex(path)}>`,
  ]);
  if (root) named.push([root, "<git-root>"]);
  let redacted = text;
  for (const [path, mark] of named)
    redacted = redacted.replaceAll(path, mark).replaceAll(path.replaceAll("\\", "/"), mark);
  redacted = redacted
    // in quotes a name may hold blanks
    .replace(/(["'])(?:[a-z]:[\\/]|\/(?:Users|home)\/)[^"']*\1/gi, "$1<abs-path>$1")
    .replace(/\/(Users|home)\/[^/\s'"]+/g, "/$1/<user>")
    .replace(/\b[a-z]:[\\/][^\s'"]+/gi, "<abs-path>");
  return shorten(redacted, LONGEST);
}
