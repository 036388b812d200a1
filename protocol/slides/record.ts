/*
 * Reads loosely typed decks into the model and writes pages of the model back into the form in
 * which they are sent. A deck is read from its theme to its pages, because elements take their
 * default font from the theme. Within a page, elements come before animations, which are kept only
 * if their element is there. Writing covers pages alone, and what it writes for missing fields has
 * to be read as missing again.
 */
import type { ProjectPage } from "../api/slide.ts";
import { normalizeEffect } from "./animations.ts";
import { createElementId, createPageId, createPresentationId } from "./ids.ts";
import type {
  Presentation,
  SlideAnimation,
  SlideElement,
  SlidePage,
  SlidePageNote,
  SlidePreset,
  SlideTheme,
} from "./model.ts";
import { SLIDE_PRESET_SIZES } from "./model.ts";
import { normalizeSlideLayout, normalizeTurningMode } from "./normalize.ts";
import {
  projectBackgroundToSlideBackground,
  slideBackgroundToProjectBackground,
} from "./records/backgrounds.ts";
import { elementToProjectElement, projectElementToSlideElement } from "./records/elements.ts";
import { above, colors, given, list, oneOf, record, text, trimmed, withOwnIds } from "./records/loose.ts";
import { defaultThemeColors } from "./themeColors.ts";

/**
 * Decks as they are sent: to windows, in versions, by agents, from imported files. Each part is read as far as it means
 * something, and what is missing gets its default, so that nothing of a stranger's deck can fail here.
 */
export function projectToPresentation(project: object, id?: string): Presentation {
  const deck = project as Readonly<Record<string, unknown>>;
  const { width, height } = SLIDE_PRESET_SIZES["16:9"];
  // Each side falls back on its own: a deck that sends only a height of 900 becomes 1280 by 900.
  const [canvasWidth, canvasHeight] = [
    above(0, deck["canvas_width"]) ?? width,
    above(0, deck["canvas_height"]) ?? height,
  ];
  const theme = projectThemeToSlideTheme(deck["theme"]);
  // An entry that is no object becomes an empty page and isn't dropped, so the pages after it keep
  // their numbers.
  const pages = list(deck["pages"]).map((page) => projectPageToSlidePage(record(page) ?? {}, theme));
  const now = new Date().toISOString();
  const thumbnail = text(deck["thumbnail"]);
  // The caller's id wins over the deck's own. `||` lets an empty id count as none, and a new one
  // is made only when both are missing.
  return {
    id: id || text(deck["id"]) || createPresentationId(),
    name: text(deck["name"]) ?? "导入的演示文稿",
    canvasWidth,
    canvasHeight,
    preset: resolvePreset(deck["preset"], canvasWidth, canvasHeight),
    theme,
    pages: withOwnIds(pages, createPageId),
    ...(thumbnail && { thumbnail }),
    createdAt: text(deck["created_at"]) ?? now,
    updatedAt: text(deck["updated_at"]) ?? now,
  };
}

/** A preset says what size a deck has: with another one it is none of them. */
export function resolvePreset(preset: unknown, width: number, height: number): SlidePreset {
  const presets = Object.keys(SLIDE_PRESET_SIZES) as SlidePreset[];
  const named = oneOf(presets, preset);
  const fits = (each: SlidePreset) =>
    SLIDE_PRESET_SIZES[each].width === width && SLIDE_PRESET_SIZES[each].height === height;
  // "custom" stays even if the size happens to be that of a preset. Any other name must fit: a
  // wrong one at 1280 by 720 gives "16:9", and a size that no preset has gives "custom".
  return named === "custom" || (named && fits(named)) ? named : (presets.find(fits) ?? "custom");
}

export function projectThemeToSlideTheme(loose: unknown): SlideTheme {
  const theme = record(loose) ?? {};
  const accents = colors(theme["themeColors"]);
  // The cast checks nothing. Below, both are merely tested for being objects and then handed on as
  // they were sent, with their fields unread.
  const { outline, shadow } = theme as Partial<SlideTheme>;
  // The default colours are copied, so that changing one deck's theme can't change the list that
  // all share.
  return {
    backgroundColor: trimmed(theme["backgroundColor"]) ?? "#ffffff",
    fontColor: trimmed(theme["fontColor"]) ?? "#333333",
    fontName: trimmed(theme["fontName"]) ?? "Microsoft YaHei",
    themeColors: accents.length > 0 ? accents : [...defaultThemeColors],
    ...given({
      headingFontName: trimmed(theme["headingFontName"]),
      bg2Color: trimmed(theme["bg2Color"]),
      tx2Color: trimmed(theme["tx2Color"]),
      hlinkColor: trimmed(theme["hlinkColor"]),
      folHlinkColor: trimmed(theme["folHlinkColor"]),
      outline: record(outline) && outline,
      shadow: record(shadow) && shadow,
    }),
  };
}

