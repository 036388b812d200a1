/** Presses on what floats above a grid or a canvas, which would take them for its own. */

export function stopOverlayPointerEvent(event: Pick<Event, "stopPropagation">): void {
  event.stopPropagation();
}

export function isPrimaryButtonPress({ button }: Pick<MouseEvent, "button">): boolean {
  return button === 0;
}
