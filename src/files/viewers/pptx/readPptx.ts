/*
 * Turns the bytes of a PPTX archive into the `Presentation` model. `readPptx` opens the package,
 * follows the slide list and has `readSlide` gather layout, master, theme, palette and fonts for
 * each slide into one `Surroundings`, which the readers beneath it share. Shapes are walked
 * recursively, and each group adds its own step to the function that places frames on the slide.
 * What a shape doesn't say itself comes from its sources, ordered master, layout, shape, so that
 * the last one that speaks wins. Parts and pictures are unpacked on demand and remembered for the
 * whole deck.
 */
import type { Presentation, SlideBackground, SlideElement, SlideGradient, SlidePage } from "./model.ts";
import { mediaTypeOf } from "#protocol/mediaTypes.ts";
import { type Budget, listArchive, type PackedFile, unpackWhole } from "../archive.ts";
import { colorIn, type Palette } from "./colors.ts";
import { drawnPath, shapePath } from "./shapePaths.ts";
import { escape, textToHtml } from "./slideText.ts";
import { all, child, children, numberOf, parseXml } from "./xml.ts";

/** What a deck of 100 MB may unpack to, whatever it says of itself. */
const MAX_XML_BYTES = 150 * 1024 * 1024;
/**
 * Counted apart from the XML, so that many pictures don't use up what the texts need.
 */
const MAX_MEDIA_BYTES = 400 * 1024 * 1024;
/**
 * Office lengths are in EMU, 914,400 to the inch; at 96 pixels to the inch that makes 9,525 for a
 * pixel. A width of 12,192,000 is 1280 pixels.
 */
const EMU_PX = 9_525;

/** Reads what a deck shows: texts, shapes, pictures and tables, with what they have from layout and master. */
export async function readPptx(bytes: Uint8Array<ArrayBuffer>, name: string): Promise<Presentation> {
  const archive = openPackage(bytes);
  const main = await archive.part("ppt/presentation.xml");
  if (!main) throw new Error("Invalid zip: it holds no presentation.");
  const size = child(main.xml, "sldSz");
  const slides = children(child(main.xml, "sldIdLst"), "sldId");
  const pages: SlidePage[] = [];
  // The list gives the order of the show, which the names of the slide files don't. An entry whose
  // part isn't found is passed over.
  for (const slide of slides) {
    const part = await archive.part(main.target(idOf(slide)) ?? "");
    // nobody sees hidden ones in a show
    if (part && part.xml.getAttribute("show") !== "0")
      pages.push(await readSlide(archive, part, pages.length + 1, child(main.xml, "defaultTextStyle")));
  }
  return {
    name: name.replace(/\.pptx$/i, ""),
    canvasWidth: Math.round((numberOf(size, "cx") ?? 12_192_000) / EMU_PX),
    canvasHeight: Math.round((numberOf(size, "cy") ?? 6_858_000) / EMU_PX),
    pages,
  };
}

const RELATIONS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
/**
 * The namespace matters: a `sldId` has a plain `id` too, which is not the one of the relationship.
 */
const idOf = (element: Element | undefined, name = "id") => element?.getAttributeNS(RELATIONS, name) ?? "";

interface Part {
  xml: Element;
  /** By the id of a relationship, or the end of its type. */
  target: (id: string) => string | undefined;
}

type Archive = ReturnType<typeof openPackage>;

/**
 * Gives access to the parts and pictures of one archive. Both caches and both budgets live as long
 * as the object returned, so one deck needs one call.
 */
