/*
 * Translates page backgrounds between loose project records and the slide model, in both
 * directions. Reading goes through kindOf, which settles on a solid, theme, gradient or image
 * background and falls back to white when a gradient or image comes without its details. Writing
 * goes through writtenKind, which stores a solid background as type "color". The inherited mark is
 * added outside both, and only when it is true. normalizeGradient can also be used on its own for
 * gradients from elsewhere.
 */
import type { ProjectBackground } from "../../api/slide.ts";
import type { BackgroundSize, SlideBackground, SlideGradient } from "../model.ts";
import { DEFAULT_KEY_COLORS, normalizeThemeColorKey, normalizeThemeColorRef } from "../themeColors.ts";
import { flag, list, number, oneOf, record, text } from "./loose.ts";

const PAPER = "#ffffff";
const DEFAULT_GRADIENT: SlideGradient = {
  type: "linear",
  rotate: 0,
  colors: [
    { pos: 0, color: "#ffffff" },
    { pos: 1, color: "#000000" },
  ],
};

const sizeOf = (value: unknown): BackgroundSize => oneOf(["cover", "contain", "repeat"], value) ?? "cover";

export function projectBackgroundToSlideBackground(loose: unknown): SlideBackground | undefined {
  const background = record(loose);
  return (
    background && {
      ...kindOf(background),
      ...(flag(background["inherited"]) && { inherited: true }),
    }
  );
}

function kindOf(background: Readonly<Record<string, unknown>>): SlideBackground {
  // agents write it as the deck itself has it
  const value = text(background["value"]) ?? text(background["color"]);
  const reference = normalizeThemeColorRef(background["theme"], value);
  const key = normalizeThemeColorKey(reference?.key);
  // The colour in the theme reference comes first, then the plain value, then the key's default,
  // then white. With || an empty string falls through to the next one.
  const color = reference?.color || value || (key && DEFAULT_KEY_COLORS[key]) || PAPER;
  switch (background["type"]) {
    case "gradient":
      return record(background["gradient"])
        ? { type: "gradient", gradient: normalizeGradient(background["gradient"])! }
        : { type: "solid", color: PAPER };
    case "image": {
      const image = record(background["image"]);
      return image
        ? { type: "image", image: { src: text(image["src"]) ?? "", size: sizeOf(image["size"]) } }
        : { type: "solid", color: PAPER };
    }
    default:
      // A usable theme key decides here, whatever the type says: a record of type "color" with a
      // valid theme is read as a theme background.
      if (reference && key) return { type: "theme", color, theme: { ...reference, key, color } };
      return { type: "solid", color: background["type"] === "theme" ? color : (value ?? color) };
  }
}

/** A page's background as its record has it; null for a page that has none of its own. */
export function slideBackgroundToProjectBackground(
  background: SlideBackground | undefined,
): ProjectBackground | null {
  if (!background) return null;
  return { ...writtenKind(background), ...(background.inherited && { inherited: true }) };
}

function writtenKind(background: SlideBackground): ProjectBackground {
  switch (background.type) {
    case "gradient":
      return { type: "gradient", gradient: background.gradient };
    case "image": {
      const { src, size } = background.image;
      return { type: "image", image: { src: src || "", size: sizeOf(size) } };
    }
    case "theme": {
      const { key: named, color: own, transforms } = background.theme;
      const key = normalizeThemeColorKey(named);
      const color = own || background.color || (key && DEFAULT_KEY_COLORS[key]) || PAPER;
      const theme = {
        ...(key && { key }),
        ...((own || key) && { color: own || color }),
        ...(transforms && Object.keys(transforms).length > 0 && { transforms }),
      };
      // With no valid key, no colour of its own and no transforms, nothing of the theme is left to
      // store, so the background is written as a plain colour.
      return Object.keys(theme).length > 0
        ? { type: "theme", value: color, theme }
        : { type: "color", value: color };
    }
    default:
      return { type: "color", value: background.color || PAPER };
  }
}

/** Reads a gradient: at least two colours, in their order. */
export function normalizeGradient(loose: unknown): SlideGradient | undefined {
  const gradient = record(loose);
  if (!gradient) return undefined;
  const stops = list(gradient["colors"]).map((stop, at, { length }) => {
    const { pos, color } = record(stop) ?? {};
    // Stops without a position are spread evenly: three of them get 0, 0.5 and 1. A single one
    // gets 0, which avoids dividing by zero. Positions are fractions, so 50 is cut to 1.
    const place = number(pos) ?? (length > 1 ? at / (length - 1) : 0);
    return { pos: Math.min(1, Math.max(0, place)), color: text(color) ?? "#000000" };
  });
  const [first] = stops;
  // A copy, so that changing one background's stops can't reach the shared default. A type or
  // angle that came along with no stops is dropped.
  if (!first) return structuredClone(DEFAULT_GRADIENT);
  const type = gradient["type"] === "radial" ? "radial" : "linear";
  const center = record(gradient["center"]);
  const [x, y] = [number(center?.["x"]), number(center?.["y"])];
  // A single stop is repeated at 1 to make a pair. The centre stays only on a radial gradient that
  // has both coordinates.
  return {
    type,
    rotate: number(gradient["rotate"]) ?? 0,
    colors:
      stops.length === 1
        ? [first, { ...first, pos: 1 }]
        : stops.toSorted((one, other) => one.pos - other.pos),
    ...(type === "radial" && x !== undefined && y !== undefined && { center: { x, y } }),
  };
}
