// Runs by itself in a frame that has no origin and reaches nothing: see `FRAME_SCRIPT`.
import { renderAsync } from "docx-preview";
import { zipSync } from "fflate";
import { FRAME_READY, type FrameContent, type FrameWish } from "#protocol/host/content.ts";
import { type Budget, listArchive, unpackWhole } from "../../archive.ts";
import type { DocxOutcome } from "./outcome.ts";
import { addFallbackFonts } from "./fallbackFonts.ts";
import { PAGE_MARKS, READING_MARKS, prepareXml, readTabs } from "./prepareXml.ts";

/** How much a document may unpack to, whatever it says of itself: as much as one of 50 MB does. */
const MAX_UNPACKED_BYTES = 400 * 1024 * 1024;
/** The longest text of a file that is drawn: texts, styles and lists become thousands of elements each. */
const MAX_XML_BYTES = 60 * 1024 * 1024;
/** The room around a page, in pixels. */
const GAP_PX = 24;

const tell = (message: DocxOutcome | FrameWish) => parent.postMessage(message, "*");

addEventListener("message", function take({ source, data }: MessageEvent<FrameContent>) {
  // frames reach each other: only the page around this one says what it shows
  if (source !== parent || typeof data !== "object" || !("bytes" in data)) return;
  removeEventListener("message", take);
  void show(data.bytes as Uint8Array<ArrayBuffer>);
});
addEventListener("click", openLink);
addEventListener("resize", fit);
parent.postMessage(FRAME_READY, "*");

async function show(bytes: Uint8Array<ArrayBuffer>) {
  try {
    const measureTabs = holdLateWork();
    await renderAsync(await prepare(bytes), document.body, undefined, {
      ignoreLastRenderedPageBreak: false,
      // the places of tabs
      experimental: true,
      renderChanges: true,
      renderComments: true,
      // whole web pages within the document
      renderAltChunks: false,
    });
    // behind the renderer's own
    document.body.append(Object.assign(document.createElement("style"), { textContent: LOOK }));
    numberPages();
    showReadings();
    addFallbackFonts();
    keepLooksToCells();
    matchNumbers();
    mendFormulas();
    measureTabs();
    fit();
    tell({ "norvane:docx": "shown" });
  } catch (error) {
    document.body.replaceChildren();
    tell({ "norvane:docx": "failed", message: error instanceof Error ? error.message : String(error) });
  }
}

/** The renderer measures its tabs half a second later, when its pages may have another size: that is done in time. */
function holdLateWork(): () => void {
  const late: (() => void)[] = [];
  const { setTimeout } = globalThis;
  globalThis.setTimeout = ((work: () => void, time?: number) =>
    time === 500 ? late.push(work) : setTimeout(work, time)) as typeof setTimeout;
  return () => {
    globalThis.setTimeout = setTimeout;
    // it means the words behind a tab, and the browser would measure the whole paragraph
    Range.prototype.setEndAfter = function (paragraph) {
      this.setEnd(paragraph, paragraph.childNodes.length);
    };
    for (const work of late) work();
  };
}

/** The same document, ready to be drawn. However little it weighs, it can't fill the memory. */
async function prepare(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array> {
  const all: Budget = { bytes: MAX_UNPACKED_BYTES };
  const xml: Budget = { bytes: MAX_XML_BYTES };
  const files: Record<string, Uint8Array> = {};
  for (const file of listArchive(bytes))
    files[file.name] = await unpackWhole(file, /\.(xml|rels)$/i.test(file.name) ? xml : all);
  const read = (name: string) => new TextDecoder().decode(files[name]);
  const tabs = readTabs(read("word/styles.xml"));
  for (const name of Object.keys(files))
    if (TEXTS.test(name)) files[name] = new TextEncoder().encode(prepareXml(read(name), tabs));
  return zipSync(files, { level: 0 });
}

const TEXTS = /^word\/(document|styles|numbering|header\d*|footer\d*|footnotes|endnotes)\.xml$/;

function numberPages() {
  const pages = [...document.querySelectorAll("section.docx")];
  for (const [at, page] of pages.entries()) {
    const walker = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode(); node; node = walker.nextNode()) {
      const { textContent: text } = node;
      if (text === PAGE_MARKS.PAGE) node.textContent = String(at + 1);
      if (text === PAGE_MARKS.NUMPAGES) node.textContent = String(pages.length);
    }
  }
}

/** Shows readings above the words that they help to read. */
function showReadings() {
  const { words, reading, end } = READING_MARKS;
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const marked: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.data.startsWith(words) && text.data.endsWith(end)) marked.push(text);
  }
  for (const text of marked) {
    const [base = "", aid = ""] = text.data.slice(1, -1).split(reading);
    const ruby = document.createElement("ruby");
    ruby.append(base, Object.assign(document.createElement("rt"), { textContent: aid }));
    text.replaceWith(ruby);
  }
}

