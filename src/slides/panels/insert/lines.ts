import type { LineMarker, LineStyle, SlideLineElement, SlidePoint } from "#protocol/slides/model.ts";

/** Draws a line so many times as large as in the picture of the menu. */
type LineGeometryAt = (
  scale: number,
) => Pick<SlideLineElement, "start" | "end" | "broken" | "broken2" | "curve" | "cubic">;

export interface LinePreset {
  /** The line's id; its text is `kivslide:insert.line.presets.ID`. */
  id: LinePresetId;
  style: LineStyle;
  /** The markers at the line's start and at its end. */
  ends: [LineMarker, LineMarker];
  geometry: LineGeometryAt;
}

const line = (
  id: LinePresetId,
  ends: LinePreset["ends"] = ["", ""],
  style: LineStyle = "solid",
  geometry: LineGeometryAt = straight,
): LinePreset => ({ id, ends, style, geometry });

const at = (scale: number, x: number, y: number): SlidePoint => [x * scale, y * scale];
const straight: LineGeometryAt = (scale) => ({ start: at(scale, 0, 15), end: at(scale, 80, 15) });

/** The lines from which people choose, in this order. The key of a category is `kivslide:insert.line.category.NAME`. */
export const LINE_PRESETS = {
  basic: [line("straight"), line("dashed", ["", ""], "dashed"), line("dotted", ["", ""], "dotted")],
  arrows: [
    line("singleArrow", ["", "triangle"]),
    line("doubleArrow", ["triangle", "triangle"]),
    line("diamondArrow", ["", "diamond"]),
    line("stealthArrow", ["", "stealth"]),
    line("dotEnd", ["", "dot"]),
    line("dashedArrow", ["", "triangle"], "dashed"),
  ],
  paths: [
    line("curve", ["", ""], "solid", (scale) => ({
      start: at(scale, 0, 28),
      end: at(scale, 80, 28),
      curve: at(scale, 40, -20),
    })),
    line("broken", ["", ""], "solid", (scale) => ({
      start: at(scale, 0, 2),
      end: at(scale, 80, 28),
      broken: at(scale, 80, 2),
    })),
    line("broken2", ["", ""], "solid", (scale) => ({
      start: at(scale, 0, 28),
      end: at(scale, 80, 28),
      broken2: at(scale, 20, 2),
    })),
    line("cubic", ["", ""], "solid", (scale) => ({
      start: at(scale, 0, 15),
      end: at(scale, 80, 15),
      cubic: [at(scale, 25, -20), at(scale, 55, 50)],
    })),
  ],
} as const satisfies Record<string, readonly LinePreset[]>;

type LinePresetId =
  | "straight"
  | "dashed"
  | "dotted"
  | "singleArrow"
  | "doubleArrow"
  | "diamondArrow"
  | "stealthArrow"
  | "dotEnd"
  | "dashedArrow"
  | "curve"
  | "broken"
  | "broken2"
  | "cubic";
