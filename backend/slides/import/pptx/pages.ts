/*
 * Converts slides, one at a time, into project pages. For each slide it follows the relationships
 * to layout, master and theme, reads the shapes, background, notes and animations against them,
 * and passes the result through the slide model to bring positions into bounds and join lines to
 * shapes. Themes and the elements beneath the pages are kept as promises, so pages that share them
 * also share the reading. Page numbers stay placeholders until the last step, because the kept
 * elements serve pages with different numbers.
 */
import type { ProjectPage, PptxWarningKind } from "#protocol/api/slide.ts";
import type { Point } from "#protocol/slides/boxes.ts";
import { connectionPoints, lineEnds, withLineEnds } from "#protocol/slides/connections.ts";
import type { SlideBackground, SlideElement, SlidePage } from "#protocol/slides/model.ts";
import { normalizeSlideElement } from "#protocol/slides/normalize.ts";
import { slideBackgroundToProjectBackground } from "#protocol/slides/records/backgrounds.ts";
import { projectPageToSlidePage, slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { mediaThatPlay, readAnimations, readTurningMode } from "./animations.ts";
import { fillNode, fromTheme, readFill } from "./fills.ts";
import type { Media } from "./media.ts";
import { type Part, type Parts, targetOf } from "./parts.ts";
import type { Fields } from "./shapes.ts";
import type { Surroundings } from "./surroundings.ts";
import { PAGE_NUMBER, plainText } from "./text.ts";
import { mapped, readTheme, type Theme } from "./theme.ts";
import { readTree } from "./tree.ts";
import { child, isOn, numberOf, textOf, within, type XmlNode } from "./xml.ts";

export interface Presented {
  parts: Parts;
  media: Media;
  defaultText: XmlNode | undefined;
  /**
   * Keyed by the paths of the pages' parts. The order matters: the first key decides the main
   * theme.
   */
  pageNumbers: ReadonlyMap<string, number>;
  /** What the first page is called. */
  firstNumber: number;
  /** The sections of the deck, by the parts of the pages that begin them. */
  sections: ReadonlyMap<string, { id: string; title: string }>;
  warn: (kind: PptxWarningKind, page: number) => void;
}

/** Reads the pages of a presentation, one by one: only what they share is kept. */
export class Pages {
  private readonly deck: Presented;
  /**
   * By the master's path, or an empty key when there is no master.
   */
  private readonly themes = new Map<string, Promise<Theme>>();
  private main: Promise<Theme> | undefined;
  /**
   * By the layout's path. Pages with the same layout get the same array, so it must not be changed
   * in place.
   */
  private readonly beneath = new Map<string, Promise<Fields[]>>();

  constructor(deck: Presented) {
    this.deck = deck;
  }

  /**
   * `page` counts from one. A page without a layout still gets read: the missing part is passed on
   * as undefined through master and theme.
   */
  async read(part: Part, page: number): Promise<ProjectPage> {
    const { deck } = this;
    const layout = await this.shared(targetOf(part, "slideLayout"));
    const master = await this.shared(targetOf(layout, "slideMaster"));
    const theme = await this.themeOf(master);
    const { palette } = await this.mainTheme();
    const around: Surroundings = {
      ...deck,
      part,
      theme,
      palette: mapped(theme.palette, child(part.xml, "clrMapOvr/overrideClrMapping"), palette),
      layout,
      master,
      page,
      shapes: new Map(),
      // Ties each warning to this page, so the readers needn't know its number.
      warn: (kind) => deck.warn(kind, page),
    };
    if ([...part.relationships.values()].some(({ type }) => /comment/i.test(type))) around.warn("comments");

    // `around.shapes` starts empty and is looked up below, so the tree has to be read before the
    // media and the animations.
    const elements = await readTree(around);
    const timing = child(part.xml, "timing");
    // The flag is set on the elements themselves, before they are converted.
    for (const number of mediaThatPlay(timing))
      for (const element of elements)
        if (around.shapes.get(number)?.includes(String(element["id"]))) element["autoplay"] = true;
    const background = await this.backgroundOf(around);
    // Found for the page that begins a section; the pages after it carry no tag.
    const section = deck.sections.get(part.path);
    const read = projectPageToSlidePage({
      elements,
      masterElements: await this.elementsBeneath(around),
      background: slideBackgroundToProjectBackground(background),
      notes: await this.notesOf(part),
      animations: readAnimations(timing, around),
      turningMode: readTurningMode(part.xml),
      layout: layout && layoutFields(layout, master),
      ...(section && { section_tag: section }),
      ...(isHidden(part) && { slide_type: "hidden" }),
    });
    // With a first number of 5, page 1 is numbered 5 and page 2 is numbered 6.
    return numbered(normalized(read), page + deck.firstNumber - 1);
  }

  /** The theme of the first page's master: what new things in the deck look like. */
  mainTheme(): Promise<Theme> {
    // Keeps the promise rather than the theme, so calls that come before it is ready wait for the
    // same reading.
    this.main ??= this.readMainTheme();
    return this.main;
  }

  private async readMainTheme(): Promise<Theme> {
    const [first] = this.deck.pageNumbers.keys();
    // Reads the page without keeping it, unlike its layout and master. A deck without pages ends
    // up with the theme for no master.
    const page = first === undefined ? undefined : await this.deck.parts.read(first);
    const layout = await this.shared(targetOf(page, "slideLayout"));
    return this.themeOf(await this.shared(targetOf(layout, "slideMaster")));
  }

  private async shared(path: string | undefined): Promise<Part | undefined> {
    return path === undefined ? undefined : this.deck.parts.readShared(path);
  }

  private themeOf(master: Part | undefined): Promise<Theme> {
    // The master's colour map goes into the theme, so the key is the master: two masters may use
    // one theme file with different maps.
    const read = async () =>
      readTheme((await this.shared(targetOf(master, "theme")))?.xml, child(master?.xml, "clrMap"));
    return remembered(this.themes, master?.path ?? "", read);
  }

  /** The elements that come from master and layout. */
  private async elementsBeneath(around: Surroundings): Promise<Fields[]> {
    const { part, layout, master } = around;
    // Without the attribute, the shapes are shown.
    const shows = (each: Part | undefined) => textOf(each?.xml, "showMasterSp") !== "0";
    // A page that hides them loses the layout's elements as well as the master's; a layout that
    // hides them drops just the master's.
    if (!layout || !shows(part)) return [];
    return remembered(this.beneath, layout.path, async () => {
      const found: Fields[] = [];
      // The master comes first, so the layout's elements follow it in the list.
      for (const each of [shows(layout) ? master : undefined, layout]) {
        if (!each) continue;
        const map = child(each.xml, "clrMapOvr/overrideClrMapping");
        // Starts from the theme's palette again, so that a page's own colour mapping doesn't get
        // into elements that other pages share.
        const palette = mapped(around.theme.palette, map, around.palette.deck);
        found.push(...(await readTree({ ...around, part: each, palette, shapes: new Map() })));
      }
      return found;
    });
  }

  private async backgroundOf(around: Surroundings): Promise<SlideBackground | undefined> {
    // The nearest part wins: page, then layout, then master. A background that yields no picture,
    // gradient or colour is passed over, and the search goes on.
    for (const part of [around.part, around.layout, around.master]) {
      const said = child(part?.xml, "cSld/bg");
      if (!part || !said) continue;
      const styled = fromTheme(child(said, "bgRef"), "bgFillStyleLst", around);
      // A fill given outright goes before the one that the theme's list supplies.
      const node = fillNode(child(said, "bgPr")) ?? styled.node;
      // The part is replaced by the one that holds the background, because relationship ids count
      // within their own part.
      const { color, gradient, picture } = await readFill(node, { ...around, part }, styled.own);
      const inherited = part !== around.part && { inherited: true };
      if (picture) {
        const room = child(node, "stretch/fillRect");
        const hasRoom = ["l", "t"].some((side) => (numberOf(room, side) ?? 0) > 0);
        // Tiling goes before stretching. A stretched picture with a positive inset on the left or
        // at the top is contained; otherwise it covers the page.
        const size = child(node, "tile") ? "repeat" : hasRoom ? "contain" : "cover";
        return { type: "image", image: { src: picture, size }, ...inherited };
      }
      if (gradient) return { type: "gradient", gradient, ...inherited };
      // A transformed colour is no longer the theme's own, so it is written below as a fixed one.
      if (color?.themeKey && !color.transforms)
        return {
          type: "theme",
          color: color.color,
          theme: { key: color.themeKey, color: color.color },
          ...inherited,
        };
      if (color) return { type: "solid", color: color.color, ...inherited };
    }
    return undefined;
  }

  private async notesOf(part: Part): Promise<string> {
    const path = targetOf(part, "notesSlide");
    const notes = path === undefined ? undefined : await this.deck.parts.read(path);
    // Other placeholders on the notes page are left out; several bodies are joined by line breaks.
    return within(notes?.xml, "sp")
      .filter((shape) => textOf(within(shape, "ph")[0], "type") === "body")
      .map((shape) => plainText(child(shape, "txBody")))
      .join("\n");
  }
}

/**
 * There is no await between looking up and storing, so two callers can't both start a reading. A
 * rejected promise is kept too, and later callers get the same failure.
 */
function remembered<Value>(known: Map<string, Promise<Value>>, key: string, read: () => Promise<Value>) {
  const found = known.get(key) ?? read();
  known.set(key, found);
  return found;
}

/**
 * A page is hidden when the attribute is there and off; without it, the page is shown.
 */
const isHidden = ({ xml }: Part) => textOf(xml, "show") !== undefined && !isOn(textOf(xml, "show"));

const layoutFields = (layout: Part, master: Part | undefined) => ({
  name: textOf(child(layout.xml, "cSld"), "name"),
  partName: layout.path,
  masterName: textOf(child(master?.xml, "cSld"), "name"),
  masterPartName: master?.path,
});

/** Nothing lies further away, or is larger, than a page could draw. */
function normalized(page: SlidePage): SlidePage {
  const all = (elements: readonly SlideElement[]) => elements.map((each) => normalizeSlideElement(each));
  const { masterElements } = page;
  // Lines are joined after normalizing, so their ends are measured against the shapes' final
  // places. Elements from master and layout aren't joined.
  return {
    ...page,
    elements: joined(all(page.elements)),
    ...(masterElements && { masterElements: all(masterElements) }),
  };
}

/** How far a line may end from its shape, which its program has made higher or lower since. */
const REACH_PX = 24;

/**
 * Moves the tied ends of lines to the nearest connection point of their shape. An end 10 pixels
 * away snaps to it; one 30 pixels away stays, as does one whose shape isn't on the page.
 */
function joined(elements: SlideElement[]): SlideElement[] {
  const shapes = new Map(elements.map((each) => [each.id, each]));
  const near = (id: string | undefined, end: Point) => {
    const shape = shapes.get(id ?? "");
    const distance = (point: Point) => Math.hypot(point.x - end.x, point.y - end.y);
    const points = shape
      ? connectionPoints(shape).toSorted((one, other) => distance(one) - distance(other))
      : [];
    return points[0] && distance(points[0]) <= REACH_PX ? points[0] : end;
  };
  return elements.map((line) => {
    // A line tied at neither end is returned as it is.
    if (line.type !== "line" || !(line.fromId || line.toId)) return line;
    const { start, end } = lineEnds(line);
    return withLineEnds(line, { start: near(line.fromId, start), end: near(line.toId, end) });
  });
}

/**
 * Replaces the placeholder in the page's JSON, which reaches texts at any depth, notes included.
 * Digits need no escaping there, and parsing yields new objects, so the kept elements remain
 * untouched.
 */
function numbered(page: SlidePage, number: number): ProjectPage {
  const [written] = slidePagesToProjectPages([page]);
  const text = JSON.stringify(written);
  return JSON.parse(
    text.includes(PAGE_NUMBER) ? text.replaceAll(PAGE_NUMBER, String(number)) : text,
  ) as ProjectPage;
}
