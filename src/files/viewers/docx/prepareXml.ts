const WORD = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

/** What the paragraphs of a style do at a tab, by the style's id. */
export type TabsOfStyles = ReadonlyMap<string, Element>;

export function readTabs(styles: string): TabsOfStyles {
  const xml = new DOMParser().parseFromString(styles, "application/xml");
  const byId = new Map(all(xml, "style").map((style) => [valueOf(style, "styleId"), style]));
  const tabsOf = (id: string, depth = 0): Element | undefined => {
    const style = depth < 10 ? byId.get(id) : undefined;
    return style && (all(style, "tabs")[0] ?? tabsOf(valueOf(own(style, "basedOn")), depth + 1));
  };
  return new Map([...byId.keys()].flatMap((id) => (tabsOf(id) ? [[id, tabsOf(id)!]] : [])));
}

/** Rewrites what the renderer doesn't know, or takes for something else, so that it draws what was meant. */
export function prepareXml(text: string, tabs: TabsOfStyles): string {
  const xml = new DOMParser().parseFromString(text, "application/xml");
  if (xml.querySelector("parsererror")) return text;
  placeTabs(xml, tabs);
  for (const step of [
    chooseNewForm,
    markMoves,
    markReadings,
    markPageNumbers,
    nameSymbols,
    sizePages,
    breakPages,
    wrapText,
    wrapBoxes,
    markTables,
    drawBorders,
    nameFormulas,
  ])
    step(xml);
  return new XMLSerializer().serializeToString(xml);
}

const all = (xml: Document | Element, name: string): Element[] => [...xml.getElementsByTagNameNS("*", name)];
const own = (element: Element, name: string): Element | undefined =>
  [...element.children].find(({ localName }) => localName === name);
const valueOf = (element: Element | undefined, name = "val") => element?.getAttributeNS(WORD, name) ?? "";

function make(xml: Document, name: string, attributes: Record<string, string> = {}, ...children: Element[]) {
  const element = xml.createElementNS(WORD, `w:${name}`);
  for (const [key, value] of Object.entries(attributes)) element.setAttributeNS(WORD, `w:${key}`, value);
  element.append(...children);
  return element;
}

/** The renderer asks only the paragraph itself. */
function placeTabs(xml: Document, tabs: TabsOfStyles) {
  for (const properties of all(xml, "pPr")) {
    const inherited = tabs.get(valueOf(own(properties, "pStyle")));
    if (inherited && !own(properties, "tabs")) properties.append(xml.importNode(inherited, true));
  }
}

/** Pictures often come in two forms; in the older one they lie on the text. */
function chooseNewForm(xml: Document) {
  for (const alternatives of all(xml, "AlternateContent")) {
    const choice = own(alternatives, "Choice");
    const hasPicture = choice && all(choice, "pic").length > 0;
    if (hasPicture) alternatives.replaceWith(...choice.children);
  }
}

/**
 * Marks what was moved while changes were tracked: it shows as deleted there and added here, and would be missing in
 * both places.
 */
function markMoves(xml: Document) {
  for (const [name, known] of [
    ["moveFrom", "del"],
    ["moveTo", "ins"],
  ] as const)
    for (const moved of all(xml, name)) {
      const change = make(xml, known, {}, ...moved.children);
      for (const { namespaceURI, name, value } of moved.attributes)
        change.setAttributeNS(namespaceURI, name, value);
      moved.replaceWith(change);
    }
}

/** Stand around Chinese or Japanese words and the reading aid above them. */
export const READING_MARKS = { words: "\ue4a2", reading: "\ue4a3", end: "\ue4a4" };

/** Marks words with an aid to reading them, as they would be missing. */
function markReadings(xml: Document) {
  for (const ruby of all(xml, "ruby")) {
    const run = ruby.parentElement;
    const [words, reading] = [own(ruby, "rubyBase"), own(ruby, "rt")];
    const look = words && all(words, "rPr")[0];
    if (run?.localName !== "r" || !words || !reading) continue;
    const text = make(xml, "t");
    text.textContent = `${READING_MARKS.words}${words.textContent.trim()}${READING_MARKS.reading}${reading.textContent.trim()}${READING_MARKS.end}`;
    run.replaceWith(make(xml, "r", {}, ...(look ? [look] : []), text));
  }
}

/** Stand where a page's number belongs, and how many there are: only who has drawn them knows. */
export const PAGE_MARKS = { PAGE: "\ue4a0", NUMPAGES: "\ue4a1" };

