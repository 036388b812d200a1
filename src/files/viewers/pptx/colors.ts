import { children, numberOf } from "./xml.ts";

/** What a deck calls its colours, such as "accent1" or "tx1". */
export type Palette = ReadonlyMap<string, string>;

const NAMED: Partial<Record<string, string>> = {
  black: "000000",
  white: "ffffff",
  red: "ff0000",
  green: "008000",
};

/** The colour within a fill, a line or a run; undefined where it has none. */
export function colorIn(element: Element | undefined, palette: Palette, own?: string): string | undefined {
  const color = children(element).find(({ localName }) => /^(srgb|scheme|sys|prst)Clr$/.test(localName));
  if (!color) return undefined;
  const value = color.getAttribute("val") ?? "";
  const known = {
    srgbClr: value,
    sysClr: color.getAttribute("lastClr") ?? "000000",
    prstClr: NAMED[value],
    schemeClr: value === "phClr" ? own : palette.get(value),
  }[color.localName as "srgbClr"];
  if (!known) return undefined;
  return change(known.replace("#", "").slice(0, 6), children(color));
}

/** Lighter, darker or thinner, in the order in which the file says it. */
function change(hex: string, changes: readonly Element[]): string {
  let rgb = [0, 2, 4].map((at) => Number.parseInt(hex.slice(at, at + 2), 16) || 0);
  let alpha = 1;
  for (const step of changes) {
    const share = (numberOf(step, "val") ?? 0) / 100_000;
    if (step.localName === "alpha") alpha = share;
    else if (step.localName === "shade") rgb = rgb.map((part) => mix(part, 0, share));
    else if (step.localName === "tint") rgb = rgb.map((part) => mix(part, 255, share));
    else if (step.localName === "lumMod") rgb = withLightness(rgb, (lightness) => lightness * share);
    else if (step.localName === "lumOff") rgb = withLightness(rgb, (lightness) => lightness + share);
  }
  const [red, green, blue] = rgb.map((part) => Math.round(Math.min(255, Math.max(0, part))));
  return alpha < 1 ? `rgb(${red} ${green} ${blue} / ${alpha})` : `rgb(${red} ${green} ${blue})`;
}

/** As light mixes, not as numbers do. */
function mix(part: number, other: number, share: number): number {
  const [light, added] = [part, other].map((value) => (value / 255) ** 2.2) as [number, number];
  return 255 * (light * share + added * (1 - share)) ** (1 / 2.2);
}

/** Hue and saturation stay. */
function withLightness(rgb: readonly number[], next: (lightness: number) => number): number[] {
  const [most, least] = [Math.max(...rgb) / 255, Math.min(...rgb) / 255];
  const lightness = (most + least) / 2;
  const wanted = Math.min(1, Math.max(0, next(lightness)));
  const range = (at: number) => 1 - Math.abs(2 * at - 1);
  const factor = range(lightness) > 0 ? range(wanted) / range(lightness) : 0;
  return rgb.map((part) => (wanted + (part / 255 - lightness) * factor) * 255);
}
