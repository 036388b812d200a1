import { shifted } from "#protocol/docs/shifted.ts";

/**
 * HTML of other programs, in the words of documents. They write the same things in ways of their own: an office program
 * has no lists but paragraphs that look like items, web pages have boxes in place of to-dos and drawn formulas.
 */
export function cleanPastedHtml(html: string): string {
  // our own documents say by themselves what they hold
  if (html.includes("data-pm-slice")) return html;
  const { body } = new DOMParser().parseFromString(html, "text/html");
  for (const element of body.querySelectorAll("style, script, title, meta, link")) element.remove();
  // their own look, which links have here by themselves
  for (const word of body.querySelectorAll<HTMLElement>("a[href] [style]"))
    for (const look of ["color", "text-decoration"]) word.style.removeProperty(look);
  makeOfficeLists(body);
  makeTodos(body);
  makeFormulas(body);
  for (const place of ["sub", "sup"] as const)
    for (const words of body.querySelectorAll(place))
      if (words.childElementCount === 0) words.textContent = shifted(words.textContent ?? "", place);
  makeBlankLines(body);
  return body.innerHTML;
}

interface Item {
  list: string;
  level: number;
  isNumbered: boolean;
  /** Which point of the list the item is, as far as its sign tells. */
  number: number;
}

/** Paragraphs that stand side by side and say that they are items, each with its level. */
function makeOfficeLists(body: HTMLElement): void {
  /** The lists that are still going on, the outermost first. */
  let open: HTMLElement[] = [];
  let last = { list: "", element: null as Element | null };
  for (const paragraph of body.querySelectorAll<HTMLElement>('[style*="mso-list"]')) {
    const item = readItem(paragraph);
    if (!item) continue;
    if (last.list !== item.list || paragraph.previousElementSibling !== last.element) open = [];
    open.length = Math.min(open.length, item.level);
    while (open.length < item.level) {
      const list = body.ownerDocument.createElement(item.isNumbered ? "ol" : "ul");
      // behind a paragraph between two points it goes on
      if (list instanceof HTMLOListElement && item.number > 1) list.start = item.number;
      const parent = open.at(-1);
      if (parent)
        (parent.lastElementChild ?? parent.appendChild(body.ownerDocument.createElement("li"))).append(list);
      else paragraph.before(list);
      open.push(list);
    }
    const entry = body.ownerDocument.createElement("li");
    const text = body.ownerDocument.createElement("p");
    text.append(...paragraph.childNodes);
    entry.append(text);
    open.at(-1)!.append(entry);
    paragraph.remove();
    last = { list: item.list, element: open[0]! };
  }
}

function readItem(paragraph: HTMLElement): Item | null {
  const [, list = "", level] =
    /mso-list:\s*(\S*)\s+level(\d+)/i.exec(paragraph.getAttribute("style") ?? "") ?? [];
  if (!level) return null;
  // its dot or number stands there as text
  const sign = paragraph.querySelector('[style*="mso-list:Ignore" i], [style*="mso-list: Ignore" i]');
  const [, number] = /^\s*\(?([\p{L}\d]{1,4})[.)、]/u.exec(sign?.textContent ?? "") ?? [];
  sign?.remove();
  return {
    list,
    level: Math.min(Number(level), 9),
    isNumbered: number !== undefined,
    number: Number(number) || 1,
  };
}

function makeTodos(body: HTMLElement): void {
  for (const list of body.querySelectorAll("ul")) {
    const items = [...list.children];
    const checks = items.map(readCheck);
    if (items.length === 0 || checks.includes(null)) continue;
    list.dataset.type = "taskList";
    for (const [place, item] of items.entries()) {
      const { isChecked, sign } = checks[place]!;
      item.setAttribute("data-type", "taskItem");
      item.setAttribute("data-checked", String(isChecked));
      if (sign instanceof Text) sign.data = sign.data.replace(WRITTEN_BOX, "");
      else sign?.remove();
    }
  }
}

/** Whether an item is done, and what says so: a box, a picture of one, or its signs. */
function readCheck(item: Element): { isChecked: boolean; sign: ChildNode | null } | null {
  const box = item.querySelector(":scope > input[type=checkbox], :scope > p > input[type=checkbox]");
  if (box) return { isChecked: box.hasAttribute("checked"), sign: box };
  if (item.getAttribute("role") === "checkbox")
    return { isChecked: item.getAttribute("aria-checked") === "true", sign: item.querySelector("img") };
  const first = (item.querySelector(":scope > p:first-child") ?? item).firstChild;
  const [, check] = (first instanceof Text && WRITTEN_BOX.exec(first.data)) || [];
  return check ? { isChecked: check !== " ", sign: first } : null;
}

const WRITTEN_BOX = /^\s*\[([ xX])\]\s+/;

/** Makes formulas of drawn ones, which have with them what was written. */
function makeFormulas(body: HTMLElement): void {
  for (const source of body.querySelectorAll('annotation[encoding="application/x-tex"]')) {
    const display = source.closest(".katex-display, math[display=block]");
    const drawn = display ?? source.closest(".katex, mjx-container") ?? source.closest("math");
    const formula = body.ownerDocument.createElement(display ? "div" : "span");
    formula.dataset.type = display ? "mathematicsBlock" : "mathematics";
    formula.dataset.latex = source.textContent?.trim() ?? "";
    drawn?.replaceWith(formula);
  }
}

/** Between blocks, a break stands for an empty one; alone in a block it only keeps that open. */
function makeBlankLines(body: HTMLElement): void {
  for (const line of body.querySelectorAll("br")) {
    const parent = line.parentElement!;
    const [before, after] = [besides(line, "previousSibling"), besides(line, "nextSibling")];
    const isAlone = !before && !after;
    if (isAlone && parent.matches("div")) parent.replaceWith(emptyLine(body));
    else if (isAlone && parent.matches("p, li, td, th")) line.remove();
    else if (isBlock(before) && isBlock(after)) line.replaceWith(emptyLine(body));
    // some programs end with one
    else if (isBlock(before) && !after) line.remove();
  }
}

function besides(node: Node, side: "previousSibling" | "nextSibling"): Node | null {
  let next = node[side];
  while (next instanceof Text && !next.data.trim()) next = next[side];
  return next;
}

const emptyLine = (body: HTMLElement) => body.ownerDocument.createElement("p");

const isBlock = (node: Node | null) => node instanceof Element && node.matches(BLOCKS);

const BLOCKS = "p, div, ul, ol, table, blockquote, pre, h1, h2, h3, h4, h5, h6";
