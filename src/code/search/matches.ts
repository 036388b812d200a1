import type { ReplaceEdit, SearchHit, TextRange } from "#protocol/host/files.ts";
import { pathBelow } from "#src/services/paths.ts";

/** One match as it shows. Of a line with several ones, each has its own where it may be replaced. */
export type SearchMatch = Omit<SearchHit, "file" | "isDirectory" | "replacements">;

export interface SearchFileGroup {
  file: string;
  relativePath: string;
  matches: readonly SearchMatch[];
  /** Whether the search stopped here after so many, and there may be more. */
  mayHaveMore: boolean;
}

export function groupSearchMatches(
  rootPath: string,
  hits: readonly SearchHit[],
  perFile?: number,
): SearchFileGroup[] {
  const byFile = Map.groupBy(
    hits.filter(({ isDirectory }) => !isDirectory),
    ({ file }) => file,
  );
  return [...byFile].map(([file, own]) => {
    const matches = own.flatMap(matchesOf);
    return {
      file,
      relativePath: pathBelow(rootPath, file) ?? file,
      matches,
      mayHaveMore: perFile !== undefined && matches.length >= perFile,
    };
  });
}

function matchesOf({ replacements, ...hit }: SearchHit): SearchMatch[] {
  if (!replacements?.length) return [hit];
  const { line, text, matchKind, isBinary } = hit;
  return replacements.map(({ range, ...replaced }) => ({
    line,
    text,
    matchKind,
    ...(isBinary && { isBinary }),
    column: range.start,
    ranges: [range],
    ...replaced,
  }));
}

export const isPathMatch = ({ matchKind }: SearchMatch): boolean => matchKind === "path";

export const countMatches = ({ matches }: Pick<SearchFileGroup, "matches">): number =>
  matches.reduce((sum, match) => sum + (isPathMatch(match) ? 0 : match.ranges.length || 1), 0);

export const hasInvalidPreview = ({ matches }: Pick<SearchFileGroup, "matches">): boolean =>
  matches.some(({ replacementError }) => replacementError !== undefined);

/** What the host needs to replace the matches of a file. */
export const editsOf = ({ file, matches }: Pick<SearchFileGroup, "file" | "matches">): ReplaceEdit[] =>
  matches.flatMap(({ matchText, replacement, replacementError, byteRange }) =>
    replacement === undefined || replacementError !== undefined || !byteRange
      ? []
      : { file, expectedText: matchText, replacement, byteRange },
  );

/** More would be no longer a change that somebody has looked at. */
export const MOST_EDITS = 5_000;

export type ReplaceObstacle = "truncated" | "tooMany" | "invalidPreview" | "busy" | "noPreview";

export interface ReplaceState {
  count: number;
  isTruncated: boolean;
  hasInvalidPreview: boolean;
  isBusy: boolean;
}

/** Why a button can't replace now; nothing when it can. */
export function replaceActionState(state: ReplaceState): ReplaceObstacle | undefined {
  if (state.isTruncated) return "truncated";
  if (state.count > MOST_EDITS) return "tooMany";
  if (state.hasInvalidPreview) return "invalidPreview";
  if (state.isBusy) return "busy";
  return state.count === 0 ? "noPreview" : undefined;
}

/** A line as it would read after the replacement. */
export interface ReplacementPreview {
  before: string;
  matched: string;
  replacement: string;
  after: string;
}

export function previewOf({
  text,
  ranges,
  replacement,
  replacementError,
}: SearchMatch): ReplacementPreview | undefined {
  const range: TextRange | undefined = ranges[0];
  if (!range || replacement === undefined || replacementError !== undefined) return undefined;
  return {
    before: text.slice(0, range.start),
    matched: text.slice(range.start, range.end),
    replacement: replacement || "∅",
    after: text.slice(range.end),
  };
}