function openPackage(bytes: Uint8Array<ArrayBuffer>) {
  const files = new Map(listArchive(bytes).map((file) => [file.name, file]));
  // Each budget is one object for the whole deck, handed to every unpacking, rather than a limit
  // for a single file.
  const [xml, media]: [Budget, Budget] = [{ bytes: MAX_XML_BYTES }, { bytes: MAX_MEDIA_BYTES }];
  // Holds promises, not results, so that a part asked for again while it is still being read isn't
  // unpacked twice. Layouts and masters are asked for by slide after slide.
  const parts = new Map<string, Promise<Part | undefined>>();
  const pictures = new Map<string, Promise<string>>();
  const readText = async (file: PackedFile) => new TextDecoder().decode(await unpackWhole(file, xml));

  async function readPart(path: string): Promise<Part | undefined> {
    const file = files.get(path);
    if (!file) return undefined;
    // The relationships of `ppt/slides/slide1.xml` are in `ppt/slides/_rels/slide1.xml.rels`. A
    // part without such a file simply has no targets.
    const relations = files.get(path.replace(/([^/]+)$/, "_rels/$1.rels"));
    const listed = relations ? all(parseXml(await readText(relations)), "Relationship") : [];
    const targets = new Map<string, string>();
    // External targets are addresses outside the archive, where no part can be found.
    for (const relation of listed.filter((each) => each.getAttribute("TargetMode") !== "External")) {
      // Targets are relative to the part that names them. The URL parser resolves
      // `../media/image1.png` from `ppt/slides/slide1.xml` to `/ppt/media/image1.png`, and without
      // the leading slash that is the name in the archive.
      const target =
        URL.parse(relation.getAttribute("Target") ?? "", `file:///${path}`)?.pathname.slice(1) ?? "";
      // The URL parser has escaped spaces and the like, while the archive is searched by plain
      // names.
      targets.set(relation.getAttribute("Id") ?? "", decodeURIComponent(target));
      // Lets callers ask for "slideLayout" or "theme" without knowing an id. Of several
      // relationships with one type the last stays, so this suits types that a part has once.
      targets.set(relation.getAttribute("Type")?.split("/").at(-1) ?? "", decodeURIComponent(target));
    }
    return { xml: parseXml(await readText(file)), target: (id) => targets.get(id) };
  }

  /** As an address that ends with the deck, whoever forgets it. */
  async function readPicture(file: PackedFile): Promise<string> {
    const content = await unpackWhole(file, media);
    const reader = new FileReader();
    const read = new Promise((resolve) => reader.addEventListener("loadend", resolve));
    reader.readAsDataURL(new Blob([content as BlobPart], { type: mediaTypeOf(file.name) }));
    await read;
    return String(reader.result);
  }

  return {
    part(path: string): Promise<Part | undefined> {
      // A part that doesn't exist is remembered as well, as a promise of undefined.
      const part = parts.get(path) ?? readPart(path);
      parts.set(path, part);
      return part;
    },

    /** Its address; nothing for forms that browsers don't draw. */
    async picture(path: string | undefined): Promise<string | undefined> {
      const file = files.get(path ?? "");
      if (!file || !mediaTypeOf(file.name).startsWith("image/")) return undefined;
      const picture = pictures.get(file.name) ?? readPicture(file);
      pictures.set(file.name, picture);
      return picture;
    },
  };
}

/** A slide among what it inherits from. */
interface Surroundings {
  archive: Archive;
  /**
   * The part whose shapes are being read: the slide, or the master or layout while their own
   * shapes are read. Ids of pictures and charts mean something only in this part's relationships.
   */
  part: Part;
  layout: Part | undefined;
  master: Part | undefined;
  palette: Palette;
  fonts: { major: string; minor: string };
  defaultText: Element | undefined;
  /** Of the slide, from 1. */
  number: number;
}

async function readSlide(
  archive: Archive,
  part: Part,
  number: number,
  defaultText?: Element,
): Promise<SlidePage> {
  // Each part names the next: slide, layout, master, theme. Where a link is missing, the empty
  // path finds nothing and the rest of the chain is undefined, which leaves default fonts and
  // colours.
  const layout = await archive.part(part.target("slideLayout") ?? "");
  const master = await archive.part(layout?.target("slideMaster") ?? "");
  const theme = await archive.part(master?.target("theme") ?? "");
  // `||` because the typeface may be there but empty.
  const fontOf = (kind: string) =>
    child(theme?.xml, `themeElements/fontScheme/${kind}/latin`)?.getAttribute("typeface") || "Arial";
  const around: Surroundings = {
    archive,
    part,
    layout,
    master,
    palette: readPalette(theme?.xml, master?.xml),
    fonts: { major: fontOf("majorFont"), minor: fontOf("minorFont") },
    defaultText,
    number,
  };
  const background = await readBackground(around);
  const hides = (each: Part | undefined) => each?.xml.getAttribute("showMasterSp") === "0";
  // A slide that hides what lies beneath it drops both master and layout; a layout that does so
  // drops only the master. The master comes first, since earlier elements lie lower.
  const beneath = [!hides(part) && !hides(layout) && master, !hides(part) && layout].filter((each) => !!each);
  const masterElements: SlideElement[] = [];
  // `part` is exchanged so that pictures are looked up in the master's or layout's own
  // relationships; palette, fonts and number stay the slide's.
  for (const each of beneath) masterElements.push(...(await readTree({ ...around, part: each }, true)));
  return {
    id: `page-${number}`,
    ...(background && { background }),
    masterElements,
    elements: await readTree(around, false),
  };
}

