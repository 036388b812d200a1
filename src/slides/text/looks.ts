import { type Attribute, Extension, type Extensions, Mark } from "@tiptap/core";
import { Highlight } from "@tiptap/extension-highlight";
import {
  cleanSlideStyle,
  PAGE_NUMBER_MARK,
  SLIDE_PARAGRAPH_STYLES,
  SLIDE_TEXT_STYLES,
} from "#protocol/slides/text.ts";
import { drawnFontFamily, storedFontFamily } from "../elements/fonts.ts";
import { flowing, storedFlow } from "../elements/text/flow.ts";
import { bulletStyle } from "../elements/text/bullets.ts";
import { hexColors } from "./storedHtml.ts";

/**
 * How words and paragraphs look: all that `protocol/slides/text.ts` allows. What an editor doesn't know is lost with the
 * first letter that somebody changes.
 */

type Styles = Readonly<Record<string, string>>;

/** Styles that have a mark of their own, or say how a list is marked. */
const OF_MARKS = ["font-style", "text-decoration", "text-decoration-line", "vertical-align"];
const INDENTS = { paddingLeft: "padding-left", textIndent: "text-indent" };
const WORD_STYLES = SLIDE_TEXT_STYLES.filter(
  (name) => !OF_MARKS.includes(name) && !SLIDE_PARAGRAPH_STYLES.includes(name),
);

const camel = (name: string) => name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());

/** Attributes for these styles, one for each: `fontSize` for "font-size", null while it isn't set. */
function styleAttributes(names: readonly string[], read = readStyle): Record<string, Attribute> {
  return Object.fromEntries(
    names.map((name) => [
      camel(name),
      {
        default: null,
        parseHTML: (element: HTMLElement) => read(element, name),
        renderHTML: (attributes: Record<string, unknown>) => {
          const value = attributes[camel(name)];
          if (!value) return {};
          return {
            style: `${flowing(name)}: ${name === "font-family" ? drawnFontFamily(String(value)) : String(value)}`,
          };
        },
      } satisfies Partial<Attribute> as Attribute,
    ]),
  );
}

function readStyle(element: HTMLElement, name: string): string | null {
  const value = stylesOf(element)[name];
  return value ? (name === "font-family" ? storedFontFamily(value) : value) : null;
}

/** Words have one mark for all of it, so that the spans around them count as well. */
function readWordStyle(element: HTMLElement, name: string): string | null {
  const own = readStyle(element, name);
  const around = element.parentElement;
  return own ?? (around && INLINE.test(around.localName) ? readWordStyle(around, name) : null);
}

const INLINE = /^(?:span|font|a|b|strong|i|em|u|s|del|strike|sup|sub|mark)$/;

const stylesOf = (element: HTMLElement): Styles =>
  Object.fromEntries(
    cleanSlideStyle(hexColors(storedFlow(element.getAttribute("style") ?? "")))
      .split("; ")
      .map((declaration) => declaration.split(/: (.*)/s) as [string, string]),
  );

/** "data-bullet-char" as `data-bullet-char`: what lists from office files say of their marks. */
const namedAttributes = (names: readonly string[]): Record<string, Attribute> =>
  Object.fromEntries(
    names.map((name) => [
      name,
      {
        default: null,
        parseHTML: (element: HTMLElement) => element.getAttribute(name),
        renderHTML: (attributes: Record<string, unknown>) => {
          const value = attributes[name];
          if (!value) return {};
          const style = bulletStyle(name, String(value));
          return { [name]: value, ...(style && { style }) };
        },
      } satisfies Partial<Attribute> as Attribute,
    ]),
  );

/** Size, colour and font of words. A colour of the theme keeps its place there. */
const WordStyle = Mark.create({
  name: "textStyle",
  priority: 101,
  addAttributes: () => ({ ...styleAttributes(WORD_STYLES, readWordStyle), ...themeColorKey }),
  parseHTML: () => [
    { tag: "span[style]", consuming: false },
    { tag: "span[data-theme-color-key]", consuming: false },
    { tag: "font", consuming: false, getAttrs: fontTag },
  ],
  renderHTML: ({ HTMLAttributes }) => ["span", HTMLAttributes, 0],
});

/** Marks the number of the page: the digits change with the page's place, and what is typed behind them doesn't. */
const PageNumber = Mark.create({
  name: "pageNumber",
  inclusive: false,
  parseHTML: () => [{ tag: `span[${PAGE_NUMBER_MARK}]`, consuming: false }],
  renderHTML: () => ["span", { [PAGE_NUMBER_MARK]: "true" }, 0],
});

const themeColorKey: Record<string, Attribute> = {
  themeColorKey: {
    default: null,
    parseHTML: (element: HTMLElement) => element.getAttribute("data-theme-color-key"),
    renderHTML: ({ themeColorKey: key }: Record<string, unknown>) =>
      key ? { "data-theme-color-key": key } : {},
  } satisfies Partial<Attribute> as Attribute,
};

/** Reads the style of font tags in pages of former times. Their sizes count from 1 to 7. */
function fontTag(element: HTMLElement) {
  const [color, face, size] = ["color", "face", "size"].map((name) => element.getAttribute(name));
  const points = size ? [7.5, 10, 12, 13.5, 18, 24, 36][Number(size) - 1] : undefined;
  return {
    ...(color && { color }),
    ...(face && { fontFamily: face }),
    ...(points && { fontSize: `${points}pt` }),
  };
}

const BLOCKS = [
  "paragraph",
  "heading",
  "blockquote",
  "codeBlock",
  "listItem",
  "taskItem",
  "bulletList",
  "orderedList",
];
const CELLS = ["table", "tableRow", "tableCell", "tableHeader"];

/** How far a paragraph and its first line stand in: `paddingLeft` and `textIndent`. */
const ParagraphIndentAttributes = Extension.create({
  name: "slideParagraphIndent",
  addGlobalAttributes: () => [{ types: ["paragraph"], attributes: styleAttributes(Object.values(INDENTS)) }],
});

const BlockStyle = Extension.create({
  name: "slideBlockStyle",
  addGlobalAttributes: () => {
    const others = SLIDE_PARAGRAPH_STYLES.filter((name) => !Object.values(INDENTS).includes(name));
    return [
      { types: BLOCKS, attributes: styleAttributes([...others, ...WORD_STYLES]) },
      {
        types: BLOCKS.filter((type) => type !== "paragraph"),
        attributes: styleAttributes(Object.values(INDENTS)),
      },
      { types: CELLS, attributes: styleAttributes(["width", "min-width", "text-align", ...WORD_STYLES]) },
      {
        types: ["bulletList"],
        attributes: namedAttributes([
          "class",
          "data-bullet-char",
          "data-bullet-color",
          "data-bullet-font-size",
          "data-bullet-font",
        ]),
      },
      { types: ["orderedList"], attributes: namedAttributes(["class", "type"]) },
      { types: ["underline"], attributes: namedAttributes(["data-underline-style"]) },
    ];
  },
});

/** Letters above or below their line; never both. */
const [Superscript, Subscript] = (
  [
    ["superscript", "sup", "super"],
    ["subscript", "sub", "sub"],
  ] as const
).map(([name, tag, align]) =>
  Mark.create({
    name,
    excludes: "superscript subscript",
    parseHTML: () => [{ tag }, { style: `vertical-align=${align}` }],
    renderHTML: () => [tag, 0],
  }),
) as [Mark, Mark];

export const slideLooks: Extensions = [
  WordStyle,
  PageNumber,
  Superscript,
  Subscript,
  ParagraphIndentAttributes,
  BlockStyle,
  Highlight.configure({ multicolor: true }),
];
