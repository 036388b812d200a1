/*
 * Provides the heading of a card about a file, its button for opening the file, and two tests on
 * the path that help to display its text. The heading and the button take the same props and both
 * open the file through openFile, at the first shown line if one is known. A right click on the
 * name opens the menu built by localFileEntries.
 */
import { FileCode, PanelRight } from "lucide-react";
import { type MouseEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries } from "#src/ui/menuEntries.tsx";
import { localFileEntries } from "./fileEntries.tsx";
import { nameOfFile } from "./fileName.ts";
import { openFile } from "./openFile.ts";

export interface FileCardHeaderProps {
  path: string;
  /** The first and last line that are shown. */
  lines?: readonly [number, number] | undefined;
  /** Where the file opens. */
  tabScopeKey: string | null;
}

/** Names the file whose lines a card shows, and leads to it. */
export function FileCardHeader({ path, lines: [first, last] = [0, 0], tabScopeKey }: FileCardHeaderProps) {
  // The place of the menu is also its switch: null means closed.
  const [menu, setMenu] = useState<{ x: number; y: number } | null>(null);
  // Without lines the default pair makes first 0, which is passed on as undefined and not as a
  // line.
  const open = () => void openFile(path, tabScopeKey, first || undefined);
  const openMenu = (event: MouseEvent) => {
    // Keeps the browser's own context menu from covering this one.
    event.preventDefault();
    setMenu({ x: event.clientX, y: event.clientY });
  };
  // Lines [3, 7] show as "L3–7" and [3, 3] as "L3"; a first line of 0 shows no range.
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
        {nameOfFile(path)}
      </button>
      {first > 0 && (
        <span className="text-faint tabular-nums">{first < last ? `L${first}–${last}` : `L${first}`}</span>
      )}
      <ContextMenu open={menu !== null} anchorPosition={menu} onClose={() => setMenu(null)}>
        {menu && <ContextMenuEntries entries={localFileEntries(path, tabScopeKey, first || undefined)} />}
      </ContextMenu>
    </>
  );
}

export function OpenFileButton({ path, lines, tabScopeKey }: FileCardHeaderProps) {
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

/** Whether each line of a file is a paragraph, which nobody reads sideways. */
export const isProse = (path: string): boolean => /\.(md|markdown|mdx|txt|rst|adoc)$/i.test(path);
