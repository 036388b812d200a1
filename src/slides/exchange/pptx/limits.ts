import type { XmlElement } from "./xml.ts";

type Limit = readonly [least: number, most: number];

const LENGTH = 2_147_483_647;
const ANYWHERE: Limit = [-LENGTH, LENGTH];
const SIZE: Limit = [0, LENGTH];
const ANGLE: Limit = [0, 21_599_999];
const SHARE: Limit = [0, 100_000];
const TIME: Limit = [0, 4_294_967_295];
const LETTERS = { sz: [100, 400_000], spc: [-400_000, 400_000] } as const;
const LINE = { w: [0, 20_116_800] } as const;

/** What the format knows, by element and attribute. All of it counts in whole numbers. */
const LIMITS = new Map(
  Object.entries({
    "a:off": { x: ANYWHERE, y: ANYWHERE },
    "a:chOff": { x: ANYWHERE, y: ANYWHERE },
    "a:ext": { cx: SIZE, cy: SIZE },
    "a:chExt": { cx: SIZE, cy: SIZE },
    "a:pt": { x: ANYWHERE, y: ANYWHERE },
    "a:path": { w: SIZE, h: SIZE },
    "a:ln": LINE,
    "a:lnL": LINE,
    "a:lnR": LINE,
    "a:lnT": LINE,
    "a:lnB": LINE,
    "a:outerShdw": { blurRad: SIZE, dist: SIZE, dir: ANGLE },
    "a:tint": { val: SHARE },
    "a:shade": { val: SHARE },
    "a:hue": { val: ANGLE },
    "a:bodyPr": { lIns: ANYWHERE, tIns: ANYWHERE, rIns: ANYWHERE, bIns: ANYWHERE },
    "a:pPr": { marL: [0, 51_206_400], indent: [-51_206_400, 51_206_400], lvl: [0, 8] },
    "a:spcPts": { val: [0, 158_400] },
    "a:spcPct": { val: [0, 13_200_000] },
    "a:buAutoNum": { startAt: [1, 32_767] },
    "a:buSzPct": { val: [25_000, 400_000] },
    "a:buSzPts": { val: [100, 400_000] },
    "a:rPr": LETTERS,
    "a:endParaRPr": LETTERS,
    "a:gridCol": { w: SIZE },
    "a:tr": { h: SIZE },
    "a:tcPr": { marL: ANYWHERE, marR: ANYWHERE, marT: ANYWHERE, marB: ANYWHERE },
    "c:gapWidth": { val: [0, 500] },
    "p:cond": { delay: TIME },
    "p:cTn": { dur: TIME },
    "p:sldSz": { cx: [914_400, 51_206_400], cy: [914_400, 51_206_400] },
  } satisfies Record<string, Record<string, Limit>>).map(([name, limits]) => [
    name,
    Object.entries(limits) as [attribute: string, limit: Limit][],
  ]),
);

/**
 * A single number beyond them, and office programs call the whole file damaged. Decks hold any number: whoever writes to
 * them by hand is asked for none of these limits.
 */
export function holdWithinLimits({ name, attributes, children }: XmlElement): void {
  for (const [attribute, [least, most]] of LIMITS.get(name) ?? []) {
    const number = Number(attributes[attribute] ?? NaN);
    // some may also be words, such as "indefinite"
    if (!Number.isNaN(number))
      attributes[attribute] = String(Math.round(Math.min(most, Math.max(least, number))));
  }
  for (const child of children) if (typeof child === "object") holdWithinLimits(child);
}