/**
 * Joins the theme's colour slots with the names by which slides use them. If the master's map says
 * `tx1="dk1"`, then "tx1" gets the colour of the slot "dk1".
 */
function readPalette(theme: Element | undefined, master: Element | undefined): Palette {
  const scheme = children(child(theme, "themeElements/clrScheme"));
  const colors = new Map(scheme.map((slot) => [slot.localName, colorIn(slot, new Map()) ?? "#000000"]));
  // `colorIn` returns CSS such as `rgb(68 114 196)`, but reads the colours of a palette as hex
  // digits, hence the way back.
  const hex = new Map([...colors].map(([name, color]) => [name, toHex(color)]));
  const names = [...(child(master, "clrMap")?.attributes ?? [])];
  for (const { name, value } of names) hex.set(name, hex.get(value) ?? "#000000");
  return hex;
}

/**
 * Takes the first three whole numbers: `rgb(68 114 196)` becomes `#4472c4`. The padding keeps
 * small parts at two digits, so that 0 is "00".
 */
const toHex = (color: string) =>
  `#${(color.match(/\d+/g) ?? [])
    .slice(0, 3)
    .map((part) => Number(part).toString(16).padStart(2, "0"))
    .join("")}`;

async function readBackground(around: Surroundings): Promise<SlideBackground | undefined> {
  // The nearest background wins. One that yields no picture, gradient or colour that can be read
  // lets the search go on to the next part.
  for (const part of [around.part, around.layout, around.master]) {
    const background = child(part?.xml, "cSld/bg");
    if (!part || !background) continue;
    const properties = child(background, "bgPr");
    const blip = child(properties, "blipFill/blip");
    // Asks the part that has the background, not the slide, for the picture's target.
    const src = blip && (await around.archive.picture(part.target(idOf(blip, "embed"))));
    if (src) return { type: "image", image: { src, size: "cover" } };
    const gradient = readGradient(child(properties, "gradFill"), around.palette);
    if (gradient) return { type: "gradient", gradient };
    const color = colorIn(child(properties, "solidFill") ?? child(background, "bgRef"), around.palette);
    if (color) return { type: "solid", color };
  }
  return undefined;
}

function readGradient(fill: Element | undefined, palette: Palette): SlideGradient | undefined {
  // Positions are thousandths of a percent, so 50,000 becomes 0.5. The stops are sorted because
  // the file may list them in another order.
  const colors = children(child(fill, "gsLst"), "gs")
    .map((stop) => ({ pos: (numberOf(stop, "pos") ?? 0) / 100_000, color: colorIn(stop, palette) ?? "#fff" }))
    .toSorted((one, other) => one.pos - other.pos);
  // A single stop is no gradient; the callers then look for a plain colour.
  if (colors.length < 2) return undefined;
  // Angles are in 60,000ths of a degree: 5,400,000 is 90.
  const rotate = (numberOf(child(fill, "lin"), "ang") ?? 0) / 60_000;
  return { type: child(fill, "path") ? "radial" : "linear", rotate, colors };
}

/** Where something lies within its group, in the group's own measure, and where that is on the slide. */
interface Frame {
  x: number;
  y: number;
  width: number;
  height: number;
  rotate: number;
  flipH?: true;
  flipV?: true;
}

