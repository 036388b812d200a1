/*
 * Searches the texts below a folder with ripgrep and, unless a replacement or certain files are
 * asked for, the file names too. Both searches run side by side and turn ripgrep's JSON lines into
 * hits with `toHit`, which converts places in bytes to places in letters. For a replacement,
 * `placeHits` then corrects the byte ranges by the mark at each file's beginning, so that they fit
 * the file on disk. Name hits come before content hits in the answer.
 */
import { isAbsolute, join, relative } from "node:path";
import { createInterface } from "node:readline";
import { nameFromBytes } from "#protocol/diskNames.ts";
import type { SearchHit, SearchReplacement, SearchTextRequest, TextRange } from "#protocol/host/files.ts";
import { HostFailure } from "../core/failure.ts";
import { decodeText } from "#protocol/decodeText.ts";
import { ALL_FILES, listFiles } from "./fileList.ts";
import type { Place } from "./grants.ts";
import { readStart } from "./inside.ts";
import { runRipgrep } from "./ripgrep.ts";

/**
 * Holds for each run of ripgrep by itself. A content search that reaches it keeps its hits and is
 * reported as cut.
 */
const LIMIT_MS = 30_000;
/** How long a line may be: longer ones are data that nobody reads here. */
const MAX_LINE_LENGTH = 2_000;
const MAX_PATH_HITS = 50;
/** How many files are read beside each other: enough for speed, and others get their turn. */
const READERS = 16;

/**
 * `isCut` speaks of the content search only; names beyond `MAX_PATH_HITS` don't set it.
 */
interface Found {
  hits: SearchHit[];
  isCut: boolean;
}

/** Searches the texts below a folder, and the names of its files. */
export async function searchText(
  place: Place,
  request: SearchTextRequest,
  signal: AbortSignal,
): Promise<Found> {
  // An empty pattern would match every line.
  if (!request.query) return { hits: [], isCut: false };
  const [inTexts, inNames] = await Promise.all([
    searchContents(place, request, signal),
    // a name isn't replaced, and whoever asks for more of a file knows its name
    request.replacement === undefined && !request.files ? searchNames(place, request, signal) : [],
  ]);
  // An aborted run resolves like one that was cut short, so without this check partial hits would
  // pass for an answer.
  if (signal.aborted) throw new HostFailure("ABORTED", "Nobody waits for this any more.");
  return { hits: [...inNames, ...inTexts.hits], isCut: inTexts.isCut };
}

async function searchContents(place: Place, request: SearchTextRequest, signal: AbortSignal): Promise<Found> {
  // An empty `replacement` deletes the matches and still counts as one, which is why it is
  // compared with `undefined`.
  const { rootPath, replacement, files = [], perFile, total } = request;
  const enough = new AbortController();
  const hits: SearchHit[] = [];
  let ofFile: SearchHit[] = [];
  let count = 0;
  const onLine = (line: string) => {
    // Lines that were already buffered still arrive after the abort and would push the hits past
    // the total.
    if (enough.signal.aborted) return;
    const { type, data } = JSON.parse(line) as Line;
    if (type === "begin") ofFile = [];
    if (type === "match") {
      ofFile.push(toHit(join(rootPath, nameFromBytes(bytesOf(data.path))), data, replacement !== undefined));
      // Counts matches, not lines: at 119 of 120, a line with three matches is still taken whole
      // and makes 122.
      count += data.submatches.length;
    }
    // A file's hits wait for its "end", because only that says whether the file is binary. When
    // the total is reached first, they are handed over without knowing it.
    if (type === "end" || count >= total) {
      hits.push(
        ...ofFile.map((hit) => (data.binary_offset == null ? hit : { ...hit, isBinary: true as const })),
      );
      ofFile = [];
    }
    if (count >= total) enough.abort();
  };
  // Between two drives on Windows `relative` gives an absolute path, so looking for ".." alone
  // wouldn't catch that.
  const paths = files.map((file) => relative(rootPath, file));
  if (paths.some((path) => path.startsWith("..") || isAbsolute(path)))
    throw new HostFailure("EACCES", "The file lies outside of the folder.");
  // Sorting by path makes a search that is cut keep the first files in order. After "--" nothing
  // is read as an option, and "./" keeps a file called "-" from meaning the standard input.
  const { isCut } = await runRipgrep(place, {
    args: [
      "--json",
      "--crlf",
      "--sort=path",
      ...ALL_FILES,
      ...patternsOf(request),
      ...(perFile ? ["--max-count", String(perFile)] : []),
      ...(replacement === undefined ? [] : [`--replace=${toReplace(replacement, request.isRegex)}`]),
      ...howToFind(request),
      "--",
      ...(paths.length > 0 ? paths.map((path) => `./${path}`) : ["./"]),
    ],
    signal: AbortSignal.any([signal, enough.signal]),
    limitMs: LIMIT_MS,
    read: (output) => createInterface({ input: output }).on("line", onLine),
  });
  return { hits: replacement === undefined ? hits : await placeHits(place, rootPath, hits), isCut };
}

