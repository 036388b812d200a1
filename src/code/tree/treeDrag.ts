import { type DragEvent, useRef, useState } from "react";
import type { DirectoryEntry } from "#protocol/host/files.ts";
import { writeContextDragData } from "#src/chat/runtime/dragData.ts";
import { createLogger } from "#src/services/log.ts";
import { canMoveInto } from "./treeRows.ts";

const log = createLogger("FolderTree");

/**
 * Rows of a tree can be dragged into its folders, and out of it: to a composer as a reference, to a terminal as a path.
 */
export function useFolderTreeDragDrop(rootPath: string, onMove: (path: string, directory: string) => void) {
  const source = useRef<string | null>(null);
  const [dragged, setDragged] = useState<string | null>(null);
  const [target, setTarget] = useState<string | null>(null);
  const end = () => {
    source.current = null;
    setDragged(null);
    setTarget(null);
  };

  const into = (directory: string) => ({
    onDragOver(event: DragEvent) {
      if (!source.current || !canMoveInto(source.current, directory)) return;
      event.preventDefault();
      event.stopPropagation();
      event.dataTransfer.dropEffect = "move";
      setTarget(directory);
    },
    onDragLeave(event: DragEvent) {
      event.stopPropagation();
      setTarget((before) => (before === directory ? null : before));
    },
    onDrop(event: DragEvent) {
      const path = source.current;
      // what comes from elsewhere is for whoever stands around the tree
      if (!path) return;
      event.preventDefault();
      event.stopPropagation();
      end();
      if (canMoveInto(path, directory)) onMove(path, directory);
      else log.warn("drop on directory rejected", path, directory);
    },
  });
  return {
    dragged,
    /** The folder that would take what is dragged. */
    target,
    of: ({ path, name, isDirectory }: DirectoryEntry) => ({
      draggable: true,
      onDragStart(event: DragEvent) {
        source.current = path;
        event.dataTransfer.effectAllowed = "copyMove";
        event.dataTransfer.setData("text/plain", path);
        const type = isDirectory ? "folder" : "code_file";
        writeContextDragData(event.dataTransfer, {
          id: `${type}:${path}`,
          type,
          resourceId: path,
          label: name,
        });
        // drawn pale at once, the picture under the pointer would be pale as well
        requestAnimationFrame(() => source.current === path && setDragged(path));
      },
      onDragEnd: end,
      ...(isDirectory && into(path)),
    }),
    ofRoot: into(rootPath),
  };
}
