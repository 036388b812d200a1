import type { SlideProject } from "#protocol/api/slide.ts";
import type { SlideFonts } from "#protocol/slides/model.ts";
import type { Presentation } from "#protocol/slides/model.ts";
import { isRecord } from "#protocol/values.ts";
import { readWaitingPicture } from "#src/docs/waitingPictures.ts";
import { readStoredFile } from "#src/opening/storedFiles.ts";
import { blobToBase64, fromBase64 } from "#src/services/base64.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { STORED_ASSET } from "../elements/assets.ts";
import { normalizeEmbeddedFonts } from "../fonts/deckFonts.ts";
import { useOwnPictures } from "../store/ownPictures.ts";

/** The fields that name pictures, films and sounds, wherever they stand in a deck. */
const FIELDS = ["src", "poster", "pattern", "rasterSrc", "thumbnail"];
const DATA = /^data:((?:image|video|audio)\/([\w.-]+)[\w.+-]*);base64,/i;

/** The deck with its files inside, so that it opens anywhere, and how many of them couldn't be had. */
export async function withFilesInside(
  presentation: Presentation,
): Promise<{ presentation: Presentation; missing: number }> {
  let missing = 0;
  const whole = await withSources(presentation, async (source) => {
    if (!source.startsWith(STORED_ASSET)) return source;
    try {
      const content = await readAsset(source.slice(STORED_ASSET.length));
      return `data:${content.type};base64,${await blobToBase64(content)}`;
    } catch {
      missing++;
      return source;
    }
  });
  return { presentation: whole, missing };
}

/** Reads a file of a deck. What this window has put in may still be on its way to the server, or wait for one. */
export async function readAsset(id: string): Promise<Blob> {
  const own = useOwnPictures.getState().addresses[id];
  if (own) return (await fetch(own)).blob();
  return (await readWaitingPicture(id)) ?? readStoredFile(id);
}

/** The same way back: what lay in the deck becomes files of the server, each once. */
export const withStoredFiles = (presentation: Presentation, organizationId: string): Promise<Presentation> =>
  withSources(presentation, async (source) => {
    const [start, type, ending] = DATA.exec(source) ?? [];
    if (!start) return source;
    const content = new Blob([fromBase64(source.slice(start.length))], { type: type! });
    const name = `picture.${ending}`;
    const { fileId } = await directUpload(content, name, { module: "slides", organizationId });
    return STORED_ASSET + fileId;
  });

/** The fonts of such a file, as the server takes them; nothing for none. */
export function fontsInside({
  fonts,
}: Presentation): Pick<SlideProject, "embedded_fonts" | "theme_fonts"> | undefined {
  if (!isRecord(fonts)) return undefined;
  const { embeddedFonts, themeFonts } = fonts as Partial<SlideFonts>;
  const given = Array.isArray(embeddedFonts) ? embeddedFonts.filter(isRecord) : [];
  const embedded_fonts = normalizeEmbeddedFonts(
    given.map((font) => ({ ...font, data_base64: FONT.exec(String(font["src"]))?.[1] })),
  );
  const theme_fonts = isRecord(themeFonts) ? themeFonts : {};
  const isNone = embedded_fonts.length === 0 && Object.keys(theme_fonts).length === 0;
  return isNone ? undefined : { embedded_fonts, theme_fonts };
}

const FONT = /^data:[^,]*;base64,(.*)/s;

/** A copy of the deck in which each address of a file is another one. */
async function withSources(
  presentation: Presentation,
  change: (source: string) => Promise<string>,
): Promise<Presentation> {
  const changed = new Map<string, string>();
  visitSources(presentation, (source) => {
    changed.set(source, source);
    return source;
  });
  for (const source of changed.keys()) changed.set(source, await change(source));
  return visitSources(presentation, (source) => changed.get(source)!) as Presentation;
}

function visitSources(value: unknown, take: (source: string) => string): unknown {
  if (Array.isArray(value)) return value.map((each) => visitSources(each, take));
  if (typeof value !== "object" || value === null) return value;
  const fields = Object.entries(value).map(([name, each]) => [
    name,
    FIELDS.includes(name) && typeof each === "string" ? take(each) : visitSources(each, take),
  ]);
  return Object.fromEntries(fields);
}
