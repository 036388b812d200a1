import { fromHtml } from "hast-util-from-html";
import { isColor, youtubeEmbedAddress } from "#protocol/docs/addresses.ts";
import { type ColorSide, nearestColor } from "#protocol/docs/colors.ts";
import type { DocumentMark, DocumentNode } from "#protocol/docs/nodes.ts";
import { shifted } from "#protocol/docs/shifted.ts";

type Child = ReturnType<typeof fromHtml>["children"][number];
type Element = Extract<Child, { type: "element" }>;

/** Formulas that stand in the text of a page: between the first two signs, or behind the third one if set off. */
export const FORMULA_SIGNS = { start: "\uE000", end: "\uE001", display: "\uE002" };

/**
 * Reads pages of whatever program, and those that documents are exported as. The answer is still to be fitted to the
 * schema; nothing of it runs or is loaded.
 */
export function htmlToDocument(html: string): { document: DocumentNode; title: string } {
  const root = fromHtml(html);
  return {
    document: { type: "doc", content: readBlocks(root.children, []) },
    title: textOf(findTitle(root.children)).replace(/\s+/g, " ").trim(),
  };
}

/** The heading that is a page's title. Where the text itself says which one, that one counts. */
const findTitle = (children: readonly Child[]) =>
  findElement(children, (element) => element.tagName === "h1" && classesOf(element).includes("title")) ??
  findNamed(children, "title");

const findNamed = (children: readonly Child[], name: string) =>
  findElement(children, ({ tagName }) => tagName === name);

function findElement(
  children: readonly Child[],
  isWanted: (element: Element) => boolean,
): Element | undefined {
  for (const child of children) {
    if (child.type !== "element") continue;
    const found = isWanted(child) ? child : findElement(child.children as Child[], isWanted);
    if (found) return found;
  }
  return undefined;
}

const textOf = (node: Child | undefined): string =>
  node?.type === "text"
    ? node.value
    : node?.type === "element"
      ? (node.children as Child[]).map(textOf).join("")
      : "";

// ---- Blocks

/** Words that stand among blocks become paragraphs, without the blanks that only lay out the page's source. */
function readBlocks(children: readonly Child[], marks: readonly DocumentMark[]): DocumentNode[] {
  const blocks: DocumentNode[] = [];
  let words: DocumentNode[] = [];
  const endWords = () => {
    const tidied = tidy(words);
    if (tidied.length > 0) blocks.push({ type: "paragraph", content: tidied });
    words = [];
  };
  for (const child of children) {
    const block = child.type === "element" && !IGNORED.has(child.tagName) && readBlock(child, marks);
    if (!block) {
      words.push(...readWords(child, marks));
      continue;
    }
    endWords();
    blocks.push(...block);
  }
  endWords();
  return blocks;
}

const IGNORED = new Set([
  "head",
  "script",
  "style",
  "template",
  "noscript",
  "svg",
  "select",
  "button",
  "object",
]);

/** Reads an element as a block; nothing for what stands among words. */
function readBlock(element: Element, marks: readonly DocumentMark[]): DocumentNode[] | undefined {
  const { tagName, children } = element;
  const all = children as Child[];
  const own = readOwnBlock(element);
  if (own) return own;
  const [, level] = /^h([1-6])$/.exec(tagName) ?? [];
  if (level) return asText("heading", readBlocks(all, marks), { level: Number(level) });
  switch (tagName) {
    case "p":
      return readBlocks(all, marks);
    case "blockquote":
      return [{ type: "blockquote", content: readBlocks(all, marks) }];
    case "pre":
      return [readCode(element)];
    case "ul":
    case "ol":
    case "menu":
      return [readList(element, marks)];
    case "table":
      return readTable(element, marks);
    case "hr":
      return [{ type: "horizontalRule" }];
    case "math":
      return attributeOf(element, "display") === "block" ? readFormula(element, true) : undefined;
    case "iframe":
      return readVideo(element);
    default: {
      const holdsBlocks = BLOCKS.has(tagName) || all.some((child) => holdsBlock(child));
      return holdsBlocks ? readBlocks(all, [...marks, ...marksOf(element)]) : undefined;
    }
  }
}

