import { cssColor } from "./cssColor.ts";

/** The attribute of a `span` around the digits that say on which page they stand. */
export const PAGE_NUMBER_MARK = "data-page-number";

/**
 * What the text of a deck may hold: in boxes, shapes and cells. Editor, sanitiser, import and export all go by this one
 * table, since what one of them doesn't know is lost at the next edit. What isn't in it gets unwrapped: its words stay.
 */
export const SLIDE_TEXT_TAGS: Readonly<Record<string, readonly string[]>> = {
  p: [],
  br: [],
  span: ["data-theme-color-key", PAGE_NUMBER_MARK],
  strong: [],
  b: [],
  em: [],
  i: [],
  u: ["data-underline-style"],
  s: [],
  del: [],
  strike: [],
  sup: [],
  sub: [],
  mark: ["data-color"],
  a: ["href", "target", "rel"],
  ul: ["data-bullet-char", "data-bullet-color", "data-bullet-font-size", "data-bullet-font", "data-type"],
  ol: ["type", "start"],
  li: ["data-type", "data-checked", "data-todo-id"],
  // by Markdown, pasting, agents and older decks
  h1: [],
  h2: [],
  h3: [],
  h4: [],
  h5: [],
  h6: [],
  blockquote: [],
  pre: [],
  code: [],
  hr: [],
  div: [],
  label: [],
  input: ["type", "checked", "disabled"],
  table: [],
  colgroup: [],
  col: ["span"],
  thead: [],
  tbody: [],
  tfoot: [],
  tr: [],
  th: ["colspan", "rowspan"],
  td: ["colspan", "rowspan"],
  font: ["color", "face", "size"],
};

/** "tight" marks a list without gaps, "task-list" one to tick off, "language-…" what a piece of code is written in. */
export const SLIDE_TEXT_ATTRIBUTES: readonly string[] = ["style", "class"];

/** The styles of paragraphs, also of columns in tables. */
export const SLIDE_PARAGRAPH_STYLES: readonly string[] = [
  "text-align",
  "text-indent",
  "line-height",
  "margin-top",
  "margin-bottom",
  "padding-left",
  "list-style-type",
  "width",
  "min-width",
];

/** Sizes of letters are written as "18pt"; px is read as well. */
export const SLIDE_TEXT_STYLES: readonly string[] = [
  "color",
  "background-color",
  "font-size",
  "font-family",
  "font-weight",
  "font-style",
  "font-variant",
  "letter-spacing",
  "text-decoration",
  "text-decoration-line",
  "text-decoration-style",
  "text-transform",
  "vertical-align",
  ...SLIDE_PARAGRAPH_STYLES,
];

/** The addresses to which links can lead; "#page-2" is another page of the deck. */
export const SLIDE_LINK_TARGETS = /^(?:https?:|mailto:|#)/i;

/**
 * Nothing in a style may load anything or hide what follows: no addresses, functions other than colours, comments or
 * escapes.
 */
const STYLE_VALUE = /^(?:[^\\(){}<>;@]|\b(?:rgb|hsl)a?\([\d\s.,%/a-z-]*\))*$/i;

/** The style of any tag, with only what counts; "" when nothing does. */
export function cleanSlideStyle(style: string): string {
  return style
    .split(";")
    .flatMap((declaration) => {
      const at = declaration.indexOf(":");
      const said = declaration.slice(0, at).trim().toLowerCase();
      const value = declaration.slice(at + 1).trim();
      // people who mean a colour write it shorter
      const name = said === "background" && cssColor(value) ? "background-color" : said;
      const isKept = at > 0 && value && SLIDE_TEXT_STYLES.includes(name) && STYLE_VALUE.test(value);
      return isKept && !value.includes("/*") ? [`${name}: ${value}`] : [];
    })
    .join("; ");
}
