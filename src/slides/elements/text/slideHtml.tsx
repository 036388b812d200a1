import type { RefObject } from "react";
import { drawnFontFamily } from "../fonts.ts";
import { flowing } from "./flow.ts";
import { MARKED_LISTS, styleOfBullets } from "./bullets.ts";
import { sanitizeSlideHtml } from "../../text/sanitizeSlideHtml.ts";

export interface SlideHtmlProps {
  className: string;
  html: string;
  ref?: RefObject<HTMLDivElement | null>;
}

/** The words of an element, for reading. */
export const SlideHtml = ({ html, ...rest }: SlideHtmlProps) => (
  <div
    {...rest}
    // oxlint-disable-next-line react/no-danger -- only what a text may hold is left in it
    dangerouslySetInnerHTML={{ __html: drawnHtml(html) }}
  />
);

/** The same texts are drawn again and again: on the canvas, in the page list, in the show. */
const drawn = new Map<string, string>();
const MOST = 5_000;

function drawnHtml(html: string): string {
  const known = drawn.get(html);
  if (known !== undefined) return known;
  const clean = withLooks(sanitizeSlideHtml(html)).replace(/<\w[^<>]* style="[^"]*"/g, flowing);
  if (drawn.size >= MOST) drawn.delete(drawn.keys().next().value!);
  drawn.set(html, clean);
  return clean;
}

/** Fonts by the deck's own names, and the marks of lists as they are described. */
function withLooks(html: string): string {
  if (!/font-family|<font|data-bullet-|<ol[^>]* type=/.test(html)) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const element of body.querySelectorAll<HTMLElement>("[style*=font-family], font[face]")) {
    const families = element.style.fontFamily || element.getAttribute("face");
    if (families) element.style.fontFamily = drawnFontFamily(families);
  }
  for (const list of body.querySelectorAll(MARKED_LISTS))
    list.setAttribute("style", [list.getAttribute("style"), styleOfBullets(list)].filter(Boolean).join("; "));
  return body.innerHTML;
}
