/*
 * Turns the drawn geometry of a shape into the text of an SVG path. Each path of the geometry has
 * its own measure, in which names and formulas are worked out first; its steps then become SVG
 * commands, scaled to the size asked for. A pen position is carried from step to step, because an
 * arc doesn't say where it starts.
 */
import { arcFrom, at } from "./arcs.ts";
import { child, children, numberOf, textOf, type XmlNode } from "./xml.ts";

/** More steps than anybody has drawn by hand; a page must still be able to draw it. */
const MOST_STEPS = 20_000;

/** An outline that somebody has drawn, as the path of an SVG of this size; undefined when there is nothing in it. */
export function drawnOutline(geometry: XmlNode, width: number, height: number): string | undefined {
  const paths = children(child(geometry, "pathLst"), "path");
  // what is only a stroke upon the others would get filled
  const filled = paths.filter((path) => textOf(path, "fill") !== "none");
  // Counted over all paths together. Past the limit, further steps are left out and the outline
  // keeps what it has.
  let steps = 0;
  const drawn = (filled.length > 0 ? filled : paths).map((path) => {
    const [w, h] = [numberOf(path, "w") || 0, numberOf(path, "h") || 0];
    // A path that doesn't give both sizes is measured in EMU, 9525 to a pixel: a width of 100
    // becomes 952,500, and across is then 1/9525.
    const measure = w > 0 && h > 0 ? { w, h } : { w: width * EMU, h: height * EMU };
    // Worked out anew for each path, since r, b, hc and the like follow from its measure.
    const value = guidesOf(geometry, measure.w, measure.h);
    const [across, down] = [width / measure.w, height / measure.h];
    let pen: [number, number] = [0, 0];
    return path.children
      .map((step) => {
        if (++steps > MOST_STEPS) return "";
        const points = children(step, "pt").map((point): [number, number] => [
          value(textOf(point, "x")) * across,
          value(textOf(point, "y")) * down,
        ]);
        if (step.name === "arcTo") {
          const size = [value(textOf(step, "wR")) * across, value(textOf(step, "hR")) * down] as const;
          const [start, sweep] = [
            value(textOf(step, "stAng")) / 60_000,
            value(textOf(step, "swAng")) / 60_000,
          ];
          const arc = arcFrom(pen, size, start, sweep);
          pen = arc.end;
          return arc.path;
        }
        // A following arc begins here. A step without points leaves the pen where it was.
        pen = points.at(-1) ?? pen;
        // Unknown steps and those with too few points give an empty text, which the filter below
        // drops.
        const [letter, count] = STEPS[step.name] ?? [];
        return letter && points.length >= count!
          ? [letter, ...points.map((point) => at(...point))].join(" ")
          : "";
      })
      .filter(Boolean)
      .join(" ");
  });
  return drawn.filter(Boolean).join(" ") || undefined;
}

const EMU = 9525;
const STEPS: Readonly<Record<string, [letter: string, points: number]>> = {
  moveTo: ["M", 1],
  lnTo: ["L", 1],
  cubicBezTo: ["C", 3],
  quadBezTo: ["Q", 2],
  close: ["Z", 0],
};

type Values = (said: string | undefined) => number;

/** Points may be named: by what a shape has anyway, or by what the file works out from that. */
function guidesOf(geometry: XmlNode, w: number, h: number): Values {
  const short = Math.min(w, h);
  const known = new Map(
    Object.entries({ l: 0, t: 0, r: w, b: h, w, h, hc: w / 2, vc: h / 2, ss: short, ls: Math.max(w, h) }),
  );
  for (const part of [2, 3, 4, 5, 6, 8, 10, 12, 16, 32]) {
    known.set(`wd${part}`, w / part);
    known.set(`hd${part}`, h / part);
    known.set(`ssd${part}`, short / part);
  }
  for (const [name, turns] of Object.entries({
    cd2: 180,
    cd4: 90,
    cd8: 45,
    "3cd4": 270,
    "3cd8": 135,
    "5cd8": 225,
    "7cd8": 315,
  }))
    known.set(name, turns * 60_000);
  const value: Values = (said = "") => {
    // Names go before numbers, and what is neither counts as 0.
    const found = known.get(said) ?? Number(said);
    return Number.isFinite(found) ? found : 0;
  };
  // The order matters: a formula can use only names that are set before it, so adjustments come
  // before the guides built on them. A repeated name takes its last value.
  for (const guide of [child(geometry, "avLst"), child(geometry, "gdLst")].flatMap((list) =>
    children(list, "gd"),
  )) {
    const [operation = "", ...operands] = (textOf(guide, "fmla") ?? "").trim().split(/\s+/);
    const [x = 0, y = 0, z = 0] = operands.map(value);
    // An unknown operation gives 0, and so does a division by zero, one line below.
    const result = OPERATIONS[operation]?.(x, y, z) ?? 0;
    known.set(textOf(guide, "name") ?? "", Number.isFinite(result) ? result : 0);
  }
  return value;
}

const radians = (angle: number) => ((angle / 60_000) * Math.PI) / 180;
const angle = (value: number) => (value * 180 * 60_000) / Math.PI;

/** The operations of formulas by the names that office files give them. */
const OPERATIONS: Readonly<Record<string, (x: number, y: number, z: number) => number>> = {
  val: (x) => x,
  "*/": (x, y, z) => (x * y) / z,
  "+-": (x, y, z) => x + y - z,
  "+/": (x, y, z) => (x + y) / z,
  "?:": (x, y, z) => (x > 0 ? y : z),
  abs: Math.abs,
  sqrt: Math.sqrt,
  max: (x, y) => Math.max(x, y),
  min: (x, y) => Math.min(x, y),
  // Holds y between x and z: "pin 0 70000 50000" gives 50000.
  pin: (x, y, z) => Math.max(x, Math.min(y, z)),
  // No remainder, but the length of a vector: "mod 3 4 0" gives 5.
  mod: (x, y, z) => Math.hypot(x, y, z),
  sin: (x, y) => x * Math.sin(radians(y)),
  cos: (x, y) => x * Math.cos(radians(y)),
  tan: (x, y) => x * Math.tan(radians(y)),
  // Answers in 60,000ths of a degree: "at2 1 1" gives 2,700,000, which is 45 degrees.
  at2: (x, y) => angle(Math.atan2(y, x)),
  // The part of x that goes along y when x points towards (y, z); sat2 has the part along z. For
  // 10, 3 and 4 they give 6 and 8.
  cat2: (x, y, z) => x * Math.cos(Math.atan2(z, y)),
  sat2: (x, y, z) => x * Math.sin(Math.atan2(z, y)),
};
