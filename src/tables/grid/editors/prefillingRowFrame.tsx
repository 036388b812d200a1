/*
 * Lays a border and a titled tab over the grid around the record being filled in, and ends the
 * filling when a press lands elsewhere. The place is worked out on each render: the data index
 * becomes a linear row, whose offset less the scroll gives the top. The press listener stays on
 * the document from mount to unmount, also while the row is out of sight and nothing is drawn.
 */
import { Plus } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { PrefillingRow } from "../engine/types.ts";
import type { GridOverlaySource, GridOverlayState } from "../input/createGrid.ts";
import { isInsideGridOverlay } from "../input/steps.ts";

interface PrefillingRowFrameProps extends PrefillingRow {
  grid: GridOverlaySource;
  state: GridOverlayState;
}

const TAB_HEIGHT = 32;
/** Menus and dialogs of the row's cells, which open elsewhere in the page. */
const FLOATING = "[data-radix-popper-content-wrapper], [role=dialog], [role=alertdialog], [role=menu]";

/** Around a new record that is being filled in. A press elsewhere ends that. */
export function PrefillingRowFrame({
  grid,
  state,
  isLoading,
  onCancel,
  onClickOutside,
}: PrefillingRowFrameProps) {
  const { t } = useTranslation("table");
  const { pointer, editing, element } = grid;

  // Sees the props of the latest render, so the listener below can be added once and still call
  // the current `onClickOutside`.
  const pressed = useEffectEvent((event: PointerEvent) => {
    const { target } = event;
    if (isInsideGridOverlay(target) || (target instanceof Element && target.closest(FLOATING))) return;
    const isInGrid = target instanceof Node && element.contains(target);
    // The row is told by height alone, counted from the grid's upper edge, so presses beside the
    // grid must be ruled out first.
    if (isInGrid && pointer.isInsidePrefillingRow(event.clientY - element.getBoundingClientRect().top))
      return;
    // The open edit is finished before the owner hears of the press and can react to it.
    editing.finish("save");
    onClickOutside();
  });
  useEffect(() => {
    const listener = (event: PointerEvent) => pressed(event);
    // Capturing lets the press arrive here before an element further down can stop it.
    document.addEventListener("pointerdown", listener, true);
    return () => document.removeEventListener("pointerdown", listener, true);
  }, []);

  // Only the first index gets a frame. Without one, or without a linear row for it, nothing is
  // drawn.
  const [draft] = state.props.prefillingRowIndexes;
  const row = draft === undefined ? undefined : state.real2RowIndex(draft);
  if (row === undefined) return null;
  const { coordInstance: geometry, scrollState } = state;
  const top = geometry.getRowOffset(row) - scrollState.scrollTop;
  const height = geometry.getRowHeight(row);
  // Wholly behind the header or below the body. With a header of 40, a row of 32 at top 8 ends at
  // 40 and is left out; at top 9 it still shows.
  if (top + height <= geometry.rowInitSize || top >= geometry.containerHeight) return null;
  return (
    <div
      className="pointer-events-none absolute left-0 w-full border-y-2 border-mark"
      style={{ top: top - 1, height: height + 2 }}
    >
      <div className="absolute flex w-full" style={{ height: TAB_HEIGHT, top: -TAB_HEIGHT }}>
        {/* behind the last column, if there is room, so that the tab hides nothing of the row above */}
        <div style={{ flexBasis: geometry.totalWidth - scrollState.scrollLeft }} />
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- presses leave the focus in the cell */}
        <div
          role="group"
          data-grid-overlay="prefilling-row-header"
          data-prefilling-row-header="true"
          className="pointer-events-auto flex flex-none items-center gap-2 rounded-t-card border border-b-0 border-line bg-raised pr-1 pl-2 text-sm whitespace-nowrap"
          // Its presses take the focus from no cell.
          onMouseDown={(event) => {
            event.stopPropagation();
            // Buttons keep their default press; anywhere else on the tab it would move the focus.
            if (!(event.target as Element).closest("button")) event.preventDefault();
          }}
          onPointerDown={(event) => event.stopPropagation()}
        >
          {isLoading ? <Spinner size={14} /> : <Plus size={14} aria-hidden />}
          {t("grid.prefillingRowTitle", "添加记录")}
          <Button size="small" variant="ghost" onClick={onCancel}>
            {t("actions.cancelDraft", "取消")}
          </Button>
        </div>
      </div>
    </div>
  );
}