/**
 * Carries a frame from the measure of a group to that of the slide. At the top it changes nothing;
 * each group wraps the one around it.
 */
type Placing = (frame: Frame) => Frame;

async function readTree(around: Surroundings, isBeneath: boolean): Promise<SlideElement[]> {
  return readShapes(child(around.part.xml, "cSld/spTree"), around, (frame) => frame, isBeneath);
}

async function readShapes(
  group: Element | undefined,
  around: Surroundings,
  place: Placing,
  isBeneath: boolean,
): Promise<SlideElement[]> {
  // Filled in document order, one shape after another, because the order decides what lies on top.
  const found: SlideElement[] = [];
  for (const given of children(group)) {
    const shape = given.localName === "AlternateContent" ? newestForm(given) : given;
    // a layout's own placeholders only say where the slide's texts go
    if (!shape || (isBeneath && all(shape, "ph").length > 0 && shape.localName !== "grpSp")) continue;
    // Groups beneath a slide are entered even if they hold placeholders, as the check above is
    // made again for each child.
    if (shape.localName === "grpSp")
      found.push(...(await readShapes(shape, around, placeWithin(shape, place), isBeneath)));
    else found.push(...(await readShape(shape, around, place)));
  }
  return found;
}

/**
 * Takes the first shape of the preferred form, and that of the fallback only where the choice
 * holds none.
 */
const newestForm = (alternatives: Element) =>
  children(child(alternatives, "Choice"))[0] ?? children(child(alternatives, "Fallback"))[0];

/**
 * Makes the placing for a group's children. They are given in a measure of the group's own, which
 * begins at `chOff` and spans `chExt`; the group's frame says where that lies in its parent.
 */
function placeWithin(group: Element, place: Placing): Placing {
  const transform = child(group, "grpSpPr/xfrm");
  const outer = readFrame(transform);
  const [start, extent] = [child(transform, "chOff"), child(transform, "chExt")];
  // Without both there is nothing to convert with, so the children count as lying in the parent's
  // measure.
  if (!outer || !extent) return place;
  const pixels = (element: Element | undefined, name: string) => (numberOf(element, name) ?? 0) / EMU_PX;
  // A group 200 wide whose children span 400 halves them. If it starts at 50 and `chOff` is 0, a
  // child at 100 lands at 50 + 100 * 0.5 = 100. The alternatives avoid dividing by zero.
  const across = outer.width / (pixels(extent, "cx") || outer.width || 1);
  const down = outer.height / (pixels(extent, "cy") || outer.height || 1);
  return (frame) => {
    const width = frame.width * across;
    const height = frame.height * down;
    let x = outer.x + (frame.x - pixels(start, "x")) * across;
    let y = outer.y + (frame.y - pixels(start, "y")) * down;
    // Turning a group moves its children too: each child's centre goes round the group's centre.
    // At 90 degrees a child 100 to the right of it ends 100 below, as y grows downwards.
    if (outer.rotate) {
      const angle = (outer.rotate * Math.PI) / 180;
      const [centreX, centreY] = [outer.x + outer.width / 2, outer.y + outer.height / 2];
      const [dx, dy] = [x + width / 2 - centreX, y + height / 2 - centreY];
      x = centreX + dx * Math.cos(angle) - dy * Math.sin(angle) - width / 2;
      y = centreY + dx * Math.sin(angle) + dy * Math.cos(angle) - height / 2;
    }
    // The group's own parent comes last, so that nested groups are resolved from the inside out.
    return place({ ...frame, x, y, width, height, rotate: frame.rotate + outer.rotate });
  };
}

function readFrame(transform: Element | undefined): Frame | undefined {
  const [offset, extent] = [child(transform, "off"), child(transform, "ext")];
  // Gives nothing rather than a frame of zeros, so that `readShape` can go on to look in layout
  // and master.
  if (!offset || !extent) return undefined;
  const pixels = (element: Element, name: string) => (numberOf(element, name) ?? 0) / EMU_PX;
  return {
    x: pixels(offset, "x"),
    y: pixels(offset, "y"),
    width: pixels(extent, "cx"),
    height: pixels(extent, "cy"),
    rotate: (numberOf(transform, "rot") ?? 0) / 60_000,
    ...(transform?.getAttribute("flipH") === "1" && { flipH: true as const }),
    ...(transform?.getAttribute("flipV") === "1" && { flipV: true as const }),
  };
}

