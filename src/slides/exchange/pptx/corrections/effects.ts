import type { AnimationType } from "#protocol/slides/model.ts";

/** What office programs call an effect: its kind, its number among those, the side it comes from, and how it is drawn. */
export interface OfficeEffect {
  presetClass: "entr" | "exit" | "emph";
  presetID: number;
  presetSubtype: number;
  filter: string;
}

const CLASSES = { in: "entr", out: "exit", attention: "emph" } as const;

/** Sides by number, and as the drawings for sliding and wiping name them. */
const SIDES = {
  top: [1, "Top", "up"],
  right: [2, "Right", "right"],
  bottom: [4, "Bottom", "down"],
  left: [8, "Left", "left"],
} as const;
/** "Down" is how it moves: it comes from the top and leaves at the bottom. Left and right are where it comes from. */
const FROM = { Down: "top", Up: "bottom", Left: "left", Right: "right" } as const;
const TO = { Down: "bottom", Up: "top", Left: "left", Right: "right" } as const;

/** The effect of an office file for one of a deck. What has no like there fades. */
export function officeEffectOf(type: AnimationType, effect: string): OfficeEffect {
  const presetClass = CLASSES[type];
  // it grows and comes back
  if (type === "attention") return { presetClass, presetID: 6, presetSubtype: 0, filter: "" };
  const way = /(Down|Up|Left|Right)$/.exec(effect)?.[1] as keyof typeof FROM | undefined;
  const [side, slides, wipes] = SIDES[(type === "in" ? FROM : TO)[way ?? "Down"]];
  const look = (presetID: number, presetSubtype: number, filter: string) => ({
    presetClass,
    presetID,
    presetSubtype,
    filter,
  });
  if (effect.startsWith("zoom")) return type === "in" ? look(23, 32, "box(out)") : look(23, 16, "box(in)");
  if (effect.startsWith("rotate")) return look(21, 1, "wheel(1)");
  if (effect === "flipInX") return look(16, 42, "barn(outHorizontal)");
  if (effect === "flipInY") return look(16, 37, "barn(outVertical)");
  if (!way) return look(10, 0, "fade");
  return effect.startsWith("fade")
    ? look(22, side, `wipe(${wipes})`)
    : look(12, side, `slide(from${slides})`);
}
