import type { TextRange } from "#protocol/host/files.ts";

/** What to mark in a text that was found by a query. */
export function matchQuickOpenRanges(text: string, query: string, { fuzzy = true } = {}): TextRange[] {
  const wanted = query.trim().toLocaleLowerCase();
  const lower = text.toLocaleLowerCase();
  if (!wanted || !lower) return [];
  const ranges: TextRange[] = [];
  for (let at = lower.indexOf(wanted); at >= 0; at = lower.indexOf(wanted, at + wanted.length))
    ranges.push({ start: at, end: at + wanted.length });
  if (ranges.length > 0 || !fuzzy) return ranges;

  let at = -1;
  for (const letter of wanted.replaceAll(" ", "")) {
    at = lower.indexOf(letter, at + 1);
    if (at < 0) return [];
    const last = ranges.at(-1);
    if (last?.end === at) last.end++;
    else ranges.push({ start: at, end: at + 1 });
  }
  return ranges;
}

/** The files of a folder, those that lie next to it first. */
export interface FileIndex {
  /** The files' paths below the folder. */
  paths: readonly string[];
  /** The same in small letters, and what the files are called. */
  lowerPaths: readonly string[];
  lowerNames: readonly string[];
}

/** `files` are paths parted by "\0". */
export function buildFileIndex(files: string): FileIndex {
  const written = files ? files.split("\0") : [];
  const lower = files.toLocaleLowerCase().split("\0");
  const byDepth: number[][] = [];
  written.forEach((path, index) => (byDepth[depthOf(path)] ??= []).push(index));
  const order = byDepth.flat();
  const lowerPaths = order.map((index) => lower[index]!);
  return {
    paths: order.map((index) => written[index]!),
    lowerPaths,
    lowerNames: lowerPaths.map((path) => path.slice(path.lastIndexOf("/") + 1)),
  };
}

function depthOf(path: string): number {
  let depth = 0;
  for (let at = path.indexOf("/"); at >= 0; at = path.indexOf("/", at + 1)) depth++;
  return depth;
}

/**
 * The files that a query means, the likeliest first: those that hold it as it was written; without any, those that hold
 * its letters in their order.
 */
export function matchFiles(index: FileIndex, query: string, most: number): string[] {
  const wanted = query.trim().toLocaleLowerCase().replaceAll("\\", "/");
  if (!wanted) return [];
  const { paths, lowerNames, lowerPaths } = index;
  // whoever writes a slash looks for a way, all others for a name
  const texts = wanted.includes("/") ? lowerPaths : lowerNames;
  const whole: string[] = [];
  const beginnings: string[] = [];
  const others: string[] = [];
  texts.forEach((text, at) => {
    const place = text.indexOf(wanted);
    if (place < 0) return;
    const rank = text === wanted ? whole : place === 0 ? beginnings : others;
    if (rank.length < most) rank.push(paths[at]!);
  });
  const found = [...whole, ...beginnings, ...others].slice(0, most);
  return found.length > 0 || wanted.length < 2 ? found : matchLetters(index, texts, wanted, most);
}

function matchLetters(
  { paths }: FileIndex,
  texts: readonly string[],
  wanted: string,
  most: number,
): string[] {
  const letters = wanted.replaceAll(" ", "");
  const found: { path: string; cost: number }[] = [];
  texts.forEach((text, at) => {
    const path = paths[at]!;
    if (hasLetters(text, letters))
      found.push({ path, cost: costOf(text, path.slice(path.length - text.length), letters) });
  });
  // files at the same distance keep their order
  found.sort((one, other) => one.cost - other.cost);
  return found.slice(0, most).map(({ path }) => path);
}

function hasLetters(text: string, letters: string): boolean {
  let at = -1;
  for (const letter of letters) if ((at = text.indexOf(letter, at + 1)) < 0) return false;
  return true;
}

/** How far the letters stand from each other. A leap to the beginning of a word is a short one. */
function costOf(text: string, written: string, letters: string): number {
  let at = -1;
  let cost = text.length / 100;
  for (const letter of letters) {
    const next = text.indexOf(letter, at + 1);
    if (next > at + 1) cost += isWordStart(written, next) ? 1 : 3 + Math.min(next - at, 10) / 10;
    at = next;
  }
  return cost;
}

const isWordStart = (text: string, at: number) =>
  /[^\p{L}\p{N}]/u.test(text[at - 1] ?? " ") ||
  (/\p{Lu}/u.test(text[at] ?? "") && !/\p{Lu}/u.test(text[at - 1] ?? ""));
