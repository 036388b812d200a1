/*
 * Embeds fonts in the presentation package, grouped by family and sorted into the four styles that
 * the format has. For each style the bytes are decoded or downloaded, wrapped by
 * toEmbeddedOpenType, stored as a part and linked by a relationship. A font that fails is skipped,
 * so the export goes on without it. The presentation, its relationships and the content types are
 * written together at the end, and only if a font was embedded.
 */
import type { EmbeddedFont } from "#protocol/api/slide.ts";
import { fromBase64 } from "#src/services/base64.ts";
import {
  addRelationship,
  ensureContentTypeDefault,
  type OfficePackage,
  relationshipsOf,
} from "../package.ts";
import { childOf, insertBefore, xml, type XmlElement } from "../xml.ts";
import { toEmbeddedOpenType } from "./eot.ts";

const PRESENTATION = "ppt/presentation.xml";
const TYPES = "[Content_Types].xml";
/**
 * "normal" and "regular" share a slot, so only one of them can be embedded for a family.
 */
const SLOTS: Readonly<Record<string, string>> = {
  normal: "p:regular",
  regular: "p:regular",
  bold: "p:bold",
  italic: "p:italic",
  bolditalic: "p:boldItalic",
};
/**
 * What has to follow the font list in the presentation, so that a new list is put in the right
 * place.
 */
const BEHIND_FONTS = ["p:custShowLst", "p:photoAlbum", "p:custDataLst", "p:kinsoku", "p:defaultTextStyle"];
/** The least size of a font's file: nothing shorter is one. */
const LEAST_BYTES = 32;

/** Puts the deck's own fonts into the file, as far as office programs take them. */
export async function embedFonts(file: OfficePackage, fonts: readonly EmbeddedFont[]): Promise<void> {
  const [presentation, types] = [file.read(PRESENTATION), file.read(TYPES)];
  const relationships = file.read(relationshipsOf(PRESENTATION));
  // Fonts without a name, or with neither data nor an address, are dropped; names that differ only
  // in outer spaces form one family.
  const byName = Map.groupBy(
    fonts.filter(({ name, data_base64, oss_url }) => name.trim() && (data_base64 || oss_url)),
    ({ name }) => name.trim(),
  );
  if (!presentation || !types || !relationships || byName.size === 0) return;
  const entries = new Array<XmlElement>();
  let count = 0;
  for (const [name, styles] of byName) {
    const slots = new Map<string, XmlElement>();
    for (const font of styles) {
      const slot = SLOTS[(font.style || "normal").toLowerCase()];
      // The first font that succeeds keeps the slot. One that failed leaves it free, so a later
      // font of the same style can still fill it.
      if (!slot || slots.has(slot)) continue;
      try {
        const bytes = await bytesOf(font);
        if (!bytes || bytes.length < LEAST_BYTES) continue;
        const wrapped = toEmbeddedOpenType(bytes);
        if (!wrapped) {
          console.warn(`[PPTX PostProcess] 字体 ${name} (${font.style}) 不是 TrueType，未嵌入`);
          continue;
        }
        // The number runs on across all families, so that part names don't collide. The
        // relationship's target is relative to the presentation's folder, while the stored path
        // needs "ppt/" before it.
        const part = `fonts/font${++count}.fntdata`;
        file.files.set(`ppt/${part}`, wrapped);
        slots.set(slot, xml(slot, { "r:id": addRelationship(relationships, "font", part) }));
      } catch (error) {
        console.warn(`[PPTX PostProcess] 字体 ${name} (${font.style}) 嵌入失败:`, error);
      }
    }
    // the format knows one order of them
    const inOrder = ["p:regular", "p:bold", "p:italic", "p:boldItalic"].map((slot) => slots.get(slot));
    if (slots.size > 0) entries.push(xml("p:embeddedFont", {}, xml("p:font", { typeface: name }), inOrder));
  }
  if (entries.length === 0) return;
  let list = childOf(presentation, "p:embeddedFontLst");
  if (!list) insertBefore(presentation, (list = xml("p:embeddedFontLst")), ...BEHIND_FONTS, "p:extLst");
  list.children.push(...entries);
  ensureContentTypeDefault(types, "fntdata", "application/x-fontdata");
  file.write(PRESENTATION, presentation);
  file.write(relationshipsOf(PRESENTATION), relationships);
  file.write(TYPES, types);
}

async function bytesOf({ name, style, data_base64, oss_url }: EmbeddedFont): Promise<Uint8Array | undefined> {
  // Data in the deck is preferred to a download. A failed request or an unsuccessful status yields
  // nothing, while errors in decoding or in reading the body reach the catch in embedFonts.
  if (data_base64) return fromBase64(data_base64);
  const response = await fetch(oss_url!).catch((error: unknown) => {
    console.warn(`[PPTX PostProcess] 字体 ${name} (${style}) OSS 下载失败`, error);
    return undefined;
  });
  return response?.ok ? new Uint8Array(await response.arrayBuffer()) : undefined;
}
