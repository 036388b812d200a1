import { createLogger } from "#src/services/log.ts";
import { deckFaceName } from "../elements/fonts.ts";

const log = createLogger("kivslide");

/** The registry names files of the build, which nobody needs before they choose a font. */
const loadRegistry = () => import("./registry.ts");

export const getSharedFonts = async () => (await loadRegistry()).getAvailableFonts();

const findSharedFontUrl = async (family: string): Promise<string | null> =>
  (await loadRegistry()).getFontUrl(family) ?? null;

/** True when texts can be drawn in this font of the registry from then on. */
export async function loadSharedFont(family: string, weight = 400): Promise<boolean> {
  try {
    const pattern = await findSharedFontUrl(family);
    if (pattern === null) return false;
    const name = deckFaceName(family);
    const isSame = (face: FontFace) =>
      face.family.replace(/["']/g, "").toLowerCase() === name.toLowerCase() && face.status === "loaded";
    if ([...document.fonts].some(isSame)) return true;
    const url = pattern.replace("{weight}", String(weight));
    const face = new FontFace(name, `url(${JSON.stringify(url)})`, {
      display: "swap",
      weight: String(weight),
    });
    document.fonts.add(await face.load());
    return true;
  } catch (error) {
    log.warn(`Failed to load shared font "${family}":`, error);
    return false;
  }
}
