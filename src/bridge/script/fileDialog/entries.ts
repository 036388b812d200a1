/*
 * Decides what the dialog lists, completes names for saving and words file sizes. Listing and
 * completing share matches(), so a name counts as fitting the type in both or in neither.
 */
import type { FolderEntry } from "#protocol/host/fileDialog.ts";
import type { FileFilter } from "#protocol/host/files.ts";
import { language } from "./texts.ts";

export type DialogKind = "save" | "file" | "folder";

/** What the list shows: folders first, each group by name as people count ("2" before "10"). */
export function visibleEntries(
  entries: FolderEntry[],
  { filter, showHidden }: { filter: FileFilter | undefined; showHidden: boolean },
): FolderEntry[] {
  return entries
    .filter((entry) => (showHidden || !entry.hidden) && (entry.isFolder || matches(entry, filter)))
    .sort(
      (one, other) =>
        Number(other.isFolder) - Number(one.isFolder) ||
        one.name.localeCompare(other.name, language(), { numeric: true, sensitivity: "base" }),
    );
}

/** The name to save under: with the type's ending when it has none that fits. */
export function completeName(name: string, filter: FileFilter | undefined): string {
  // The first real ending is the one added; a type with "*" alone has none, and the name stays as
  // typed.
  const extension = filter?.extensions.find((candidate) => candidate !== "*");
  return !extension || matches({ name }, filter) ? name : `${name}.${extension}`;
}

function matches({ name }: { name: string }, filter: FileFilter | undefined): boolean {
  if (!filter || filter.extensions.includes("*")) return true;
  // The dot is part of the comparison: "mytxt" doesn't fit "txt", while "a.TXT" does.
  return filter.extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
}

const UNITS = ["B", "KB", "MB", "GB", "TB"];

export function describeSize(bytes: number, language: string): string {
  // Counts in thousands: 1,234,567 has a logarithm of about 6.09, a third of it rounds down to 2,
  // so MB. Zero is raised to 1 because its logarithm is infinite, and sizes beyond the last unit
  // stay in TB.
  const step = Math.min(Math.floor(Math.log10(Math.max(bytes, 1)) / 3), UNITS.length - 1);
  const amount = bytes / 1000 ** step;
  // One decimal below 10, none above or for bytes: 1.23 MB shows as 1.2, 12.3 MB as 12.
  return `${amount.toLocaleString(language, { maximumFractionDigits: amount < 10 && step > 0 ? 1 : 0 })} ${UNITS[step]}`;
}
