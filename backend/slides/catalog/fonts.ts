import type { EmbeddedFont, ThemeFonts } from "#protocol/api/slide.ts";
import { ASSET_PREFIX } from "#protocol/docs/nodes.ts";
import type { SlideFont, SlideFonts } from "#protocol/slides/model.ts";
import type { Backend } from "../../core/backend.ts";
import type { Actor } from "../../core/resourceDesk.ts";
import { FILE_CONTEXT, findProject } from "../schema.ts";

/**
 * The bytes of fonts become files of the deck, since a few fonts would fill its shared document. One that comes without
 * bytes is the one that is there.
 */
export async function storeFonts(
  backend: Backend,
  who: Actor,
  projectId: string,
  { embedded_fonts, theme_fonts }: { embedded_fonts?: EmbeddedFont[]; theme_fonts?: ThemeFonts },
): Promise<SlideFonts | undefined> {
  if (!embedded_fonts && !theme_fonts) return undefined;
  const { organization_id, fonts } = findProject(backend.db, projectId)!;
  const before = JSON.parse(fonts) as Partial<SlideFonts>;
  const embeddedFonts: SlideFont[] = [];
  for (const { name, style, format, data_base64 } of embedded_fonts ?? []) {
    const known = before.embeddedFonts?.find((font) => font.name === name && font.style === style);
    if (data_base64) {
      const file = {
        name: `${name} ${style}`,
        content_type: `font/${TYPES[format] ?? "sfnt"}`,
        content: Buffer.from(data_base64, "base64"),
        organization_id,
        user_id: who.userId,
      };
      const { file_id } = await backend.storage.add(file, FILE_CONTEXT, projectId);
      embeddedFonts.push({ name, style, format, src: ASSET_PREFIX + file_id });
    } else if (known) embeddedFonts.push(known);
  }
  return {
    embeddedFonts: embedded_fonts ? embeddedFonts : (before.embeddedFonts ?? []),
    themeFonts: theme_fonts ?? before.themeFonts ?? {},
  };
}

/** The types of fonts as `@font-face` calls them. */
const TYPES: Readonly<Record<string, string>> = {
  truetype: "ttf",
  opentype: "otf",
  woff: "woff",
  woff2: "woff2",
};
