/*
 * Provides a file's heading with a fixed context menu, a button that previews the file, and a way
 * to get a language from its extension. A click on the name, the menu's first entry and the button
 * all lead to openFile with the tab scope and the first shown line. The other entries hand the
 * path, just as it was given, to the host program or the clipboard.
 */
import { Copy, ExternalLink, FileCode, FolderOpen, PanelRight } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { IconButton } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { copyText } from "#src/ui/copy.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { openFile } from "./openFile.ts";

/**
 * Heading and button share these props. Leaving out the lines means that no range is known.
 */
export interface FileTitleProps {
  path: string;
  /** The first and last line that are shown. */
  lines?: readonly [number, number] | undefined;
  /** Where the file opens. */
  tabScopeKey: string | null;
}

/** Names the file whose lines a card shows, and leads to it. */
export function FileTitle({ path, lines: [first, last] = [0, 0], tabScopeKey }: FileTitleProps) {
  const { t } = useTranslation("chat");
  // Holds where the menu was asked for; null keeps it closed, and onClose sets it back to null.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // A first line of 0 stands for "no lines given", so it becomes undefined before it reaches
  // openFile.
  const open = () => void openFile(path, tabScopeKey, first || undefined);
  const openMenu = (event: MouseEvent) => {
    // Without this the browser would show its own context menu as well.
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY });
  };
  return (
    <>
      <FileCode size={16} aria-hidden className="shrink-0 text-faint" />
      <button
        type="button"
        title={path}
        onClick={open}
        onContextMenu={openMenu}
        className="truncate font-semibold text-foreground hover:underline"
      >
        {fileNameOf(path) || path}
      </button>
      {first > 0 && (
        <span className="text-faint tabular-nums">{first < last ? `L${first}–${last}` : `L${first}`}</span>
      )}
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        <ContextMenuEntries
          entries={[
            {
              label: t("card.openFile.previewInWorkbench", "在此预览"),
              icon: <PanelRight />,
              onSelect: open,
            },
            {
              label: t("card.openFile.openWithDefault", "用系统默认应用打开"),
              icon: <ExternalLink />,
              // Does nothing where there is no host or the host lacks this method.
              onSelect: () => void norvane()?.openPath?.(path),
            },
            {
              label: t("context:folder.labels.revealInFinder", "在文件管理器中显示"),
              icon: <FolderOpen />,
              // Depends on the host in the same way as the entry above.
              onSelect: () => void norvane()?.showItemInFolder?.(path),
            },
            {
              label: t("card.openFile.copyPath", "复制路径"),
              icon: <Copy />,
              onSelect: () => void copyText(path),
            },
          ]}
        />
      </ContextMenu>
    </>
  );
}

/**
 * Passes on the first line without the heading's default, so missing lines reach openFile as
 * undefined.
 */
export function OpenFileButton({ path, lines, tabScopeKey }: FileTitleProps) {
  const { t } = useTranslation("chat");
  return (
    <IconButton
      size="small"
      label={t("card.openFile.previewInWorkbench", "在此预览")}
      onClick={() => void openFile(path, tabScopeKey, lines?.[0])}
    >
      <PanelRight size={14} />
    </IconButton>
  );
}

/** What the colours of code go by. */
export const languageOf = (path: string): string | undefined => /\.(\w+)$/.exec(path)?.[1];
