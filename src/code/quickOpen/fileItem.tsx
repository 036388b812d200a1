/*
 * Shows one found file as a row with its icon, name and folder, marking the query in name and
 * folder separately.
 */
import { FileIcon } from "#src/files/fileIcon.tsx";
import { CommandItem } from "#src/ui/command.tsx";
import { childOf } from "../tree/treeRows.ts";
import { Marked } from "./marked.tsx";
import { matchQuickOpenRanges } from "./match.ts";

export interface FileItemProps {
  rootPath: string;
  /** The file's path below the root. */
  file: string;
  query: string;
  /**
   * Gets the path that childOf makes of root and file, not `file` itself.
   */
  onSelect: (path: string) => void;
}

/** A file that was found by its name. */
export function FileItem({ rootPath, file, query, onSelect }: FileItemProps) {
  const end = file.lastIndexOf("/");
  // Right below the root `end` is -1: the name is then the whole text, and Math.max keeps the
  // folder empty where slice(0, -1) would return nearly all of it.
  const [name, folder] = [file.slice(end + 1), file.slice(0, Math.max(0, end))];
  return (
    <CommandItem value={file} title={file} onSelect={() => onSelect(childOf(rootPath, file))}>
      <span className="flex shrink-0 text-muted">
        <FileIcon name={name} />
      </span>
      <span className="max-w-full shrink-0 truncate">
        <Marked text={name} ranges={matchQuickOpenRanges(name, query)} />
      </span>
      <span className="min-w-0 truncate text-sm text-muted">
        <Marked text={folder} ranges={matchQuickOpenRanges(folder, query, { fuzzy: false })} />
      </span>
    </CommandItem>
  );
}