/** Elements that stand by themselves, though nothing else is known of them. */
const BLOCKS = new Set(
  (
    "address article aside body center dd details dialog div dl dt fieldset figcaption figure footer form header " +
    "hgroup html li main nav p section summary"
  ).split(" "),
);
const TEXT_BLOCKS = new Set("blockquote h1 h2 h3 h4 h5 h6 hr menu ol pre table ul".split(" "));

/** Pages put blocks into what is meant for words, such as a link around a heading. */
const holdsBlock = (node: Child): boolean =>
  node.type === "element" &&
  (BLOCKS.has(node.tagName) ||
    TEXT_BLOCKS.has(node.tagName) ||
    (node.children as Child[]).some((child) => holdsBlock(child)));

/** The first words in a block of this kind; what else there is stands behind it. */
function asText(type: string, blocks: DocumentNode[], attrs: Record<string, unknown>): DocumentNode[] {
  const [first, ...others] = blocks;
  if (first?.type !== "paragraph") return blocks;
  return [{ type, attrs, ...(first.content && { content: first.content }) }, ...others];
}

function readCode(element: Element): DocumentNode {
  const code = findNamed(element.children as Child[], "code") ?? element;
  const language = [classesOf(code), classesOf(element)]
    .flat()
    .map((name) => /^lang(?:uage)?-(.+)$/.exec(name)?.[1])
    .find(Boolean);
  const text = linesOf(element).replace(/\n$/, "");
  return {
    type: "codeBlock",
    attrs: { language: language ?? null },
    ...(text && { content: [{ type: "text", text }] }),
  };
}

const linesOf = (node: Child): string =>
  node.type === "element" && node.tagName === "br"
    ? "\n"
    : node.type === "element"
      ? (node.children as Child[]).map(linesOf).join("")
      : textOf(node);

function readList(element: Element, marks: readonly DocumentMark[]): DocumentNode {
  const isNumbered = element.tagName === "ol";
  const items = (element.children as Child[]).flatMap((child): DocumentNode[] => {
    if (child.type !== "element") return [];
    // some programs put a list directly into a list
    if (child.tagName !== "li") return readBlock(child, marks) ?? [];
    const checked = checkOf(child);
    const content = readBlocks(child.children as Child[], marks);
    if (checked === undefined) return [{ type: "listItem", content }];
    return [{ type: "taskItem", attrs: { checked }, content }];
  });
  // a list that only moves another one to the right
  const [only] = items.length === 1 ? (items[0]!.content ?? []) : [];
  if (only?.type.endsWith("List") && items[0]!.content!.length === 1) return only;
  const start = Number(attributeOf(element, "start"));
  return {
    type: isNumbered ? "orderedList" : "bulletList",
    ...(isNumbered && start > 1 && { attrs: { start } }),
    content: items,
  };
}

/** Whether a task is done; nothing for a point that is no task. */
function checkOf(item: Element): boolean | undefined {
  const own = attributeOf(item, "data-checked");
  if (own !== undefined) return own === "true";
  // within a paragraph or label at most: further down it belongs to another one
  let first: Child | undefined = item;
  for (let depth = 0; depth < 3 && first?.type === "element"; depth++) {
    first = (first.children as Child[]).find((child) => child.type !== "text" || child.value.trim());
    if (first?.type === "element" && first.tagName === "input" && attributeOf(first, "type") === "checkbox")
      return attributeOf(first, "checked") !== undefined;
  }
  return undefined;
}

function readTable(table: Element, marks: readonly DocumentMark[]): DocumentNode[] {
  const before: DocumentNode[] = [];
  const rows: DocumentNode[] = [];
  const visit = (parent: Element) => {
    for (const child of parent.children as Child[]) {
      if (child.type !== "element") continue;
      if (child.tagName === "caption") before.push(...readBlocks(child.children as Child[], marks));
      else if (child.tagName === "tr") rows.push({ type: "tableRow", content: readCells(child, marks) });
      else visit(child);
    }
  };
  visit(table);
  return rows.length > 0 ? [...before, { type: "table", content: rows }] : before;
}