// ---- Pages

export function projectPageToSlidePage(page: object, theme?: SlideTheme): SlidePage {
  const fields = page as Readonly<Record<string, unknown>>;
  const elements = readElements(fields["elements"], theme);
  // Both spellings are read, the first one winning unless it is null or missing.
  const masterElements = readElements(fields["masterElements"] ?? fields["master_elements"], theme);
  // This needs the elements with their final ids. Master elements aren't passed, so an animation
  // of one of them is dropped.
  const animations = normalizePageAnimations(fields["animations"], elements);
  const notes = list(fields["slide_notes"]).flatMap(readNote);
  const section = record(fields["section_tag"]);
  // A section is known by its id: without one the tag is left out, while a missing title just
  // becomes empty.
  const sectionId = text(section?.["id"]);
  return {
    id: text(fields["id"]) ?? createPageId(),
    elements,
    ...given({
      background: projectBackgroundToSlideBackground(fields["background"]),
      remark: text(typeof fields["remark"] === "string" ? fields["remark"] : fields["notes"]),
      turningMode: normalizeTurningMode(fields["turningMode"] ?? fields["turning_mode"]),
      layout: normalizeSlideLayout(fields["layout"]),
      masterElements: masterElements.length > 0 ? masterElements : undefined,
      animations: animations.length > 0 ? animations : undefined,
      notes: notes.length > 0 ? notes : undefined,
      sectionTag: sectionId ? { id: sectionId, title: text(section?.["title"]) ?? "" } : undefined,
      slideType: trimmed(fields["slide_type"]),
    }),
  };
}

/**
 * Elements that can't be read give an empty array, which `flatMap` drops. Ids are settled
 * afterwards, among those that remain.
 */
const readElements = (loose: unknown, theme?: SlideTheme): SlideElement[] =>
  withOwnIds(
    list(loose).flatMap(
      (element) => projectElementToSlideElement(record(element) ?? {}, theme?.fontName) ?? [],
    ),
    createElementId,
  );

function readNote(loose: unknown): SlidePageNote[] {
  const note = record(loose) ?? {};
  const [id, content] = [text(note["id"]), text(note["content"])];
  // A note needs both id and content; the empty array makes it vanish from the page's list.
  if (!id || content === undefined) return [];
  return [{ id, content, ...given({ elId: text(note["elId"]), createdAt: text(note["createdAt"]) }) }];
}

/** The animations of a page, as far as their elements are there. */
function normalizePageAnimations(
  loose: unknown,
  elements: readonly Pick<SlideElement, "id">[],
): SlideAnimation[] {
  const ids = new Set(elements.map(({ id }) => id));
  return list(loose).flatMap((each) => {
    const animation = record(each) ?? {};
    const [id, elId] = [text(animation["id"]), text(animation["elId"])];
    const type = oneOf(["in", "out", "attention"], animation["type"]);
    const trigger = oneOf(["click", "meantime", "auto"], animation["trigger"]);
    // One part missing or unknown drops the whole animation, since there is no default for what it
    // moves or when it starts.
    if (!id || !elId || !ids.has(elId) || !type || !trigger) return [];
    const effect = normalizeEffect(type, animation["effect"]);
    // A duration of 0 counts as missing and becomes 500. A delay of 0 is also taken as missing,
    // but gets no default, as no delay means the same.
    const duration = above(0, animation["duration"]) ?? 500;
    return [{ id, elId, type, effect, duration, trigger, ...given({ delay: above(0, animation["delay"]) }) }];
  });
}

/**
 * The names cross over here: the model's `remark` is sent as `notes`, and its `notes` as
 * `slide_notes`. `projectPageToSlidePage` undoes this, so both must change together. Missing
 * remarks, animations and turning modes are sent empty and read as missing again.
 */
export const slidePagesToProjectPages = (pages: readonly SlidePage[]): ProjectPage[] =>
  pages.map((page) => ({
    id: page.id,
    elements: page.elements.map(elementToProjectElement),
    background: slideBackgroundToProjectBackground(page.background),
    notes: page.remark ?? "",
    animations: page.animations ?? [],
    turningMode: page.turningMode ?? "",
    ...given({
      layout: page.layout,
      masterElements: page.masterElements?.length
        ? page.masterElements.map(elementToProjectElement)
        : undefined,
      slide_notes: page.notes?.length ? page.notes : undefined,
      section_tag: page.sectionTag,
      slide_type: page.slideType,
    }),
  }));
