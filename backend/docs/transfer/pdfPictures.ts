import { createHash } from "node:crypto";
import sharp from "sharp";
import type { DocumentNode } from "#protocol/docs/nodes.ts";
import type { Line } from "./pdfBlocks.ts";
import { type Drawing, type Operations, stepsOf } from "./pdfDrawing.ts";

/** A picture and its place on a page, in points. */
export interface PlacedPicture {
  node: DocumentNode;
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** The points of a picture row by row, as the reader of PDF files has them. */
interface Points {
  width: number;
  height: number;
  kind?: number;
  data?: Uint8Array;
}

interface Page {
  width: number;
  height: number;
  hasWords: boolean;
  /** Finds a picture that is named in the drawing. */
  find: (name: string) => Promise<unknown>;
}

/** How large a picture is at least: smaller ones are signs and lines. */
const LEAST_SIDE = 24;
/** How many pictures a page has at most: more are pieces of one drawing. */
const MOST_ON_PAGE = 40;
/** From which share of its page on a picture is the paper, or a scan whose words are known. */
const COVERING = 0.8;
/** The size in points from which on a picture counts as a photo. */
const LARGE = 500_000;
/** How much room all pictures of a file get, in letters of base 64. */
const MOST_LETTERS = 80_000_000;
/** How near above a picture the words stand that lead to it. */
const NEAR = 40;
const PIXELS_PER_POINT = 96 / 72;
const FULL_WIDTH = 560;

/** The pictures of a file, page after page. One that stands on several pages, such as a logo, is taken once. */
export class PdfPictures {
  private readonly known = new Set<string>();
  private letters = 0;

  async on(page: Page, drawing: Drawing, operations: Operations): Promise<PlacedPicture[]> {
    const painted = new Set([operations["paintImageXObject"], operations["paintInlineImageXObject"]]);
    const pictures: PlacedPicture[] = [];
    for (const { operation, values, matrix } of stepsOf(drawing, operations)) {
      if (!painted.has(operation)) continue;
      const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = matrix;
      const [across, up] = [
        [e, e + a, e + c, e + a + c],
        [f, f + b, f + d, f + b + d],
      ];
      const [left, right, bottom, top] = [
        Math.min(...across),
        Math.max(...across),
        Math.min(...up),
        Math.max(...up),
      ];
      const [width, height] = [right - left, top - bottom];
      const isPaper = page.hasWords && width * height > page.width * page.height * COVERING;
      if (Math.min(width, height) < LEAST_SIDE || isPaper) continue;
      if (pictures.length === MOST_ON_PAGE) break;
      const [given] = values ?? [];
      const points = (typeof given === "string" ? await page.find(given) : given) as
        | Points
        | null
        | undefined;
      const src = await this.take(points, { isMirrored: a < 0, isUpsideDown: d < 0 });
      if (src === undefined) continue;
      const pixels = Math.round(width * PIXELS_PER_POINT);
      const attrs = { src, ...(pixels < FULL_WIDTH && { width: pixels }) };
      pictures.push({ node: { type: "image", attrs }, left, right, top, bottom });
    }
    return pictures;
  }

  /** "missing" for one that can't be read, which then counts as left out; nothing for one that is there already. */
  private async take(
    points: Points | null | undefined,
    { isMirrored, isUpsideDown }: { isMirrored: boolean; isUpsideDown: boolean },
  ): Promise<string | undefined> {
    const { data, width = 0, height = 0, kind } = points ?? {};
    // one of black and white comes in bits
    const channels = { 2: 3, 3: 4 }[kind ?? 0] as 3 | 4 | undefined;
    if (!data || this.letters > MOST_LETTERS) return "missing";
    const name = createHash("sha1").update(data).digest("hex");
    if (this.known.has(name)) return undefined;
    this.known.add(name);
    const [raw, rawChannels] = channels ? [data, channels] : [fromBits(data, width, height), 1 as const];
    try {
      const picture = sharp(raw, { raw: { width, height, channels: rawChannels } })
        .flop(isMirrored)
        .flip(isUpsideDown);
      const isPhoto = channels === 3 && width * height > LARGE;
      const file = await (isPhoto ? picture.jpeg({ quality: 90 }) : picture.png()).toBuffer();
      const src = `data:image/${isPhoto ? "jpeg" : "png"};base64,${file.toString("base64")}`;
      this.letters += src.length;
      return src;
    } catch {
      return "missing";
    }
  }
}

/** A picture's points from its bits. Each row begins with a new byte. */
function fromBits(bits: Uint8Array, width: number, height: number): Uint8Array {
  const bytes = new Uint8Array(width * height);
  const row = Math.ceil(width / 8);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++)
      bytes[y * width + x] = (bits[y * row + (x >> 3)]! >> (7 - (x & 7))) & 1 ? 255 : 0;
  return bytes;
}

/** Puts each picture behind the line above it, or beside which it begins; those above all lines before the first one. */
export function withPictures(
  pages: readonly Line[][],
  pictures: readonly (readonly PlacedPicture[])[],
): Line[][] {
  let waiting: DocumentNode[] = [];
  return pages.map((page, at) => {
    const lines = page.map((line) => ({ ...line }));
    const own = (pictures[at] ?? []).toSorted((one, other) => other.top - one.top);
    for (const { node, top, bottom, left, right } of own) {
      const above = lines.filter(({ y }) => y > (top + bottom) / 2).toSorted((one, other) => one.y - other.y);
      // of two columns its own
      const isOwn = ({ y, start, end }: Line) => start < right && end > left && y < top + NEAR;
      const line = above.find(isOwn) ?? above[0];
      if (line) line.picturesBehind = [...(line.picturesBehind ?? []), node];
      else waiting.push(node);
    }
    const [first] = lines;
    if (first && waiting.length > 0) {
      first.picturesBefore = waiting;
      waiting = [];
    }
    const last = at === pages.length - 1 ? lines.at(-1) : undefined;
    if (last && waiting.length > 0) last.picturesBehind = [...(last.picturesBehind ?? []), ...waiting];
    return lines;
  });
}
