/*
 * Writes the playing settings of films and sounds into the alternative text of their pictures,
 * where an import can read them back, and adds the opacity to the picture itself.
 */
import { encodeMediaAltText } from "#protocol/slides/altText.ts";
import { firstIn, xml, type XmlElement } from "../xml.ts";
import type { MediaPatch } from "./patches.ts";
import { findShape, nameOf } from "./shapeTree.ts";

const COLOR = "#666666";

/** How a film or sound plays, for decks that it comes back into. */
const encodeMediaMarker = ({ type, autoplay, loop, ext, fixedRatio, color }: MediaPatch) =>
  encodeMediaAltText({
    type,
    autoplay,
    loop,
    ...(ext && { ext }),
    ...(type === "audio" && { fixedRatio: fixedRatio !== false, color: color || COLOR }),
  });

export function applyMediaMetadata(slide: XmlElement, entries: readonly MediaPatch[]): void {
  for (const entry of entries) {
    const picture = findShape(slide, entry, "p:pic");
    const name = picture && nameOf(picture);
    const marker = encodeMediaMarker(entry);
    if (!picture || !name || !marker) continue;
    name.attributes["descr"] = marker;
    const blip = firstIn(picture, "a:blip");
    const { opacity = 1 } = entry;
    // An opacity of 0.5 becomes 50,000, and one below zero counts as 0. An alphaModFix that is
    // already there stays, so the picture isn't faded twice.
    if (blip && opacity < 1 && !firstIn(blip, "a:alphaModFix"))
      blip.children.unshift(xml("a:alphaModFix", { amt: Math.round(Math.max(0, opacity) * 100_000) }));
  }
}
