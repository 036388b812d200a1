import { useTranslation } from "react-i18next";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";
import { useDeck } from "../../store/deckScope.tsx";
import { editInStep } from "../../store/editInStep.ts";
import { buildCanvasContextMenuItems, type CanvasMenuItem } from "./contextMenuItems.ts";
import { useCanvasSelectionActions } from "./selectionActions.ts";

export interface CanvasMenuState {
  visible: boolean;
  /** The menu's place in the window. */
  x: number;
  y: number;
}

export interface CanvasContextMenuProps {
  state: CanvasMenuState;
  onClose: () => void;
  /** The system's clipboard hears of it, and is asked whether it has something newer. */
  onCopy: (how: "copy" | "cut") => void;
  onPaste: () => void;
  /** What others add for what is selected. */
  more?: (elementIds: readonly string[]) => readonly MenuEntry[];
}

export function CanvasContextMenu({ state, ...rest }: CanvasContextMenuProps) {
  return state.visible ? <OpenMenu state={state} {...rest} /> : null;
}

function OpenMenu({ state, onClose, onCopy, onPaste, more }: CanvasContextMenuProps) {
  const { t } = useTranslation("kivslide");
  const deck = useDeck();
  const actions = useCanvasSelectionActions();
  const exec = (action: () => void) => () => {
    action();
    onClose();
  };
  const items = buildCanvasContextMenuItems({
    translate: t,
    mod: "Mod+",
    exec,
    execMutating: (action) => exec(() => editInStep(deck, action)),
    actions: {
      ...actions,
      copy: () => onCopy("copy"),
      cut: () => onCopy("cut"),
      paste: onPaste,
      // only pressing it tells what other programs have there
      hasClipboard: true,
    },
  });
  const added = actions.hasSelection ? (more?.(actions.selectedIds) ?? []) : [];
  return (
    <ContextMenu open onClose={onClose} anchorPosition={state} testId="slide-canvas-menu">
      <ContextMenuEntries entries={[...added, "separator", ...items.map(toEntry)]} />
    </ContextMenu>
  );
}

function toEntry(item: CanvasMenuItem): MenuEntry {
  if (item === "divider") return "separator";
  if ("items" in item) return { label: item.label, entries: item.items.map(toEntry) };
  const { onClick, shortcut, ...rest } = item;
  // each system has its own way to write keys
  const keys = shortcut?.replace("⇧", "Shift+").replace("⌫", "Backspace");
  return { ...rest, ...(keys && { shortcut: keys }), onSelect: onClick };
}