/** What a style says of a table's first row, the renderer also says of every table as a whole. */
function keepLooksToCells() {
  for (const { cssRules } of document.styleSheets)
    for (const rule of cssRules) {
      const [, cells] =
        (rule instanceof CSSStyleRule && /^\.docx table, (.* t[rd]\..*)$/.exec(rule.selectorText)) || [];
      if (cells) (rule as CSSStyleRule).selectorText = cells;
    }
}

/** The number of a heading has the heading's look, which the renderer gives to its words alone. */
function matchNumbers() {
  const probe = document.createElement("span");
  const looks = new Map<string, string>();
  for (const paragraph of document.querySelectorAll<HTMLElement>("p[class*='-num-']")) {
    if (looks.has(paragraph.className)) continue;
    paragraph.append(probe);
    const { fontFamily, fontSize, fontWeight, color } = getComputedStyle(probe);
    const selector = `p.${paragraph.className.trim().split(/\s+/).join(".")}`;
    const look = `font-family: ${fontFamily}; font-size: ${fontSize}; font-weight: ${fontWeight}; color: ${color};`;
    looks.set(paragraph.className, `${selector}::before { ${look} }`);
  }
  probe.remove();
  const textContent = [...looks.values()].join("\n");
  document.body.append(Object.assign(document.createElement("style"), { textContent }));
}

/** The renderer writes each part of a formula as a quotation, and puts what belongs together below each other. */
function mendFormulas() {
  const make = (name: string, ...content: (Node | string)[]) => {
    const element = document.createElementNS("http://www.w3.org/1998/Math/MathML", name);
    element.append(...content);
    return element;
  };
  for (const text of document.querySelectorAll("math ms"))
    text.replaceWith(
      ...(text.textContent.match(/\d+(?:[.,]\d+)*|\p{L}+|\s+|./gu) ?? []).map((part) =>
        make(/^\d/.test(part) ? "mn" : /^\p{L}/u.test(part) ? "mi" : /^\s/.test(part) ? "mtext" : "mo", part),
      ),
    );
  for (const group of document.querySelectorAll("math :is(mn, mo)"))
    if (group.childElementCount > 0) group.replaceWith(make("mrow", ...group.childNodes));
  for (const both of document.querySelectorAll("msup > mrow:first-child > msub:only-child")) {
    const above = both.parentElement!.nextElementSibling;
    if (above) both.parentElement!.parentElement!.replaceWith(make("msubsup", ...both.childNodes, above));
  }
  for (const sum of document.querySelectorAll("munderover"))
    if (/^[∫∬∭∮]$/.test(sum.firstElementChild?.textContent ?? ""))
      sum.replaceWith(make("msubsup", ...sum.childNodes));
  for (const accented of document.querySelectorAll("mover"))
    if (/^[\^~¯˘˙¨ˇ→]$/.test(accented.lastElementChild?.textContent ?? ""))
      accented.setAttribute("accent", "true");
  // one in a line of its own lies in an element for that
  for (const formula of document.querySelectorAll("span > math")) formula.setAttribute("display", "block");
}

/** Fits the pages to the pane: as narrow as that, and no larger than they are. */
function fit() {
  const pages = [...document.querySelectorAll<HTMLElement>(".docx-wrapper > section")];
  const widest = pages.reduce((most, page) => Math.max(most, page.offsetWidth), 1);
  const zoom = Math.min(1, (innerWidth - 2 * GAP_PX) / widest);
  document.querySelector<HTMLElement>(".docx-wrapper")?.style.setProperty("zoom", String(zoom));
}

/** Opens a link for the frame, which would lose its document by following it. */
function openLink(event: MouseEvent) {
  const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
  const address = link?.getAttribute("href");
  if (!link || !address || address.startsWith("#")) return;
  event.preventDefault();
  tell({ "norvane:open": link.href });
}

const LOOK = `
  :root { color-scheme: light dark; scrollbar-width: thin; scrollbar-color: rgb(128 128 128 / 0.6) transparent; }
  body { margin: 0; }
  .docx-wrapper { background: none; padding: 12px ${GAP_PX}px 0; }
  .docx-wrapper > section.docx {
    color-scheme: light;
    margin-bottom: 12px;
    box-shadow: 0 0 0 1px rgb(128 128 128 / 0.3);
  }
  section.docx > ol::before {
    content: "";
    display: block;
    width: 144px;
    margin: 0 0 6px -40px;
    border-top: 1px solid;
  }
  .docx-comment-ref { font-size: 0; }
  .docx-comment-ref::before {
    content: "";
    display: inline-block;
    width: 9px;
    height: 8px;
    margin: 0 2px 5px;
    border-radius: 3px 3px 3px 0;
    background: #e8b931;
  }
`;
