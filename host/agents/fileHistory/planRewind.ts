import { join } from "node:path";
import type { LeftReason, RewindFile } from "#protocol/agent/timeline.ts";
import { planTakeBack, standingSteps } from "#protocol/takeBack.ts";
import { blobOf, isSameFile, type Kept } from "../../checkpoints/contents.ts";
import { contentOf, movesIn } from "./movedFiles.ts";
import type { FileStep, StepChange } from "./steps.ts";
import { takeOut } from "./takeOut.ts";

/** What going back does to one file. */
export interface PlannedFile {
  folder: string;
  /** The file's path relative to the folder, with "/". */
  path: string;
  /** The file as it is now. */
  now: Kept | null;
  to: Kept | null;
  /** The text of `to`, where it is none that the file has had: others have written in it, too. */
  text?: string;
  /** Whether what others have written in the file stays in it, also what isn't saved yet. */
  isPartly?: boolean;
  /** Why the file stays as it is. */
  reason?: LeftReason;
  /** Whether nobody knows if the agent or the person has changed the file. */
  mayBeOwn?: true;
}

export interface FilesNow {
  /** The file at a whole path, as it is now. */
  now(file: string): Kept | null;
  isKept(folder: string, blob: string): boolean;
  /** The text of a content, as far as it is one and is at hand. */
  textOf(folder: string, blob: string): string | undefined;
  /** Whether the folder still counts. */
  isOpen(folder: string): boolean;
  /** Whether an editor has words of a file that aren't saved. */
  isUnsaved(file: string): boolean;
  /** The file's text as that editor has it, as far as it is known. */
  unsavedText(file: string): string | undefined;
  /** Whether the person wants a file to stay. */
  isLeftOut(file: string): boolean;
}

/**
 * What becomes of the files that these steps changed, given in their order: each goes back to before the first of them
 * when it is exactly as one of them left it. Where others have written in other lines of it, the steps' lines alone go
 * back. What is already so isn't named.
 */
export function planRewind(steps: readonly FileStep[], files: FilesNow): PlannedFile[] {
  return [...Map.groupBy(steps, ({ folder }) => folder)].flatMap(([folder, own]) => {
    const byPath = [
      ...Map.groupBy(
        own.flatMap((step) => step.changes),
        ({ path }) => path,
      ),
    ];
    const planned = keepContents(
      byPath.flatMap(([path, changes]) => planFile(folder, path, changes, files)),
      new Set(byPath.flatMap(([, changes]) => foundContents(changes))),
    );
    // nobody knows which files: so the folder is named
    const isUnknown = own.some((step) => step.isUnknown);
    const unknown: PlannedFile = { folder, path: "", now: null, to: null, reason: "not_kept" };
    return isUnknown ? [...planned, unknown] : planned;
  });
}

/** What somebody else had written between the agent's steps. */
const foundContents = (changes: readonly StepChange[]) =>
  changes.flatMap(({ before }, at) =>
    at > 0 && !isSameFile(changes[at - 1]!.after, before) ? (contentOf(before) ?? []) : [],
  );

/**
 * Keeps contents from being lost. What an agent has only moved leaves its new place when it comes again at the old one:
 * else it would be nowhere. Nor does what the agent had `found`, and which no file was before.
 */
function keepContents(planned: readonly PlannedFile[], found: ReadonlySet<string>): PlannedFile[] {
  const origins = Map.groupBy(
    planned.filter(({ to }) => to !== null),
    ({ to }) => contentOf(to),
  );
  return planned.map((file) => {
    const content = file.reason ? undefined : contentOf(file.now);
    const places = (content && origins.get(content)) || [];
    if (!content || places.some(({ reason }) => !reason)) return file;
    if (places.length === 0) return found.has(content) ? { ...file, reason: "changed_between" } : file;
    const isWished = places.every(({ reason }) => reason === "left_out");
    return { ...file, reason: isWished ? "left_out" : "place_taken" };
  });
}

function planFile(
  folder: string,
  path: string,
  changes: readonly StepChange[],
  files: FilesNow,
): PlannedFile[] {
  const file = join(folder, path);
  const now = files.now(file);
  const to = changes[0]!.before;
  const stays = (reason: LeftReason): PlannedFile[] => [{ folder, path, now, to, reason }];
  const fixed = changes.find(({ reason }) => reason)?.reason;
  if (!files.isOpen(folder)) return stays("not_allowed");
  if (fixed) return stays(fixed);
  const standing = standingSteps(changes, now, isSameFile);
  const textOf = (kept: Kept | null) => (kept ? files.textOf(folder, kept.blob) : undefined);
  // a file that has gone may come back below unsaved words
  const isUnsaved = now !== null && files.isUnsaved(file);
  if (isUnsaved && takeOutAll(standing, files.unsavedText(file), textOf) === undefined)
    return stays("changed_since");
  if (isSameFile(now, to)) return [];
  const planned = planTakeBack(standing, now, isSameFile);
  const text = "reason" in planned ? takeOutAll(standing, textOf(now), textOf) : undefined;
  if ("reason" in planned && text === undefined) return stays(planned.reason);
  const mixed = now && text !== undefined && { to: { ...now, blob: blobOf(text) }, text };
  if (to && !mixed && !files.isKept(folder, to.blob)) return stays("not_kept");
  if (files.isLeftOut(file)) return stays("left_out");
  const mayBeOwn = standing.some((change) => change.mayBeOwn);
  const isPartly = text !== undefined || isUnsaved;
  return [{ folder, path, now, to, ...mixed, ...(isPartly && { isPartly }), ...(mayBeOwn && { mayBeOwn }) }];
}

/** Takes the steps' lines out of a text in which others have written, too, the last ones first. */
function takeOutAll(
  changes: readonly StepChange[],
  now: string | undefined,
  textOf: (kept: Kept | null) => string | undefined,
): string | undefined {
  let text = now;
  for (let end = changes.length; end > 0;) {
    let start = end - 1;
    while (start > 0 && isSameFile(changes[start - 1]!.after, changes[start]!.before)) start--;
    const [before, after] = [textOf(changes[start]!.before), textOf(changes[end - 1]!.after)];
    if (text === undefined || before === undefined || after === undefined) return undefined;
    text = takeOut({ before, after }, text);
    end = start;
  }
  return text;
}

/** Files that only move back: where they come from, by where they go. Both are whole paths. */
export function movesBack(planned: readonly PlannedFile[]): ReadonlyMap<string, string> {
  const inFolder = ([folder, own]: [string, PlannedFile[]]) => {
    const changes = own.map(({ now, to, ...file }) => ({ ...file, before: now, after: to }));
    return [...movesIn(changes)].map((move) => move.map((path) => join(folder, path)) as [string, string]);
  };
  return new Map([...Map.groupBy(planned, ({ folder }) => folder)].flatMap(inFolder));
}

/** The plan of a way back as its dialog names it: a file that moves back is one entry. */
export function describePlan(planned: readonly PlannedFile[]): RewindFile[] {
  const moves = movesBack(planned);
  const left = new Set(moves.values());
  return planned.flatMap(({ folder, path: name, now, to, isPartly, reason, mayBeOwn }): RewindFile[] => {
    const path = join(folder, name);
    const from = moves.get(path);
    if (left.has(path)) return [];
    return [
      {
        folder,
        path,
        change: to === null ? "removed" : now === null ? "created" : "restored",
        ...(from && { from }),
        ...(reason && { reason }),
        ...(mayBeOwn && { mayBeOwn }),
        ...(isPartly && !reason && { isPartly }),
      },
    ];
  });
}
