/** An entry of the strip as it lies there, in pixels from the beginning of what can be scrolled. */
export interface Slot {
  left: number;
  width: number;
}

/** Where a dragged entry would stand: behind all the others whose middle the pointer has passed. */
export const placeFor = (slots: readonly Slot[], dragged: number, x: number): number =>
  slots.filter(({ left, width }, index) => index !== dragged && left + width / 2 < x).length;

/** How far each entry moves to show it. */
export function shiftsFor(slots: readonly Slot[], dragged: number, place: number): number[] {
  const others = slots.map((_, index) => index).filter((index) => index !== dragged);
  const next = others.toSpliced(place, 0, dragged);
  const gap = slots.length > 1 ? slots[1]!.left - slots[0]!.left - slots[0]!.width : 0;
  const shifts: number[] = [];
  let left = slots[0]!.left;
  for (const index of next) {
    shifts[index] = left - slots[index]!.left;
    left += slots[index]!.width + gap;
  }
  return shifts;
}

/** The tabs in their new order. Those that show side by side are one entry and stay together. */
export const moveTabBlock = (
  entries: readonly (readonly string[])[],
  dragged: number,
  place: number,
): string[] => entries.toSpliced(dragged, 1).toSpliced(place, 0, entries[dragged]!).flat();
