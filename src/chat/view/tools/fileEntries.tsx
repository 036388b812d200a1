/*
 * Builds the menu entries for two sorts of files: those named by a path, and those that are
 * stored. A named path is first joined to the work folder, and the result serves all its entries.
 * Where the file lies decides how many entries there are, since a file on another computer can
 * only be previewed here or have its path copied. The preview and edit entries are made by helpers
 * that both menus share.
 */
import { Copy, Download, ExternalLink, FilePen, FolderOpen, FolderTree, PanelRight } from "lucide-react";
import { editorFor, type FileToEdit, openEditorCopy } from "#src/opening/editorCopies.ts";
import { openFolderInSpace } from "#src/opening/localFiles.ts";
import { openOutside } from "#src/opening/openOutside.ts";
import { openStoredFile, saveStoredFile, type StoredFile } from "#src/opening/storedFiles.ts";
import { resolveTabScopeSpaceId } from "#src/opening/tabScopes.ts";
import { resolveWorkFolder } from "#src/opening/workFolder.ts";
import i18n from "#src/services/i18n.ts";
import { fileNameOf, isAbsolutePath, normalizeSlashPath } from "#src/services/paths.ts";
import { isMessagesScopeKey } from "#src/shell/conversationScopes.ts";
import { resolveSpaceExecutionControl } from "#src/spaces/runLocation.ts";
import { copyText } from "#src/ui/copy.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { openFile } from "./openFile.ts";

/** All ways to open a file that an agent named, also by its way from the folder in which it works. */
export function localFileEntries(named: string, tabScopeKey: string | null, line?: number): MenuEntry[] {
  // Without a tab scope there is no space either, and the folder is looked up with null for both.
  const spaceId = tabScopeKey ? resolveTabScopeSpaceId(tabScopeKey) : null;
  const folder = resolveWorkFolder(spaceId, tabScopeKey);
  // With the folder "/work", "src/a.ts" becomes "/work/src/a.ts". An absolute path, or any name
  // when no folder is known, isn't joined to anything.
  const path = normalizeSlashPath(isAbsolutePath(named) || !folder ? named : `${folder}/${named}`);
  // Made before the check for another computer, because both forms of the menu end with it.
  const copyPath = {
    label: i18n.t("chat:card.openFile.copyPath", "复制路径"),
    icon: <Copy />,
    onSelect: () => void copyText(path),
  };
  const preview = previewEntry(() => void openFile(path, tabScopeKey, line));
  // no program of this computer finds it
  if (isOnAnotherComputer(spaceId, tabScopeKey)) return [preview, copyPath];
  // The workspace entry needs both a folder and a tab scope; if either is missing, false stands in
  // its place in the list.
  return [
    { heading: i18n.t("chat:card.openFile.openIn", "打开方式") },
    preview,
    editEntry({ path }, fileNameOf(path), tabScopeKey),
    folder !== undefined &&
      tabScopeKey !== null && {
        label: i18n.t("chat:card.openFile.openInWorkspace", "工作空间"),
        icon: <FolderTree />,
        onSelect: () => void openFolderInSpace(folder, { spaceId, tabScopeKey }, path),
      },
    "separator",
    {
      label: i18n.t("chat:card.openFile.openWithDefault", "用系统默认应用打开"),
      icon: <ExternalLink />,
      onSelect: () => void openOutside("openPath", path),
    },
    {
      label: i18n.t("context:folder.labels.revealInFinder", "在文件管理器中显示"),
      icon: <FolderOpen />,
      onSelect: () => void openOutside("showItemInFolder", path),
    },
    copyPath,
  ];
}

/** Whether files lie on another computer: that of the agent, or of the colleague who showed it. */
const isOnAnotherComputer = (spaceId: string | null, tabScopeKey: string | null): boolean =>
  resolveSpaceExecutionControl(spaceId).isRemoteViewer ||
  (tabScopeKey !== null && isMessagesScopeKey(tabScopeKey));

/**
 * These entries act on the stored file itself, so none of them needs a path on this computer.
 */
export const storedFileEntries = (file: StoredFile, tabScopeKey: string | null): MenuEntry[] => [
  previewEntry(() => openStoredFile(file, tabScopeKey)),
  editEntry(file, file.name, tabScopeKey),
  {
    label: i18n.t("chat:preview.download", "下载"),
    icon: <Download />,
    onSelect: () => void saveStoredFile(file),
  },
];

const previewEntry = (onSelect: () => void): MenuEntry => ({
  label: i18n.t("chat:card.openFile.previewInWorkbench", "在此预览"),
  icon: <PanelRight />,
  onSelect,
});

/** The menu's entry to edit a file; nothing for one that none of Norvane's editors understands. */
function editEntry(file: FileToEdit, name: string, tabScopeKey: string | null): MenuEntry {
  // The editor is chosen by the file's name alone. When there is none, that empty result is
  // returned as the entry itself, so a caller can put it in the list without a check.
  const editor = editorFor(name);
  const spaceId = tabScopeKey ? resolveTabScopeSpaceId(tabScopeKey) : null;
  return (
    editor && {
      label: editor.label(),
      icon: <FilePen />,
      onSelect: () => void openEditorCopy(file, { spaceId, tabScopeKey }),
    }
  );
}
