import { pxToPt } from "#protocol/slides/units.ts";
import { cssFontSizeToPt, isElement, isText, parseHtml } from "./htmlStyles.ts";
import { plainColor } from "./plainColors.ts";

const BLOCKS = /^(?:P|UL|OL|DIV|H[1-6]|BLOCKQUOTE|PRE|TABLE|HR|LABEL)$/;
/** How large headings are, as a share of the letters around them. */
const HEADINGS = [2, 1.5, 1.17, 1, 1, 1];
/** The size of letters that say none, in points. */
export const DEFAULT_SIZE = 12;
const CODE_FONT = "Consolas";

/**
 * Paragraphs and lists alone, of anything that a text may hold: office files know nothing else. Cells of tables keep all
 * their spaces.
 */
export function inParagraphs(html: string, size = DEFAULT_SIZE, keepsSpaces = false): string {
  if (!html) return html;
  const body = parseHtml(html);
  const result = document.createElement("div");
  plainLooks(body, size);
  collect(body, result, size);
  if (!keepsSpaces) for (const paragraph of result.querySelectorAll("p")) joinSpaces(paragraph);
  return result.innerHTML;
}

const PIXELS: Readonly<Record<string, number>> = {
  "x-small": 10,
  small: 13,
  medium: 16,
  large: 18,
  "x-large": 24,
  "xx-large": 32,
};
const OF_PAGE = 12;
/** From which weight on letters count as bold: files know only bold letters and others. */
const SEMIBOLD = 600;

/** Sizes in points, and colours by their digits: people who write HTML have many other words for both. */
function plainLooks(around: HTMLElement, size: number): void {
  for (const element of around.children as HTMLCollectionOf<HTMLElement>) {
    const { style } = element;
    if (element.tagName === "CODE") {
      style.fontFamily ||= CODE_FONT;
      style.fontSize ||= "0.9em";
    }
    const own = pointsOfLetters(style.fontSize, size);
    if (own) style.fontSize = `${own}pt`;
    const letters = cssFontSizeToPt(style.fontSize) ?? size;
    const spacing = /^(-?[\d.]+)em$/.exec(style.letterSpacing)?.[1];
    if (spacing) style.letterSpacing = `${Number(spacing) * letters}pt`;
    if (Number(style.fontWeight) >= SEMIBOLD) style.fontWeight = "bold";
    if (style.color) style.color = plainColor(style.color);
    if (style.backgroundColor) style.backgroundColor = plainColor(style.backgroundColor);
    for (const name of ["color", "data-color", "data-bullet-color"]) {
      const said = element.getAttribute(name);
      if (said) element.setAttribute(name, plainColor(said));
    }
    plainLooks(element, letters);
  }
}

function pointsOfLetters(text: string, around: number): number | undefined {
  const [, number, unit] = /^([\d.]+)(em|rem|%)$/.exec(text) ?? [];
  const pixels = PIXELS[text];
  if (!number) return pixels && pxToPt(pixels);
  const points = Number(number) * (unit === "rem" ? OF_PAGE : unit === "%" ? around / 100 : around);
  return Math.round(points * 10) / 10;
}

/** Joins spaces as browsers draw them: several as one, and none where a line begins or ends. */
function joinSpaces(paragraph: HTMLElement): void {
  const nodes = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  let last: Text | undefined;
  while (nodes.nextNode()) {
    const node = nodes.currentNode;
    if (isText(node)) {
      const text = node.data.replace(/[ \t\r\n\f]+/g, " ");
      node.data = !last || last.data.endsWith(" ") ? text.replace(/^ /, "") : text;
      if (node.data) last = node;
    } else if (isElement(node) && node.tagName === "BR") last = undefined;
  }
  if (last) last.data = last.data.replace(/ $/, "");
}