/** Files hold the numbers that they had on their last page, or none. */
function markPageNumbers(xml: Document) {
  const markFor = (instruction: string) => {
    const mark = /^\s*(PAGE|NUMPAGES)\b/i.exec(instruction)?.[1]?.toUpperCase();
    if (!mark) return undefined;
    const text = make(xml, "t");
    text.textContent = PAGE_MARKS[mark as keyof typeof PAGE_MARKS];
    return make(xml, "r", {}, text);
  };
  for (const field of all(xml, "fldSimple")) {
    const mark = markFor(valueOf(field, "instr"));
    if (mark) field.replaceWith(mark);
  }
  for (const instruction of all(xml, "instrText")) {
    const mark = markFor(instruction.textContent);
    if (!mark || !instruction.parentElement) continue;
    let end: Element = instruction.parentElement;
    // what stood there last lies between two marks of the field's own
    for (let next = end.nextElementSibling; next && !isFieldEnd(end); next = end.nextElementSibling) {
      if (own(next, "fldChar")) end = next;
      else next.remove();
    }
    end.after(mark);
  }
}

const isFieldEnd = (run: Element) => valueOf(own(run, "fldChar"), "fldCharType") === "end";

/** Names the letters of fonts that have their own: few computers have these. */
function nameSymbols(xml: Document) {
  for (const symbol of all(xml, "sym")) {
    const letter = SYMBOLS[valueOf(symbol, "font")]?.[Number.parseInt(valueOf(symbol, "char"), 16) & 0xff];
    if (!letter) continue;
    const text = make(xml, "t");
    text.textContent = letter;
    symbol.replaceWith(text);
  }
  for (const level of all(xml, "lvl")) {
    const text = own(level, "lvlText");
    const fonts = all(level, "rFonts")[0];
    const table = SYMBOLS[valueOf(fonts, "ascii")] ?? SYMBOLS["Symbol"]!;
    const written = valueOf(text).replace(
      /[\uf000-\uf0ff]/g,
      (sign) => table[sign.charCodeAt(0) & 0xff] ?? "•",
    );
    if (!text || written === valueOf(text)) continue;
    text.setAttributeNS(WORD, "w:val", written);
    fonts?.remove();
  }
}

const SYMBOLS: Partial<Record<string, Partial<Record<number, string>>>> = {
  Symbol: {
    0x2d: "–",
    0xa8: "♦",
    0xae: "→",
    0xb0: "°",
    0xb1: "±",
    0xb3: "≥",
    0xb4: "×",
    0xb7: "•",
    0xde: "⇒",
  },
  Wingdings: {
    0x6c: "●",
    0x6e: "■",
    0x6f: "□",
    0x71: "❑",
    0x76: "❖",
    0x9f: "•",
    0xa7: "▪",
    0xa8: "◻",
    0xd8: "➢",
    0xe0: "→",
    0xe8: "➔",
    0xfb: "✗",
    0xfc: "✓",
    0xfd: "☒",
    0xfe: "☑",
  },
};

/** Some programs leave the size of the paper to the reader. In twentieths of a point. */
function sizePages(xml: Document) {
  for (const section of all(xml, "sectPr")) {
    if (!own(section, "pgSz")) section.append(make(xml, "pgSz", { w: "12240", h: "15840" }));
    if (own(section, "pgMar")) continue;
    const margins = {
      top: "1440",
      right: "1440",
      bottom: "1440",
      left: "1440",
      header: "720",
      footer: "720",
    };
    section.append(make(xml, "pgMar", { ...margins, gutter: "0" }));
  }
}

/** A section begins on a page of its own, unless it says something else. */
function breakPages(xml: Document) {
  const sections = all(xml, "sectPr");
  for (const [at, section] of sections.entries()) {
    const paragraph = section.closest("p");
    const next = sections[at + 1];
    if (!paragraph || !next || valueOf(own(next, "type")) === "continuous") continue;
    paragraph.append(make(xml, "r", {}, make(xml, "br", { type: "page" })));
  }
}

/** The text flows around a picture only where that stands at one side. */
function wrapText(xml: Document) {
  for (const anchor of all(xml, "anchor")) {
    const place = own(anchor, "positionH");
    const offset = place && own(place, "posOffset");
    const wraps = ["wrapSquare", "wrapTight", "wrapThrough"].some((name) => own(anchor, name));
    if (!offset || !wraps) continue;
    const centre = Number(offset.textContent) + Number(own(anchor, "extent")?.getAttribute("cx")) / 2;
    const align = xml.createElementNS(place.namespaceURI, "wp:align");
    align.textContent = centre > TEXT_MIDDLE_EMU ? "right" : "left";
    offset.replaceWith(align);
  }
}

/** Wraps boxes with words of their own, as they would lie on the text. */
function wrapBoxes(xml: Document) {
  for (const wrap of all(xml, "wrap")) {
    const box = wrap.parentElement;
    const type = wrap.getAttribute("type");
    if (!box || all(box, "txbxContent").length === 0 || !type || type === "none") continue;
    const style = box.getAttribute("style") ?? "";
    const valueOf = (name: string) => new RegExp(`(?:^|;)${name}:([^;]*)`).exec(style)?.[1] ?? "";
    const centre = toEmu(valueOf("margin-left")) + toEmu(valueOf("width")) / 2;
    const side = valueOf("mso-position-horizontal");
    const isRight = side === "right" || (side !== "left" && centre > TEXT_MIDDLE_EMU);
    const size = `width:${valueOf("width")};height:${valueOf("height")}`;
    const place =
      type === "topAndBottom"
        ? "display:block"
        : isRight
          ? "float:right;margin-left:9pt"
          : "float:left;margin-right:9pt";
    box.setAttribute("style", `${size};${place}`);
  }
}