/**
 * Returns no element, one, or a picture with a shape or text above it. Position, fill, line and
 * text settings are each looked up separately among the sources, so a shape may take its place
 * from the layout and its fill from itself.
 */
async function readShape(shape: Element, around: Surroundings, place: Placing): Promise<SlideElement[]> {
  // of the slide, its layout and its master, from what counts least
  const sources = inheritedBy(shape, around);
  const properties = sources.map((source) => child(source, "spPr"));
  // A table's or chart's frame has its `xfrm` directly, other shapes within `spPr`. Searching from
  // the end takes the shape's own before the layout's and the master's.
  const frame =
    readFrame(child(shape, "xfrm")) ??
    properties.map((each) => readFrame(child(each, "xfrm"))).findLast((each) => each !== undefined);
  if (!frame) return [];
  // The frame is read in the group's measure; `place` makes it one on the slide.
  const box = { id: all(shape, "cNvPr")[0]?.getAttribute("id") ?? "", opacity: 1, ...place(frame) };
  if (shape.localName === "graphicFrame") return readTable(shape, around, box);

  // A picture has its fill directly, a shape filled with a picture has it among its properties.
  const blip = child(shape, "blipFill/blip") ?? child(shape, "spPr/blipFill/blip");
  const src = blip && (await around.archive.picture(around.part.target(idOf(blip, "embed"))));
  const picture: SlideElement[] = src ? [{ ...box, type: "image", src, objectFit: "cover" }] : [];
  if (shape.localName === "pic") return picture;

  const { palette, fonts } = around;
  const style = child(shape, "style");
  const ownColor = (name: string) => colorIn(child(style, name), palette);
  // What the properties say comes first, even if it is "none". The style's colour is asked only
  // when no source names a fill.
  const fill =
    fillOf(properties, palette) ??
    (ownColor("fillRef") && hasStyle(style, "fillRef") ? ownColor("fillRef")! : "none");
  const line = child(
    properties.findLast((each) => child(each, "ln")),
    "ln",
  );
  // An explicit `noFill` ends the search. Otherwise the style would bring back an outline that was
  // switched off.
  const lineColor = child(line, "noFill")
    ? undefined
    : (colorIn(child(line, "solidFill"), palette) ??
      (hasStyle(style, "lnRef") ? ownColor("lnRef") : undefined));
  const body = child(shape, "txBody");
  const bodies = sources.map((source) => child(source, "txBody/bodyPr"));
  // A placeholder without a type counts as body text; a shape that is no placeholder takes the
  // master's style for other texts.
  const kind = all(shape, "ph")[0]?.getAttribute("type") ?? (all(shape, "ph").length > 0 ? "body" : "other");
  const listed = /title/i.test(kind)
    ? "titleStyle"
    : /^(other|dt|ftr|sldNum)$/.test(kind)
      ? "otherStyle"
      : "bodyStyle";
  const words = textToHtml(body, {
    palette,
    fonts,
    styles: [
      around.defaultText,
      child(around.master?.xml, `txStyles/${listed}`),
      ...sources.map((source) => child(source, "txBody/lstStyle")),
    ],
    color: ownColor("fontRef"),
    slideNumber: around.number,
    shrunk: (numberOf(child(child(body, "bodyPr"), "normAutofit"), "fontScale") ?? 100_000) / 100_000,
  });
  // The nearest source that has the attribute decides, and without one the text starts at the top.
  const anchor = bodies.findLast((each) => each?.hasAttribute("anchor"))?.getAttribute("anchor");
  const verticalAlign = anchor === "ctr" ? "middle" : anchor === "b" ? "bottom" : "top";
  const text =
    words &&
    ({ ...words, verticalAlign, content: padded(words.content, bodies, words.defaultFontSize) } as const);

  // With neither fill nor line there is nothing to draw around the words, so they become a plain
  // text element, or nothing if there are none.
  if (fill === "none" && !lineColor) return text ? [...picture, { ...box, type: "text", ...text }] : picture;
  const geometry = child(shape, "spPr/custGeom");
  const preset = child(
    properties.findLast((each) => child(each, "prstGeom")),
    "prstGeom",
  )?.getAttribute("prst");
  // A straight line may have no height or width at all, and an SVG with a `viewBox` of zero isn't
  // drawn.
  const [width, height] = [Math.max(1, box.width), Math.max(1, box.height)];
  return [
    ...picture,
    {
      ...box,
      type: "shape",
      viewBox: [width, height],
      path: geometry
        ? drawnPath(geometry, width, height)
        : shapePath(preset ?? "rect", box.width, box.height),
      fill: shape.localName === "cxnSp" ? "none" : fill,
      ...(lineColor && {
        outline: { color: lineColor, width: Math.max(0.75, (numberOf(line, "w") ?? 9_525) / EMU_PX) },
      }),
      ...(text && { text }),
    },
  ];
}