async function searchNames(
  place: Place,
  request: SearchTextRequest,
  signal: AbortSignal,
): Promise<SearchHit[]> {
  const { files } = await listFiles(place, [...ALL_FILES, ...patternsOf(request)], signal);
  if (!files) return [];
  const paths = files.split("\0");
  const names = paths.map((path) => path.slice(path.lastIndexOf("/") + 1));
  const hits: SearchHit[] = [];
  await runRipgrep(place, {
    args: ["--json", "--null-data", "--max-count", String(MAX_PATH_HITS), ...howToFind(request), "--", "-"],
    signal,
    limitMs: LIMIT_MS,
    input: names.join("\0"),
    read: (output) =>
      createInterface({ input: output }).on("line", (line) => {
        const { type, data } = JSON.parse(line) as Line;
        const path = type === "match" && paths[data.line_number - 1];
        if (!path) return;
        // The byte range is left out, since it would point into the joined names and not into a
        // file.
        const { text, column, matchText, ranges } = toHit(path, data, false);
        const file = join(request.rootPath, path);
        hits.push({ file, isDirectory: false, line: 0, column, text, matchText, matchKind: "path", ranges });
      }),
  });
  return hits.toSorted((one, other) => (one.file < other.file ? -1 : 1));
}

const howToFind = ({ query, isRegex, isCaseSensitive, isWholeWord }: SearchTextRequest) => [
  isCaseSensitive ? "--case-sensitive" : "--ignore-case",
  ...(isRegex ? [] : ["--fixed-strings"]),
  ...(isWholeWord ? ["--word-regexp"] : []),
  `--regexp=${query}`,
];

/**
 * A replacement as ripgrep reads it: there each "$" begins a group's name, which may be longer than its number; one
 * that is missing is empty.
 */
function toReplace(replacement: string, isRegex: boolean): string {
  // In `replaceAll` "$$" stands for one "$", so this writes two for each, which ripgrep turns back
  // into one.
  if (!isRegex) return replacement.replaceAll("$", "$$$$");
  // `$1o $& $$1 $x` becomes `${1}o ${0} $$1 $$x`. Without braces ripgrep would look for a group
  // called "1o".
  return replacement.replace(/\$(\d+|[$&])?/g, (_, group?: string) =>
    !group || group === "$" ? "$$" : `\${${group === "&" ? 0 : group}}`,
  );
}

