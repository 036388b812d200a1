import { useEffect } from "react";
import type { SlideFont } from "#protocol/slides/model.ts";
import { readStoredFile } from "#src/opening/storedFiles.ts";
import { STORED_ASSET } from "../elements/assets.ts";
import { injectEmbeddedFonts } from "./deckFonts.ts";

/**
 * Has the page know these fonts as long as somebody is drawn in them. Browsers take no font that comes by way of another
 * address, as stored files do, so that the page reads them itself.
 */
export function useFontFaces(fonts: readonly SlideFont[] | undefined): void {
  useEffect(() => {
    if (!fonts?.length) return undefined;
    const addresses = new Array<string>();
    const isOver = new AbortController();
    const load = async () => {
      const contents = await Promise.all(
        fonts.map(({ src }) => readStoredFile(src.slice(STORED_ASSET.length)).catch(() => undefined)),
      );
      if (isOver.signal.aborted) return;
      const faces = fonts.flatMap(({ name, style, format }, at) => {
        const content = contents[at];
        if (!content) return [];
        const oss_url = URL.createObjectURL(content);
        addresses.push(oss_url);
        return [{ name, style, format, data_base64: "", oss_url }];
      });
      injectEmbeddedFonts(fonts, faces);
    };
    void load();
    return () => {
      isOver.abort();
      injectEmbeddedFonts(fonts, []);
      for (const address of addresses) URL.revokeObjectURL(address);
    };
  }, [fonts]);
}
