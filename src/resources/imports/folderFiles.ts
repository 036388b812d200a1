/**
 * Sorts the files of a chosen folder into those to import and those to skip, each with one reason.
 * The first rule that applies gives the reason, from nesting through emptiness, size and type to
 * duplicate names.
 */
export type SkipReason = "nested" | "empty" | "too_large" | "unsupported_type" | "duplicate";

export interface FolderPartition {
  folderName: string;
  accepted: { file: File; fileName: string }[];
  skipped: { fileName: string; reason: SkipReason }[];
}

interface FolderRules {
  maxBytes?: number;
  /** Of a file's name. */
  isSupported?: (fileName: string) => boolean;
}

/** Which files of a chosen folder go into one here. Those of its own folders stay away; dropped folders keep theirs. */
export function partitionFolderFiles(
  files: readonly File[],
  { maxBytes = Number.POSITIVE_INFINITY, isSupported = (name) => !name.startsWith(".") }: FolderRules = {},
): FolderPartition {
  const partition: FolderPartition = { folderName: "Folder", accepted: [], skipped: [] };
  const names = new Set<string>();
  for (const file of files) {
    // "Photos/a.jpg" has two steps and lies directly in the folder; "Photos/trip/b.jpg" has three
    // and is nested. A file without a relative path goes by its own name.
    const steps = file.webkitRelativePath.split(/[/\\]/).filter(Boolean);
    if (partition.folderName === "Folder" && steps.length > 1) partition.folderName = steps[0]!;
    const fileName = steps.length > 1 ? steps.at(-1)! : file.name;
    const skip = (reason: SkipReason, name = fileName) => partition.skipped.push({ fileName: name, reason });
    if (steps.length > 2) skip("nested", file.webkitRelativePath);
    else if (file.size === 0) skip("empty");
    else if (file.size > maxBytes) skip("too_large");
    else if (!isSupported(fileName)) skip("unsupported_type");
    else if (names.has(fileName.toLowerCase())) skip("duplicate");
    else {
      // Only accepted names are remembered, so an empty "a.txt" doesn't turn a later "A.txt" into
      // a duplicate.
      names.add(fileName.toLowerCase());
      partition.accepted.push({ file, fileName });
    }
  }
  return partition;
}
