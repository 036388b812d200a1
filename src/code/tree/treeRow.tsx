import { ChevronDown, ChevronRight, Folder, FolderOpen } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import type { DirectoryEntry } from "#protocol/host/files.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";

const STEP_PX = 12;

/** Where the column for signs begins. */
export const indentOf = (depth: number) => 4 + depth * STEP_PX;

export interface FolderTreeRowProps extends Omit<ComponentProps<"div">, "children"> {
  entry: DirectoryEntry;
  depth: number;
  isExpanded: boolean;
  isLoading: boolean;
  /** The keyboard's place, and what the person pressed last. */
  isSelected: boolean;
  /** Whether letting go of what is dragged would put it here. */
  isDropTarget: boolean;
  /** Whether the entry is being dragged, or was cut to be pasted elsewhere. */
  isMoving: boolean;
  /** What stands at the end: a letter, a dot. */
  trailing?: ReactNode;
  /** A class for the colour of the name. */
  tone?: string | undefined;
}

/** A file or folder in a tree. */
export function FolderTreeRow({
  entry,
  depth,
  isExpanded,
  isLoading,
  isSelected,
  isDropTarget,
  isMoving,
  trailing,
  tone,
  ...rest
}: FolderTreeRowProps) {
  const { isDirectory } = entry;
  const name = withoutHiddenLetters(entry.name);
  return (
    // oxlint-disable-next-line jsx-a11y/interactive-supports-focus -- the tree has the focus and names this row as its place
    <div
      {...rest}
      role="treeitem"
      aria-level={depth + 1}
      aria-expanded={isDirectory ? isExpanded : undefined}
      aria-selected={isSelected}
      title={name}
      style={{ paddingLeft: indentOf(depth) }}
      className={cx(
        "flex h-6 items-center gap-1 rounded-control pr-2 select-none",
        isSelected
          ? "bg-selected outline-2 -outline-offset-2 outline-transparent group-focus-visible/tree:outline-ring"
          : "hover:bg-hover",
        isDropTarget && "ring-2 ring-line-strong ring-inset",
        isMoving && "opacity-40",
      )}
    >
      <span className="flex size-4 shrink-0 items-center justify-center text-muted">
        {isDirectory && (isLoading ? <Spinner size={12} /> : <Chevron isExpanded={isExpanded} />)}
      </span>
      <EntryIcon name={name} isDirectory={isDirectory} isExpanded={isExpanded} />
      <span className={cx("ml-0.5 w-0 min-w-24 flex-1 truncate", tone)}>{name}</span>
      {trailing}
    </div>
  );
}

const Chevron = ({ isExpanded }: { isExpanded: boolean }) =>
  isExpanded ? <ChevronDown size={14} aria-hidden /> : <ChevronRight size={14} aria-hidden />;

interface EntryIconProps {
  name: string;
  isDirectory: boolean;
  isExpanded?: boolean;
}

export function EntryIcon({ name, isDirectory, isExpanded = false }: EntryIconProps) {
  const OfFolder = isExpanded ? FolderOpen : Folder;
  return (
    <span className="flex shrink-0 text-muted">
      {isDirectory ? <OfFolder size={16} aria-hidden /> : <FileIcon name={name} />}
    </span>
  );
}
