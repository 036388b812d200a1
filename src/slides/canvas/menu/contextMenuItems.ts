/*
 * Turns the state of the selection and a set of actions into the list of entries for the canvas
 * menu, without rendering anything. The caller supplies the texts, the modifier sign and two
 * wrappers that run an action and close the menu. Entries that don't fit the selection are either
 * disabled or left out altogether, and the dividers depend on the same conditions, so that no two
 * stand side by side.
 */
import type { AlignCommand } from "../geometry/align.ts";
import type { CanvasSelectionActions } from "./selectionActions.ts";

interface CanvasMenuAction {
  label: string;
  /** The entry's keys, which are only told: the canvas hears them itself. */
  shortcut?: string;
  onClick: () => void;
  disabled?: boolean;
  danger?: boolean;
}

/**
 * Submenus hold plain actions only, so the menu goes one level deep.
 */
export type CanvasMenuItem = CanvasMenuAction | { label: string; items: CanvasMenuAction[] } | "divider";

interface MenuInputs {
  /** Texts of the namespace "kivslide". */
  translate: (key: string, fallback: string) => string;
  /** What stands before the key, as the system writes it: "⌘", "Ctrl+". */
  mod: string;
  /** Runs an action and closes the menu. */
  exec: (action: () => void) => () => void;
  /** The same, as one step to undo. */
  execMutating: (action: () => void) => () => void;
  actions: CanvasSelectionActions;
}

const ALIGNMENTS: readonly [AlignCommand, string][] = [
  ["left", "左对齐"],
  ["horizontalCenter", "水平居中"],
  ["right", "右对齐"],
  ["top", "上对齐"],
  ["verticalCenter", "垂直居中"],
  ["bottom", "下对齐"],
];
const DISTRIBUTIONS: readonly [AlignCommand, string][] = [
  ["distributeH", "水平均匀分布"],
  ["distributeV", "垂直均匀分布"],
];

export function buildCanvasContextMenuItems({
  translate: t,
  mod,
  exec,
  execMutating,
  actions,
}: MenuInputs): CanvasMenuItem[] {
  const { selectedIds, hasSelection, hasDeletableSelection, hasMovableLayerSelection, canAlign } = actions;
  const isOne = selectedIds.length === 1;
  // With mod "Ctrl+" and key "⇧]" the shortcut reads "Ctrl+⇧]"; the sign for Shift is left for the
  // caller to spell out.
  const layer = (label: string, key: string, action: () => void): CanvasMenuAction => ({
    label,
    shortcut: `${mod}${key}`,
    onClick: execMutating(action),
    disabled: !hasMovableLayerSelection,
  });
  // Needs no `disabled`, since the whole submenu is left out when canAlign is false.
  const align = ([command, label]: readonly [AlignCommand, string]): CanvasMenuAction => ({
    label: t(`align.${command}`, label),
    onClick: execMutating(() => actions.handleAlign(command)),
  });
  // allLocked holds only when all selected elements are locked, so a mixed selection offers to
  // lock. With one of three locked, the entry takes the "lockSelected" text and passes true to
  // setLocked.
  const lockLabel = isOne
    ? actions.allLocked
      ? t("contextMenu.unlock", "解锁")
      : t("contextMenu.lock", "锁定")
    : actions.allLocked
      ? t("contextMenu.unlockSelected", "解锁所选")
      : t("contextMenu.lockSelected", "锁定所选");
  // Works like the lock label, but allHidden is itself the new visibility: if all are hidden, true
  // shows them; if just some are, false hides the rest.
  const showLabel = isOne
    ? actions.allHidden
      ? t("contextMenu.show", "显示")
      : t("contextMenu.hide", "隐藏")
    : actions.allHidden
      ? t("contextMenu.showSelected", "显示所选")
      : t("contextMenu.hideSelected", "隐藏所选");

  // Conditions that fail leave `false` in the list, to be filtered out at the end. Copy, cut,
  // paste and select all go through exec, so the menu opens no step to undo for them; the other
  // entries go through execMutating.
  const items: (CanvasMenuItem | false)[] = [
    {
      label: t("contextMenu.copy", "复制"),
      shortcut: `${mod}C`,
      onClick: exec(actions.copy),
      disabled: !hasSelection,
    },
    {
      label: t("contextMenu.cut", "剪切"),
      shortcut: `${mod}X`,
      onClick: exec(actions.cut),
      disabled: !hasDeletableSelection,
    },
    {
      label: t("contextMenu.paste", "粘贴"),
      shortcut: `${mod}V`,
      onClick: exec(actions.paste),
      disabled: !actions.hasClipboard,
    },
    {
      label: t("contextMenu.duplicate", "复制副本"),
      shortcut: `${mod}D`,
      onClick: execMutating(() => actions.duplicateElements(selectedIds)),
      disabled: !hasDeletableSelection,
    },
    "divider",
    { label: t("contextMenu.selectAll", "全选"), shortcut: `${mod}A`, onClick: exec(actions.selectAll) },
    "divider",
    {
      label: t("contextMenu.layer", "图层"),
      items: [
        layer(t("contextMenu.bringToFront", "置顶"), "⇧]", actions.bringSelectionToFront),
        layer(t("contextMenu.bringForward", "上移一层"), "]", actions.bringForwardSelection),
        layer(t("contextMenu.sendBackward", "下移一层"), "[", actions.sendBackwardSelection),
        layer(t("contextMenu.sendToBack", "置底"), "⇧[", actions.sendSelectionToBack),
      ],
    },
    canAlign && {
      label: t("contextMenu.align", "对齐"),
      items: [...ALIGNMENTS, ...(actions.canDistribute ? DISTRIBUTIONS : [])].map(align),
    },
    "divider",
    actions.canGroup && {
      label: t("contextMenu.group", "组合"),
      shortcut: `${mod}G`,
      onClick: execMutating(actions.groupSelected),
    },
    actions.canUngroup && {
      label: t("contextMenu.ungroup", "取消组合"),
      shortcut: `${mod}⇧G`,
      onClick: execMutating(actions.ungroupSelected),
    },
    (actions.canGroup || actions.canUngroup) && "divider",
    hasSelection && {
      label: lockLabel,
      onClick: execMutating(() => actions.setLocked(selectedIds, !actions.allLocked)),
    },
    hasSelection && {
      label: showLabel,
      onClick: execMutating(() => actions.setVisibility(selectedIds, actions.allHidden)),
    },
    hasSelection && "divider",
    {
      label: t("contextMenu.delete", "删除"),
      shortcut: "⌫",
      onClick: execMutating(() => actions.deleteElements(selectedIds)),
      disabled: !hasDeletableSelection,
      danger: true,
    },
  ];
  // The filter also narrows the type, so `false` is gone from the result for TypeScript too.
  return items.filter((item) => item !== false);
}
