import { headingName } from "#protocol/docs/headingName.ts";
import { decoded } from "#protocol/values.ts";

/** Marks the outermost element of a text that is drawn in several pieces: addresses like "#part-two" stay within it. */
export const WHOLE_TEXT = { "data-whole-text": "" };

const FOUND_MS = 1_500;

/** Leads to what "#name" stands for in the text around a link: a note, or the heading with these words. */
export function followWithinText(link: Element, name: string): void {
  const wanted = decoded(name);
  const id = CSS.escape(wanted);
  const isNamedSo = (heading: Element) => headingName(heading.textContent) === wanted.toLowerCase();
  showWithinText(link, `[data-place="${id}"], [id="user-content-${id}"]`, isNamedSo);
}

/** Brings the first such element of the text around `from` into sight, else a heading. */
export function showWithinText(
  from: Element,
  selector: string,
  isHeading: (heading: Element) => boolean = () => false,
): void {
  const text = outermost(from);
  const found =
    text?.querySelector(selector) ?? [...(text?.querySelectorAll(HEADINGS) ?? [])].find(isHeading);
  found?.scrollIntoView({ block: "center" });
  found?.animate?.({ background: ["hsl(var(--selected))", "transparent"] }, FOUND_MS);
}

const HEADINGS = "h1, h2, h3, h4, h5, h6";

function outermost(element: Element): Element | null {
  const around = element.closest("[data-whole-text]");
  return (around?.parentElement && outermost(around.parentElement)) ?? around;
}