const readCells = (row: Element, marks: readonly DocumentMark[]): DocumentNode[] =>
  (row.children as Child[]).flatMap((cell): DocumentNode[] => {
    if (cell.type !== "element" || !/^t[dh]$/.test(cell.tagName)) return [];
    const spans = ["colspan", "rowspan"].map((name) => [name, Number(attributeOf(cell, name)) || 1]);
    const align = attributeOf(cell, "align") ?? stylesOf(cell)["text-align"];
    return [
      {
        type: cell.tagName === "th" ? "tableHeader" : "tableCell",
        attrs: { ...Object.fromEntries(spans), ...(/^(left|center|right)$/.test(align ?? "") && { align }) },
        content: readBlocks(cell.children as Child[], marks),
      },
    ];
  });

/** What other programs have no elements for. */
function readOwnBlock(element: Element): DocumentNode[] | undefined {
  const data = (name: string) => attributeOf(element, `data-${name}`);
  if (data("latex") !== undefined && classesOf(element).includes("math-display"))
    return readFormula(element, true);
  if (data("type") === "kivdata-block" && data("table-id")) {
    const maxHeight = Number(data("max-height"));
    const attrs = { tableId: data("table-id"), viewId: data("view-id"), title: data("table-title") };
    return [{ type: "kivdataBlock", attrs: { ...attrs, ...(maxHeight > 0 && { maxHeight }) } }];
  }
  // the page itself stays with the document that it belongs to
  if (data("type") === "html-block" && data("title"))
    return [{ type: "paragraph", content: [{ type: "text", text: data("title")! }] }];
  return undefined;
}

function readVideo(element: Element): DocumentNode[] {
  const src = youtubeEmbedAddress(attributeOf(element, "src"));
  return src ? [{ type: "youtube", attrs: { src } }] : [];
}

// ---- Words

function readWords(node: Child, marks: readonly DocumentMark[]): DocumentNode[] {
  if (node.type === "text") return readText(node.value, marks);
  if (node.type !== "element" || IGNORED.has(node.tagName) || attributeOf(node, "aria-hidden") === "true")
    return [];
  const { tagName } = node;
  if (tagName === "br") return [{ type: "hardBreak" }];
  if (tagName === "input") return [];
  if (tagName === "img") return readPicture(node, marks);
  if (attributeOf(node, "data-latex") !== undefined || tagName === "math")
    return readFormula(node, attributeOf(node, "display") === "block");
  const within = [...marks, ...marksOf(node)];
  const words = (node.children as Child[]).flatMap((child) => readWords(child, within));
  return tagName === "sub" || tagName === "sup"
    ? words.map((word) =>
        word.type === "text" ? { ...word, text: shifted(word.text ?? "", tagName) } : word,
      )
    : words;
}

function readText(value: string, marks: readonly DocumentMark[]): DocumentNode[] {
  const { start, end, display } = FORMULA_SIGNS;
  return value.split(new RegExp(`(${start}[^${end}]*${end})`)).flatMap((part): DocumentNode[] => {
    if (part.startsWith(start)) {
      const isDisplay = part[1] === display;
      const latex = part.slice(isDisplay ? 2 : 1, -1);
      return [{ type: isDisplay ? "mathematicsBlock" : "mathematics", attrs: { latex } }];
    }
    const text = part.replace(/[ \t\r\n\f]+/g, " ");
    return text ? [{ type: "text", text, ...(marks.length > 0 && { marks: [...marks] }) }] : [];
  });
}

function readPicture(element: Element, marks: readonly DocumentMark[]): DocumentNode[] {
  const [src, alt, title] = ["src", "alt", "title"].map((name) => attributeOf(element, name));
  const [width, height] = ["width", "height"].map((name) => Number(attributeOf(element, name)));
  const size = { ...(width! > 0 && { width }), ...(height! > 0 && { height }) };
  const links = marks.filter(({ type }) => type === "link");
  return src ? [{ type: "image", attrs: { src, alt, title, ...size }, marks: links }] : [];
}

/** The formula of a drawn one: as documents, this system's and most others' pages carry it beside its drawing. */
function readFormula(element: Element, isDisplay: boolean): DocumentNode[] {
  const source = attributeOf(element, "data-latex") ?? textOf(findNamed([element], "annotation"));
  const latex = source.trim();
  if (latex) return [{ type: isDisplay ? "mathematicsBlock" : "mathematics", attrs: { latex } }];
  return readText(textOf(element), []);
}