/** Puts the blocks within an element below another one; words without a paragraph get one. */
function collect(from: Element, to: Element, size: number): void {
  let open: HTMLElement | undefined;
  // it loses them on the way
  for (const node of Array.from(from.childNodes)) {
    if (isText(node) && !node.data.trim() && !open) continue;
    if (!isElement(node) || !BLOCKS.test(node.tagName)) {
      if (isElement(node) && node.tagName === "INPUT") {
        open ??= to.appendChild(document.createElement("p"));
        open.append(node.hasAttribute("checked") ? "☑ " : "☐ ");
      } else {
        open ??= to.appendChild(document.createElement("p"));
        open.append(node);
      }
      continue;
    }
    open = undefined;
    addBlock(node, to, size);
  }
}

function addBlock(block: HTMLElement, to: Element, size: number): void {
  const { tagName: tag } = block;
  if (tag === "P") to.append(block);
  else if (isTaskList(block)) to.append(...tasksOf(block, size));
  else if (tag === "UL" || tag === "OL") to.append(listOf(block, size));
  else if (/^H[1-6]$/.test(tag)) {
    const letters = document.createElement("strong");
    letters.style.fontSize =
      block.style.fontSize || `${Math.round(size * HEADINGS[Number(tag[1]) - 1]! * 10) / 10}pt`;
    letters.append(...block.childNodes);
    to.append(paragraphLike(block, letters));
  } else if (tag === "PRE")
    for (const line of (block.textContent ?? "").replace(/\n$/, "").split("\n")) {
      const letters = document.createElement("span");
      letters.style.fontFamily = CODE_FONT;
      letters.textContent = line.replace(/ (?= )|^ /g, "\u00a0");
      to.append(paragraphLike(block, letters));
    }
  else if (tag === "TABLE")
    for (const row of block.querySelectorAll("tr")) {
      const words = [...row.children].map((cell) => cell.textContent?.trim() ?? "");
      to.append(paragraphLike(block, document.createTextNode(words.join("\t"))));
    }
  else if (tag !== "HR") {
    // what it says of its letters holds for all within it
    const around = block.cloneNode() as HTMLElement;
    collect(block, around, size);
    to.append(around);
  }
}

function paragraphLike(block: HTMLElement, words: Node): HTMLElement {
  const paragraph = document.createElement("p");
  paragraph.style.cssText = block.style.cssText;
  paragraph.append(words);
  return paragraph;
}

function listOf(list: HTMLElement, size: number): HTMLElement {
  const copy = list.cloneNode() as HTMLElement;
  const mark = list.tagName === "UL" && markOf(list);
  if (mark) copy.setAttribute(MARK, mark);
  for (const item of list.children as HTMLCollectionOf<HTMLElement>)
    if (item.tagName === "LI") copy.append(itemOf(item, size));
    // some programs put a list directly into a list
    else addBlock(item, copy.lastElementChild ?? copy.appendChild(document.createElement("li")), size);
  return copy;
}

function itemOf(item: Element, size: number): HTMLElement {
  const place = item.cloneNode() as HTMLElement;
  collect(item, place, size);
  if (!place.hasChildNodes()) place.append(document.createElement("p"));
  return place;
}

const MARK = "data-bullet-char";
const NAMED_MARKS: Readonly<Record<string, string>> = { disc: "•", circle: "◦", square: "▪" };

/** What the page draws before the lines of a list. */
function markOf(list: HTMLElement): string | undefined {
  const own = list.getAttribute(MARK);
  if (own) return own;
  const said = NAMED_MARKS[list.style.listStyleType];
  return said ?? (list.parentElement?.closest("ul") ? NAMED_MARKS["circle"] : undefined);
}

const isTaskList = (list: Element) => list.matches("ul.task-list, ul[data-type=taskList]");

/** Lists to tick off are unknown to office programs: their boxes become marks, of which each list has one kind. */
const tasksOf = (list: Element, size: number): HTMLElement[] =>
  [...list.children].map((item) => {
    const isDone =
      item.getAttribute("data-checked") === "true" || item.querySelector(":scope input[checked]");
    for (const box of item.querySelectorAll(":scope > label, :scope > input"))
      if (!box.textContent?.trim()) box.remove();
    const single = document.createElement("ul");
    single.setAttribute(MARK, isDone ? "☑" : "☐");
    single.append(itemOf(item, size));
    return single;
  });
