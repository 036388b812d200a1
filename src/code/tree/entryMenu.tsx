/*
 * Puts together the menu for one file or folder of a tree, as data that another component draws.
 * The hook takes the owner's callbacks and gives back a function, which the tree calls with the
 * entry whose menu is open. Copying and opening outside are started here; the other actions are
 * handed to the callbacks, so this code keeps no state of its own.
 */
import {
  ClipboardPaste,
  Copy,
  ExternalLink,
  Eye,
  FilePlus,
  FolderOpen,
  FolderPlus,
  PencilLine,
  Scissors,
  Trash2,
} from "lucide-react";
import { useTranslation } from "react-i18next";
import type { DirectoryEntry } from "#protocol/host/files.ts";
import { openOutside } from "#src/opening/openOutside.ts";
import { copyText } from "#src/ui/copy.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import type { Creation } from "./treeRows.ts";

export interface EntryMenuOptions {
  onPreview: ((entry: DirectoryEntry) => void) | undefined;
  onCreate: (mode: Creation["mode"], directory: string) => void;
  onRename: (entry: DirectoryEntry) => void;
  onDelete: (entry: DirectoryEntry) => void;
  onCut: (entry: DirectoryEntry) => void;
  onPaste: (directory: string) => void;
  /**
   * Asked while the menu is put together, so a folder that can't take the cut entry shows no item
   * for pasting.
   */
  canPasteInto: (directory: string) => boolean;
  /** The folder that the whole tree shows: it keeps its name and place. */
  isRoot: (entry: DirectoryEntry) => boolean;
}

/** What can be done with a file or folder of a tree. */
export function useEntryMenu(options: EntryMenuOptions): (entry: DirectoryEntry) => MenuEntry[] {
  const { t } = useTranslation("context");
  const { onPreview, onCreate, onRename, onDelete, onCut, onPaste, canPasteInto, isRoot } = options;
  return (entry) => {
    const { path, name, isDirectory } = entry;
    // An item that doesn't fit leaves false or undefined in its place, and the separators stay
    // whatever is left out. For the root, cut, rename and delete drop out, while creating and
    // copying remain.
    return [
      !isDirectory &&
        onPreview && {
          label: t("folder.labels.previewInWorkbench", "在工作台中预览"),
          icon: <Eye />,
          onSelect: () => onPreview(entry),
        },
      !isDirectory && {
        label: t("folder.labels.openWithDefault", "用默认应用打开"),
        icon: <ExternalLink />,
        // The void says that nobody waits for the promise: the handler ends at once.
        onSelect: () => void openOutside("openPath", path),
      },
      {
        label: t("folder.labels.revealInFinder", "在文件管理器中显示"),
        icon: <FolderOpen />,
        onSelect: () => void openOutside("showItemInFolder", path),
      },
      isDirectory && {
        label: t("fileOps.newFile", "新建文件"),
        icon: <FilePlus />,
        // The entry's own path is the directory here, so the new file lands inside the folder and
        // not beside it.
        onSelect: () => onCreate("file", path),
      },
      isDirectory && {
        label: t("fileOps.newFolder", "新建文件夹"),
        icon: <FolderPlus />,
        onSelect: () => onCreate("folder", path),
      },
      "separator",
      {
        label: t("folder.labels.copyPath", "复制路径"),
        icon: <Copy />,
        onSelect: () => void copyText(path),
      },
      {
        label: t("folder.labels.copyName", "复制名称"),
        onSelect: () => void copyText(name),
      },
      "separator",
      !isRoot(entry) && {
        label: t("folder.labels.cut", "剪切"),
        icon: <Scissors />,
        shortcut: "Mod+X",
        onSelect: () => onCut(entry),
      },
      canPasteInto(path) &&
        isDirectory && {
          label: t("folder.labels.paste", "粘贴"),
          icon: <ClipboardPaste />,
          shortcut: "Mod+V",
          onSelect: () => onPaste(path),
        },
      !isRoot(entry) && {
        label: t("folder.labels.rename", "重命名"),
        icon: <PencilLine />,
        shortcut: "F2",
        onSelect: () => onRename(entry),
      },
      !isRoot(entry) && {
        label: t("folder.labels.delete", "删除"),
        icon: <Trash2 />,
        shortcut: "Delete",
        danger: true,
        onSelect: () => onDelete(entry),
      },
    ];
  };
}