function toEmu(length: string): number {
  const [, number = "0", unit = ""] = /^(-?[\d.]+)(\w*)$/.exec(length.trim()) ?? [];
  return Number(number) * ({ in: 914_400, cm: 360_000, mm: 36_000, px: 9_525 }[unit] ?? 12_700);
}

/** Half of what a page has between its margins, in the file's own measure. */
const TEXT_MIDDLE_EMU = 2_900_000;

/** Notes which rows and columns of a table have a look of their own: some programs leave that to the reader. */
function markTables(xml: Document) {
  for (const table of all(xml, "tbl")) {
    const look = all(table, "tblLook")[0];
    if (!look || all(table, "cnfStyle").length > 0) continue;
    const bits = Number.parseInt(valueOf(look), 16) || 0;
    const has = (name: string, bit: number) =>
      (valueOf(look, name) || Number((bits & bit) > 0)).toString() === "1";
    const [hasHead, hasFirst, isPlain] = [
      has("firstRow", 0x20),
      has("firstColumn", 0x80),
      has("noHBand", 0x200),
    ];
    const rows = [...table.children].filter(({ localName }) => localName === "tr");
    for (const [at, row] of rows.entries()) {
      const isHead = hasHead && at === 0;
      const isOdd = (at - Number(hasHead)) % 2 === 0;
      const band = isHead || isPlain ? "00" : isOdd ? "10" : "01";
      const cells = [...row.children].filter(({ localName }) => localName === "tc");
      for (const [column, cell] of cells.entries()) {
        const first = hasFirst && column === 0;
        const properties = own(cell, "tcPr") ?? make(xml, "tcPr");
        const val = `${Number(isHead)}0${Number(first)}000${band}0000`;
        properties.prepend(make(xml, "cnfStyle", { val }));
        cell.prepend(properties);
      }
      const properties = own(row, "trPr") ?? make(xml, "trPr");
      properties.prepend(make(xml, "cnfStyle", { val: `${Number(isHead)}00000${band}0000` }));
      row.prepend(properties);
    }
  }
}

/** A line of which no width or colour is said is a thin black one, not none. Widths are in eighths of a point. */
function drawBorders(xml: Document) {
  for (const borders of ["tblBorders", "tcBorders", "pBdr"].flatMap((name) => all(xml, name)))
    for (const line of borders.children) {
      if (!valueOf(line, "sz")) line.setAttributeNS(WORD, "w:sz", "4");
      if (!valueOf(line, "color")) line.setAttributeNS(WORD, "w:color", "auto");
    }
}

const MATH = "http://schemas.openxmlformats.org/officeDocument/2006/math";

/** Turns parts of formulas of which the renderer draws nothing at all into others that it knows. */
function nameFormulas(xml: Document) {
  const makeMath = (name: string, ...children: Element[]) => {
    const element = xml.createElementNS(MATH, `m:${name}`);
    element.append(...children);
    return element;
  };
  const setting = (name: string, value: string) => {
    const element = makeMath(name);
    element.setAttributeNS(MATH, "m:val", value);
    return element;
  };
  const contentOf = (element: Element) =>
    [...element.children].filter(({ localName }) => !localName.endsWith("Pr"));
  for (const both of all(xml, "sSubSup")) {
    const [base, below, above] = contentOf(both);
    if (base && below && above)
      both.replaceWith(makeMath("sSup", makeMath("e", makeMath("sSub", base, below)), above));
  }
  for (const upper of all(xml, "limUpp")) {
    const look = makeMath("groupChrPr", setting("vertJc", "bot"));
    upper.replaceWith(makeMath("groupChr", look, ...contentOf(upper)));
  }
  for (const accent of all(xml, "acc")) {
    const sign = all(accent, "chr")[0]?.getAttributeNS(MATH, "val") ?? "\u0302";
    const look = makeMath("groupChrPr", setting("chr", ACCENTS[sign] ?? sign), setting("vertJc", "bot"));
    accent.replaceWith(makeMath("groupChr", look, ...contentOf(accent)));
  }
  for (const name of ["borderBox", "phant"])
    for (const box of all(xml, name)) box.replaceWith(makeMath("box", ...contentOf(box)));
}

/** Accents by the signs that files have for them, which lie on the letter before. */
const ACCENTS: Partial<Record<string, string>> = {
  "\u0302": "^",
  "\u0303": "~",
  "\u0304": "¯",
  "\u0305": "¯",
  "\u0306": "˘",
  "\u0307": "˙",
  "\u0308": "¨",
  "\u030c": "ˇ",
  "\u20d7": "→",
};