/** Patterns for a search; a folder's name stands for all in it. */
function patternsOf({ include = [], exclude = [] }: SearchTextRequest): string[] {
  const globs = (sign: string, patterns: string[]) =>
    patterns
      .map((pattern) => pattern.trim().replace(/^\.\//, "").replace(/\/$/, ""))
      .filter(Boolean)
      .flatMap((pattern) => [pattern, `${pattern}/**`])
      .map((pattern) => `--glob=${sign}${pattern}`);
  // Exclusions come last because ripgrep lets the later glob win.
  return [...globs("", include), ...globs("!", exclude)];
}

/** Ripgrep's own report, of which only matches have all of this. */
interface Line {
  type: "begin" | "match" | "end" | "summary";
  data: {
    path: Words;
    lines: Words;
    line_number: number;
    /**
     * Counted in bytes to the beginning of `lines`; `start` and `end` of a submatch count from
     * there.
     */
    absolute_offset: number;
    submatches: { match: Words; replacement?: Words; start: number; end: number }[];
    binary_offset?: number | null;
  };
}

/** Words as ripgrep reports them: bytes that are no UTF-8 come in base64. */
type Words = { text: string } | { bytes: string };

const bytesOf = (words: Words) =>
  "text" in words ? Buffer.from(words.text) : Buffer.from(words.bytes, "base64");

function toHit(
  file: string,
  { lines, line_number, absolute_offset, submatches }: Line["data"],
  isReplacing: boolean,
) {
  const bytes = bytesOf(lines);
  // Bytes that aren't UTF-8 are decoded by a guessed encoding, whose label is kept so that
  // `letters` decodes the same way. UTF-8 text as long as its bytes is plain ASCII, where both
  // kinds of places agree.
  const { text: line, label } =
    "text" in lines ? { ...lines, label: "utf-8" } : (decodeText(bytes) ?? { text: "", label: "utf-8" });
  /** Places in the letters for those in the bytes. */
  const letters =
    bytes.length === line.length
      ? null
      : (at: number) => new TextDecoder(label).decode(bytes.subarray(0, at)).length;
  // In "old 😀 old" the second match has bytes 9 to 12 but letters 7 to 10. `range` serves for
  // showing, `byteRange` for changing the file.
  const matches = submatches.map(({ match, replacement, start, end }): SearchReplacement => {
    const range: TextRange = letters ? { start: letters(start), end: letters(end) } : { start, end };
    return {
      range,
      matchText: "text" in match ? match.text : line.slice(range.start, range.end),
      byteRange: { start: absolute_offset + start, end: absolute_offset + end },
      ...(isReplacing &&
        ("text" in lines
          ? { replacement: replacement && "text" in replacement ? replacement.text : "" }
          : { replacementError: OTHER_ENCODING })),
    };
  });
  // The first match's fields go onto the hit itself, its range as `column`; a line without
  // submatches gets an empty match at 0.
  const { range, ...first } = matches[0] ?? { range: { start: 0, end: 0 }, matchText: "" };
  return {
    ...first,
    file,
    isDirectory: false,
    line: line_number,
    column: range.start,
    text: line.slice(0, MAX_LINE_LENGTH).replace(/[\r\n\0]+$/, ""),
    matchKind: "content" as const,
    ranges: matches.map((match) => match.range),
    ...(isReplacing && matches.length > 1 && { replacements: matches }),
  } satisfies SearchHit;
}

const OTHER_ENCODING = "The file isn't stored as UTF-8. Open it to change it.";

/** Ripgrep reads over the mark at a file's beginning, and reads UTF-16 as if it were UTF-8. */
async function placeHits(place: Place, rootPath: string, hits: SearchHit[]): Promise<SearchHit[]> {
  const marks = new Map<string, Mark>();
  // Each file is looked at once, however many hits it has.
  const files = [...new Set(hits.map(({ file }) => file))];
  // The readers share one list. `pop` runs without a pause in between, so no two of them get the
  // same file.
  const readNext = async () => {
    for (let file = files.pop(); file; file = files.pop())
      marks.set(file, await markOf(place, relative(rootPath, file)));
  };
  await Promise.all(Array.from({ length: READERS }, readNext));
  return hits.map((hit) => {
    const mark = marks.get(hit.file);
    if (!mark) return hit;
    // Behind a UTF-8 mark, bytes 4 to 7 become 7 to 10. For UTF-16 the range is dropped, because
    // it counts the bytes of the converted text.
    const change = <Match extends Omit<SearchReplacement, "range">>({ byteRange, ...match }: Match) =>
      mark === "utf-8"
        ? { ...match, byteRange: byteRange && { start: byteRange.start + 3, end: byteRange.end + 3 } }
        : { ...match, ...("replacement" in match && { replacementError: OTHER_ENCODING }) };
    const { replacements } = hit;
    return { ...change(hit), ...(replacements && { replacements: replacements.map(change) }) } as SearchHit;
  });
}

type Mark = "utf-8" | "utf-16" | null;

async function markOf({ root, path }: Place, file: string): Promise<Mark> {
  // A file that can't be read counts as having no mark, and its hits stay as they are.
  const start = await readStart(root, join(path, file), 3).catch(() => null);
  const mark = start?.bytes.toString("hex") ?? "";
  if (mark === "efbbbf") return "utf-8";
  return mark.startsWith("fffe") || mark.startsWith("feff") ? "utf-16" : null;
}