/** Tidies blanks: none at the ends of a line, and one between words, whichever marks they have. */
function tidy(words: readonly DocumentNode[]): DocumentNode[] {
  const tidied: DocumentNode[] = [];
  let endsWithBlank = true;
  for (const word of words) {
    const text: string | undefined = endsWithBlank ? word.text?.trimStart() : word.text;
    if (word.type === "text" && !text) continue;
    tidied.push(word.type === "text" ? { ...word, text: text! } : word);
    endsWithBlank = word.type === "hardBreak" || (word.type === "text" && text!.endsWith(" "));
  }
  const last = tidied.at(-1);
  if (last?.type === "hardBreak") return tidy(tidied.slice(0, -1));
  if (last?.text?.endsWith(" ")) {
    const text = last.text.slice(0, -1);
    return text ? [...tidied.slice(0, -1), { ...last, text }] : tidy(tidied.slice(0, -1));
  }
  return tidied;
}

// ---- Marks

const MARKS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    strong: "bold",
    b: "bold",
    em: "italic",
    i: "italic",
    cite: "italic",
    s: "strike",
    del: "strike",
    strike: "strike",
    u: "underline",
    ins: "underline",
    code: "code",
    kbd: "code",
    samp: "code",
    tt: "code",
  }),
);

function marksOf(element: Element): DocumentMark[] {
  const { tagName } = element;
  const mark = MARKS.get(tagName);
  const styles = stylesOf(element);
  const own = attributeOf(element, "data-color");
  const href = tagName === "a" ? attributeOf(element, "href") : undefined;
  const background =
    (tagName === "mark" && own) ||
    ownColor("background", styles["background-color"] ?? (tagName === "mark" ? "yellow" : ""));
  const color = ownColor("text", styles.color ?? (tagName === "font" ? attributeOf(element, "color") : ""));
  const isBold = /^(bold|[6-9]00)$/.test(styles["font-weight"] ?? "");
  const lines = `${styles["text-decoration"] ?? ""} ${styles["text-decoration-line"] ?? ""}`;
  return [
    ...(mark && !isPlain(tagName, styles) ? [{ type: mark }] : []),
    // what leads to a place in the page leads nowhere from a document
    ...(href && !href.startsWith("#") ? [{ type: "link", attrs: { href } }] : []),
    ...(isBold ? [{ type: "bold" }] : []),
    ...(styles["font-style"] === "italic" ? [{ type: "italic" }] : []),
    ...(lines.includes("underline") && tagName !== "a" ? [{ type: "underline" }] : []),
    ...(lines.includes("line-through") ? [{ type: "strike" }] : []),
    ...(isColor(background) ? [{ type: "highlight", attrs: { color: background } }] : []),
    ...(isColor(color) && tagName !== "a" ? [{ type: "textStyle", attrs: { color } }] : []),
  ];
}

/** Some programs put a whole text into an element for bold words, and say beside it that it isn't bold. */
const isPlain = (tagName: string, styles: Record<string, string>) =>
  MARKS.get(tagName) === "bold" && /^(normal|[1-5]00)$/.test(styles["font-weight"] ?? "");

/** The colour of a document that is nearest to one of a page, and can be read in both themes. */
const ownColor = (side: ColorSide, color = "") => nearestColor(side, color) ?? "";

function stylesOf(element: Element): Record<string, string> {
  const rules = (attributeOf(element, "style") ?? "").split(";").map((rule) => rule.split(":"));
  return Object.fromEntries(
    rules.flatMap(([name = "", ...value]) =>
      value.length > 0 ? [[name.trim().toLowerCase(), value.join(":").trim()]] : [],
    ),
  );
}

const classesOf = ({ properties }: Element): string[] =>
  Array.isArray(properties.className) ? properties.className.map(String) : [];

/** An element's attribute by the name that it has in the page's source. */
function attributeOf({ properties }: Element, name: string): string | undefined {
  const key = name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());
  const value = properties[ATTRIBUTES[key] ?? key];
  if (value === undefined || value === null || value === false) return undefined;
  return Array.isArray(value) ? value.join(" ") : String(value);
}

const ATTRIBUTES: Record<string, string> = { colspan: "colSpan", rowspan: "rowSpan" };
