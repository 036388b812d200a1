/*
 * Renders a version's markdown, first putting real urls in place of the document's asset
 * addresses. Formulas and pictures then work on that replaced text.
 */
import { type ComponentProps, useMemo } from "react";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import { useFormulas } from "#src/ui/formulas.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { LargerAtPress, Picture } from "#src/ui/picture.tsx";

/** A document's whole text, to read. */
export function VersionText({ text, assets = {} }: { text: string; assets?: VersionPreviewData["assets"] }) {
  // An address ending in the id ab-1 becomes assets["ab-1"].url; an id without an entry keeps its
  // address as written.
  const shown = useMemo(
    () =>
      text.replace(/norvane-file:\/\/asset\/([\w-]+)/g, (address, id: string) => assets[id]?.url ?? address),
    [text, assets],
  );
  const formulas = useFormulas(shown, "document");
  const components = useMemo(() => {
    // Holds the urls put in above, so a picture's src can be recognised as the document's own;
    // others go to Picture.
    const own = new Set(Object.values(assets).map(({ url }) => url));
    // the document's own pictures show at once, like in the document itself
    const img = ({ src, alt = "" }: ComponentProps<"img">) =>
      typeof src === "string" && own.has(src) ? (
        <LargerAtPress src={src} alt={alt} className="max-w-full rounded-card" />
      ) : (
        <Picture src={src} alt={alt} />
      );
    return { img };
  }, [assets]);
  return <Markdown {...formulas} components={components} className="mx-auto max-w-[720px] py-4 text-lg" />;
}
