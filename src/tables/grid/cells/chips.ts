import { CELL_PADDING, CHIP_GAP, CHIP_HEIGHT, GROWN_LINES, TEXT_TOP } from "../engine/sizes.ts";
import type { CellRoom, CellSize } from "./renderer.ts";
import { clipText } from "./text.ts";

/** Choices, people and linked records stand in cells as chips, one behind the other, in as many lines as there are. */

export interface Chip {
  /** The chip's place from the cell's upper left corner. */
  x: number;
  y: number;
  width: number;
  /** The place of the chip's words. */
  labelX: number;
  labelWidth: number;
  /** The place where a press takes the chip away; nothing where that can't be done. */
  removeX: number | null;
}

interface ChipStyle {
  /** The room on both sides of the words. */
  padding: number;
  /** The room for a face before the words. */
  lead: number;
  /** The least width of a chip: less of it tells nothing. */
  least: number;
}

interface ChipRoom {
  width: number;
  height: number;
  /** Whether the cell is active: then it shows all chips, in as many lines as they take. */
  isActive: boolean;
}

const REMOVE_SIZE = 12;
/** How wide a name that is cut must stay: some letters and the dots. */
const LEAST_LABEL = 24;
const STEP = CHIP_HEIGHT + CHIP_GAP;

export function layoutChips(
  font: string,
  labels: readonly string[],
  { padding, lead, least }: ChipStyle,
  { width, height, isActive }: ChipRoom,
  canRemove: boolean,
): Chip[] {
  const room = width - 2 * CELL_PADDING;
  const removeRoom = canRemove ? REMOVE_SIZE + CHIP_GAP : 0;
  const around = 2 * padding + lead + removeRoom;
  const maxLines = isActive
    ? Infinity
    : 1 + Math.max(0, Math.floor((height - TEXT_TOP - CHIP_HEIGHT) / STEP));
  const chips: Chip[] = [];
  let [left, line] = [0, 0];
  for (const label of labels) {
    const wanted = (clipText(font, label, Math.max(0, room - around)).lines[0]?.width ?? 0) + around;
    if (left > 0 && left + wanted > room && line < maxLines - 1) {
      left = 0;
      line++;
    }
    // the last one that shows is as wide as there is room
    const chipWidth = Math.min(wanted, room - left);
    if (chipWidth < Math.min(wanted, least)) break;
    const x = CELL_PADDING + left;
    const labelWidth = chipWidth - around;
    chips.push({
      x,
      y: TEXT_TOP + line * STEP,
      width: chipWidth,
      labelX: x + padding + lead,
      labelWidth: chipWidth < wanted && labelWidth < LEAST_LABEL ? 0 : labelWidth,
      removeX: canRemove ? x + chipWidth - padding - REMOVE_SIZE : null,
    });
    left += chipWidth + CHIP_GAP;
  }
  return chips;
}

export function sizeOfChips(chips: readonly Chip[], { width, height }: CellRoom): CellSize {
  const bottom = (chips.at(-1)?.y ?? 0) + CHIP_HEIGHT + TEXT_TOP;
  const most = 2 * TEXT_TOP + GROWN_LINES * STEP - CHIP_GAP;
  return { width, height: Math.max(height, Math.min(bottom, most)), totalHeight: Math.max(height, bottom) };
}

/** The chip under the pointer, and whether it is over the sign that takes it away. */
export function chipAt(chips: readonly Chip[], { x, y }: { x: number; y: number }) {
  const index = chips.findIndex(
    (chip) => x >= chip.x && x <= chip.x + chip.width && y >= chip.y && y <= chip.y + CHIP_HEIGHT,
  );
  const { removeX } = chips[index] ?? {};
  return index < 0 ? null : { index, isRemoving: removeX != null && x >= removeX - CHIP_GAP };
}

export const removeSign = ({ removeX, y }: Chip) =>
  removeX === null
    ? null
    : { sprite: "Close", x: removeX, y: y + (CHIP_HEIGHT - REMOVE_SIZE) / 2, size: REMOVE_SIZE };
