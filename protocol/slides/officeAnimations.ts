import type { AnimationType } from "./model.ts";

/** What office programs call an effect: its kind, its number among those, where it comes from, and how it is drawn. */
export interface OfficeEffect {
  presetClass: "entr" | "exit" | "emph";
  presetID: number;
  presetSubtype: number;
  filter: string;
}

const CLASSES = { in: "entr", out: "exit", attention: "emph" } as const;

type Look = readonly [presetID: number, presetSubtype: number, filter: string];

const FADE: Look = [10, 0, "fade"];
const TURN: Look = [21, 1, "wheel(1)"];
/** By the side at which it begins, or ends when it leaves. */
const SLIDE: Readonly<Record<string, Look>> = {
  top: [12, 1, "slide(fromTop)"],
  right: [12, 2, "slide(fromRight)"],
  bottom: [12, 4, "slide(fromBottom)"],
  left: [12, 8, "slide(fromLeft)"],
};
const WIPE: Readonly<Record<string, Look>> = {
  top: [22, 1, "wipe(up)"],
  right: [22, 2, "wipe(right)"],
  bottom: [22, 4, "wipe(down)"],
  left: [22, 8, "wipe(left)"],
};

/** The others, of which office programs have no like, fade. Where two are alike, the first one comes back. */
const LOOKS: Readonly<Record<string, Look>> = {
  fadeIn: FADE,
  fadeOut: FADE,
  zoomIn: [4, 32, "box(out)"],
  zoomOut: [4, 16, "box(in)"],
  slideInDown: SLIDE["top"]!,
  slideInUp: SLIDE["bottom"]!,
  slideInLeft: SLIDE["left"]!,
  slideInRight: SLIDE["right"]!,
  slideOutDown: SLIDE["bottom"]!,
  slideOutUp: SLIDE["top"]!,
  slideOutLeft: SLIDE["left"]!,
  slideOutRight: SLIDE["right"]!,
  rotateIn: TURN,
  flipInX: [16, 42, "barn(outHorizontal)"],
  flipInY: [16, 37, "barn(outVertical)"],
  backInDown: WIPE["top"]!,
  backInUp: WIPE["bottom"]!,
  backInLeft: WIPE["left"]!,
  backInRight: WIPE["right"]!,
  lightSpeedInLeft: WIPE["left"]!,
  lightSpeedInRight: WIPE["right"]!,
};
/** It grows and comes back. */
const PULSE: Look = [6, 0, ""];

export function officeEffectOf(type: AnimationType, effect: string): OfficeEffect {
  const known =
    LOOKS[effect] ??
    (effect.startsWith("rotate") ? TURN : effect.startsWith("zoom") ? LOOKS[`zoom${WAYS[type]}`] : FADE);
  const [presetID, presetSubtype, filter] = type === "attention" ? PULSE : (known ?? FADE);
  return { presetClass: CLASSES[type], presetID, presetSubtype, filter };
}

const WAYS: Readonly<Record<AnimationType, string>> = { in: "In", out: "Out", attention: "" };

/** The same way back: nothing for an effect that no deck has. */
export function effectOfOffice(type: AnimationType, presetID: number, presetSubtype = 0): string | undefined {
  if (type === "attention") return presetID === PULSE[0] ? "pulse" : undefined;
  const ofType = Object.entries(LOOKS).filter(([name]) => name.includes(WAYS[type]));
  const same = ofType.filter(([, [id]]) => id === presetID);
  return (same.find(([, [, subtype]]) => subtype === presetSubtype) ?? same[0])?.[0];
}
