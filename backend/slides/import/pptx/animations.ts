import type {
  AnimationTrigger,
  AnimationType,
  SlideAnimation,
  SlideTurningMode,
} from "#protocol/slides/model.ts";
import { createElementId } from "#protocol/slides/ids.ts";
import type { Surroundings } from "./surroundings.ts";
import { child, chosenForms, numberOf, textOf, within, type XmlNode } from "./xml.ts";

const TYPES: Readonly<Record<string, AnimationType>> = { entr: "in", exit: "out", emph: "attention" };
const TRIGGERS: Readonly<Record<string, AnimationTrigger>> = {
  clickEffect: "click",
  withEffect: "meantime",
  afterEffect: "auto",
};

/** Ways in which something moves, by their numbers in office files; "*" stands for the side. */
const EFFECTS: Readonly<Record<AnimationType, Readonly<Record<number, string>>>> = {
  in: {
    1: "fadeIn",
    2: "slideIn*",
    9: "fadeIn",
    10: "fadeIn",
    12: "slideIn*",
    15: "rotateIn",
    16: "flipInX",
    17: "zoomIn",
    19: "flipInY",
    21: "rotateIn",
    22: "fadeIn*",
    23: "zoomIn",
    26: "bounceIn",
    31: "zoomIn",
    42: "fadeInUp",
    45: "flipInY",
    47: "fadeInDown",
    49: "rotateIn",
    53: "zoomIn",
    56: "flipInX",
  },
  out: {
    1: "fadeOut",
    2: "slideOut*",
    9: "fadeOut",
    10: "fadeOut",
    12: "slideOut*",
    17: "zoomOut",
    22: "fadeOut*",
    23: "zoomOut",
    26: "bounceOut",
    42: "fadeOutDown",
    47: "fadeOutUp",
    53: "zoomOut",
  },
  attention: { 6: "pulse", 8: "flip", 26: "flash", 32: "wobble", 35: "flash", 36: "pulse" },
};
/** What comes from the left moves as "Left". Of corners the side counts. */
const FROM: readonly [bit: number, entering: string, leaving: string][] = [
  [8, "Left", "Left"],
  [2, "Right", "Right"],
  [4, "Up", "Down"],
  [1, "Down", "Up"],
];

/** The main sequence of a page: what it has for each of its shapes, in its order. */
export function readAnimations(timing: XmlNode | undefined, around: Surroundings): SlideAnimation[] {
  const main = within(timing, "cTn").find((each) => textOf(each, "nodeType") === "mainSeq");
  const seen = new Set<string>();
  return within(main, "cTn").flatMap((effect) => {
    const kind = textOf(effect, "presetClass");
    const trigger = TRIGGERS[textOf(effect, "nodeType") ?? ""];
    if (!kind || !trigger || kind === "mediacall") return [];
    const target = within(effect, "spTgt")[0];
    const shapes = around.shapes.get(textOf(target, "spid") ?? "") ?? [];
    const type = TYPES[kind] ?? "attention";
    // lines of one text that come one after the other: here the text comes as a whole
    const isPart = child(target, "txEl") !== undefined;
    const key = `${type} ${textOf(target, "spid")}`;
    if (shapes.length === 0 || (isPart && seen.has(key))) {
      around.warn("animations");
      return [];
    }
    seen.add(key);
    const known = effectOf(type, effect);
    if (!known) around.warn("animations");
    const delay = numberOf(child(effect, "stCondLst/cond"), "delay") ?? 0;
    return shapes.map((elId, at) => ({
      id: createElementId(),
      elId,
      type,
      effect: known ?? (type === "in" ? "fadeIn" : type === "out" ? "fadeOut" : "pulse"),
      duration: durationOf(effect),
      trigger: at === 0 ? trigger : "meantime",
      ...(delay > 0 && { delay }),
    }));
  });
}

function effectOf(type: AnimationType, effect: XmlNode): string | undefined {
  const name = EFFECTS[type][numberOf(effect, "presetID") ?? 0];
  if (!name?.endsWith("*")) return name;
  const side = numberOf(effect, "presetSubtype") ?? 4;
  const [, entering, leaving] = FROM.find(([bit]) => side & bit) ?? FROM[2]!;
  return name.replace("*", type === "in" ? entering : leaving);
}

/** How long a movement takes. Each piece of it says so; the shortest ones only switch something on. */
function durationOf(effect: XmlNode): number {
  const lengths = within(effect, "cTn").map((each) => numberOf(each, "dur") ?? 0);
  const longest = Math.max(0, ...lengths);
  return longest > 1 ? Math.min(60_000, longest) : 1;
}

/** Films that begin by themselves, by the numbers of their shapes. */
export const mediaThatPlay = (timing: XmlNode | undefined): string[] =>
  within(timing, "cTn")
    .filter(
      (each) =>
        textOf(each, "presetClass") === "mediacall" &&
        /^(?:with|after)Effect$/.test(textOf(each, "nodeType") ?? ""),
    )
    .flatMap((each) => textOf(within(each, "spTgt")[0], "spid") ?? []);

// ---- From page to page

const LEVEL = /^[lr]/;

/** How the show turns to a page; undefined for one that is simply there. */
export function readTurningMode(page: XmlNode): SlideTurningMode | undefined {
  const transition = page.children.flatMap(chosenForms).find(({ name }) => name === "transition");
  const kind = transition?.children.find(({ name }) => !/^(?:sndAc|extLst)$/.test(name));
  if (!kind || kind.name === "cut") return undefined;
  const isLevel = LEVEL.test(textOf(kind, "dir") ?? "l");
  switch (kind.name) {
    case "push":
    case "cover":
    case "pull":
    case "wipe":
    case "pan":
    case "comb":
    case "strips":
    case "conveyor":
    case "gallery":
      return isLevel ? "slideX" : "slideY";
    case "prism":
    case "flip":
    case "switch":
    case "doors":
    case "window":
      return isLevel ? "slideX3D" : "slideY3D";
    case "wheel":
    case "newsflash":
    case "vortex":
    case "ferris":
      return "rotate";
    case "zoom":
    case "warp":
    case "flythrough":
      return textOf(kind, "dir") === "out" ? "scaleReverse" : "scale";
    case "split": {
      const said = [textOf(kind, "orient"), textOf(kind, "dir")];
      return said.includes("vert") ? "scaleY" : "scaleX";
    }
    default:
      return "fade";
  }
}
