import type { SlideElement, SlidePage } from "#protocol/slides/model.ts";

/** Whether somebody would miss it. Boxes in which nobody has written anything don't count. */
export const hasContent = ({ elements, remark }: SlidePage): boolean =>
  Boolean(remark) || elements.some((element) => !isEmptyText(element));

const isEmptyText = (element: SlideElement): boolean =>
  element.type === "text" && !element.fill && !element.content.replace(/<[^>]*>|&nbsp;|\s/g, "");