/**
 * Index 0 means that the style applies nothing, even though a colour may stand beside it.
 */
const hasStyle = (style: Element | undefined, name: string) => (numberOf(child(style, name), "idx") ?? 0) > 0;

/** The distance between a shape's edge and its words, as the file says or as programs take it. */
function padded(content: string, bodies: readonly (Element | undefined)[], unit: number): string {
  // Written in ems, so that the padding grows with the text. The usual 91,440 is 9.6 pixels, which
  // at a font size of 24 makes 0.400em. A stated 0 is kept.
  const inset = (name: string, usual: number) => {
    const said = bodies.findLast((body) => body?.hasAttribute(name));
    return `${((numberOf(said, name) ?? usual) / EMU_PX / unit).toFixed(3)}em`;
  };
  const sides = [inset("tIns", 45_720), inset("rIns", 91_440), inset("bIns", 45_720), inset("lIns", 91_440)];
  return `<div style="padding:${sides.join(" ")}">${content}</div>`;
}

function fillOf(properties: readonly (Element | undefined)[], palette: Palette): string | undefined {
  // The nearest source that names any fill decides alone; colours from farther ones are not mixed
  // in.
  const source = properties.findLast((each) =>
    children(each).some(({ localName }) => /^(solid|grad|patt|blip|no)Fill$/.test(localName)),
  );
  // Undefined means that no source says anything, which lets the style's colour in; "none" at the
  // end doesn't.
  if (!source) return undefined;
  // A shape's `fill` is a single colour, so the middle stop stands for the gradient: the second of
  // two or of three.
  const gradient = readGradient(child(source, "gradFill"), palette);
  return (
    colorIn(child(source, "solidFill"), palette) ??
    gradient?.colors[Math.floor(gradient.colors.length / 2)]?.color ??
    colorIn(child(source, "pattFill/fgClr"), palette) ??
    "none"
  );
}

/** A placeholder takes what it doesn't say itself from those of the same kind in layout and master. */
function inheritedBy(shape: Element, { layout, master }: Surroundings): Element[] {
  const place = all(shape, "ph")[0];
  // Anything but a placeholder inherits nothing from layout or master here.
  if (!place) return [shape];
  // A missing type means body, and a centred title finds its match among ordinary titles.
  const kindOf = (each: Element | undefined) =>
    (each?.getAttribute("type") ?? "body").replace("ctrTitle", "title");
  const find = (part: Part | undefined, fits: (other: Element) => boolean) =>
    children(child(part?.xml, "cSld/spTree"), "sp").find((other) => all(other, "ph").some(fits));
  // The index is tried first, since a layout may have several placeholders of one kind. Only then
  // does the first of the same kind serve.
  const index = place.getAttribute("idx");
  const inLayout =
    (index && find(layout, (other) => other.getAttribute("idx") === index)) ||
    find(layout, (other) => kindOf(other) === kindOf(place));
  // The layout's kind is preferred, because a slide's placeholder may give just an index and no
  // type.
  const kind = kindOf(inLayout ? all(inLayout, "ph")[0] : place);
  // Subtitles and general objects take the master's body placeholder if it has none of their own
  // kind.
  const inMaster =
    find(master, (other) => kindOf(other) === kind) ??
    (kind === "subTitle" || kind === "obj" ? find(master, (other) => kindOf(other) === "body") : undefined);
  // Callers search this from the end, so the order must stay: what counts most comes last.
  return [inMaster, inLayout, shape].filter((each) => !!each);
}

