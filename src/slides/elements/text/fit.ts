/** How high the box would be for its words, or how wide where they are written from top to bottom. */
export function naturalLength(box: HTMLElement, isVertical: boolean): number {
  const side = isVertical ? "width" : "height";
  const before = box.style[side];
  box.style[side] = "auto";
  const length = isVertical ? box.scrollWidth : box.scrollHeight;
  box.style[side] = before;
  return length;
}
