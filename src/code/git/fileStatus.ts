import type { StatusEntries } from "#protocol/host/git.ts";

export type StatusEntry = StatusEntries[string];

/** What a mark says of a file. "?": git doesn't know it yet; "U": it has a conflict. */
export type StatusLetter = string;

/** A change as lists show it. */
interface ListedChange {
  status: StatusLetter;
  /** Whether this is no file, but another repository within this one. */
  isRepository?: boolean;
}

export const canBeEdited = ({ status, isRepository }: ListedChange) => status !== "D" && !isRepository;

/** Nothing is staged that a conflict could go back to, and other repositories hold work of their own. */
export const canBeDiscarded = ({ status, isRepository }: ListedChange) => status !== "U" && !isRepository;

const UNMERGED = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);

const isGiven = (letter: string | undefined) => letter !== undefined && letter !== "" && letter !== " ";

export const isUntracked = ({ x, y }: StatusEntry) => x === "?" && y === "?";

export const isUnmerged = ({ x, y }: StatusEntry) => UNMERGED.has(`${x}${y}`);

/** Whether something of a file goes into the next commit. */
export const isStaged = (entry: StatusEntry) => isGiven(entry.x) && !isUntracked(entry) && !isUnmerged(entry);

/** Whether something of a file doesn't go into the next commit. */
export const isUnstaged = (entry: StatusEntry) =>
  isUntracked(entry) || (isGiven(entry.y) && !isUnmerged(entry));

/**
 * What became of a file as it lies in its folder now. Of a conflict git also says who added or deleted it, which would
 * hide it.
 */
export const folderLetter = (entry: StatusEntry): StatusLetter =>
  isUnmerged(entry) ? "U" : (isGiven(entry.y) ? entry.y : entry.x) || "?";

/** What becomes of a file in the next commit. */
export const indexLetter = (entry: StatusEntry): StatusLetter =>
  isGiven(entry.x) && !isUnmerged(entry) ? entry.x : folderLetter(entry);
