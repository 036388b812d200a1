import type { RemoteEntry } from "#protocol/api/folderQuery.ts";

/** What is known of a folder on another device. */
export interface RemoteFolder {
  entries?: readonly RemoteEntry[] | undefined;
  error?: unknown;
}

export interface RemoteEntryRow {
  kind: "entry";
  entry: RemoteEntry;
  /** How deep the entry lies; 0 in the root. */
  depth: number;
  isExpanded: boolean;
  isLoading: boolean;
}

export type RemoteRow =
  | RemoteEntryRow
  /** What is said in place of what a folder holds. */
  | { kind: "note"; depth: number; directory: string; note: "empty" | "loading" | { error: unknown } };

/** What shows of a tree, from top to bottom. Paths stay as the other device writes them. */
export function remoteRows(
  directory: string,
  expanded: ReadonlySet<string>,
  find: (directory: string) => RemoteFolder | undefined,
  depth = 0,
): RemoteRow[] {
  const { entries, error } = find(directory) ?? {};
  if (error) return [{ kind: "note", depth, directory, note: { error } }];
  if (!entries) return [{ kind: "note", depth, directory, note: "loading" }];
  if (entries.length === 0) return [{ kind: "note", depth, directory, note: "empty" }];
  return entries.flatMap((entry): RemoteRow[] => {
    const isExpanded = entry.isDirectory && expanded.has(entry.path);
    const { entries: below, error: failure } = (isExpanded && find(entry.path)) || {};
    const row: RemoteRow = {
      kind: "entry",
      entry,
      depth,
      isExpanded,
      isLoading: isExpanded && !below && !failure,
    };
    return isExpanded ? [row, ...remoteRows(entry.path, expanded, find, depth + 1)] : [row];
  });
}