type ElementBox = Omit<Extract<SlideElement, { type: "image" }>, "type" | "src">;

/** Tables, and charts as the values that they draw. */
async function readTable(frame: Element, around: Surroundings, box: ElementBox): Promise<SlideElement[]> {
  const { palette, fonts, archive, part } = around;
  const table = all(frame, "tbl")[0];
  const chart = all(frame, "chart")[0];
  // The font size of the whole element, to which the sizes in the cells are related.
  const size = 14;
  const styles = [around.defaultText, child(around.master?.xml, "txStyles/otherStyle")];
  const writeCell = (cell: Element) => {
    // Such a cell is covered by the span of an earlier one. Writing it as well would push the rest
    // of the row aside.
    if (cell.getAttribute("hMerge") === "1" || cell.getAttribute("vMerge") === "1") return "";
    const fill = colorIn(child(cell, "tcPr/solidFill"), palette);
    const words = textToHtml(child(cell, "txBody"), {
      palette,
      fonts,
      styles,
      color: undefined,
      shrunk: 1,
      slideNumber: around.number,
    });
    const spans = `colspan="${numberOf(cell, "gridSpan") ?? 1}" rowspan="${numberOf(cell, "rowSpan") ?? 1}"`;
    // Cells may have different default sizes, while the element has one: words of 21 become 1.5em.
    const inner = words
      ? `<div style="font-size:${(words.defaultFontSize / size).toFixed(3)}em">${words.content}</div>`
      : "";
    return `<td ${spans} style="border:1px solid #8886;padding:0.2em 0.5em;vertical-align:top;${fill ? `background-color:${fill}` : ""}">${inner}</td>`;
  };
  let rows = children(table, "tr").map((row) => children(row, "tc").map(writeCell));
  if (chart) {
    // The frame holds only a reference; the values are in a part of their own.
    const drawn = await archive.part(part.target(idOf(chart)) ?? "");
    rows = valuesOf(drawn?.xml).map((row) =>
      row.map((value) => `<td style="border:1px solid #8886;padding:0.2em 0.5em">${escape(value)}</td>`),
    );
  }
  // Frames with neither table nor chart values, such as other embedded objects, show nothing.
  if (rows.length === 0) return [];
  const content = `<table style="width:100%;border-collapse:collapse">${rows.map((row) => `<tr>${row.join("")}</tr>`).join("")}</table>`;
  return [
    {
      ...box,
      type: "text",
      content,
      defaultFontSize: size,
      defaultColor: palette.get("tx1") ?? "#000",
      verticalAlign: "top",
    },
  ];
}

/** A head with the names of the series, then one row for each category. */
function valuesOf(chart: Element | undefined): string[][] {
  const series = all(chart, "ser");
  const points = (element: Element | undefined) =>
    all(element, "pt").map((point) => point.textContent.trim());
  // The first series supplies the categories for all. Scatter charts have `xVal` and `yVal` in
  // place of `cat` and `val`.
  const categories = points(child(series[0], "cat") ?? child(series[0], "xVal"));
  const columns = series.map((each) => points(child(each, "val") ?? child(each, "yVal")));
  const names = series.map((each) => points(child(each, "tx")).join(" "));
  // The longest list sets the number of rows, up to 30, and shorter ones are filled with empty
  // cells. With 40 categories the table has 30 rows and its head.
  const count = Math.min(30, Math.max(categories.length, ...columns.map(({ length }) => length), 0));
  if (count === 0) return [];
  return [
    ["", ...names],
    ...Array.from({ length: count }, (_, at) => [
      categories[at] ?? "",
      ...columns.map((column) => column[at] ?? ""),
    ]),
  ];
}
