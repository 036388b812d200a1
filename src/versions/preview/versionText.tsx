import { type ComponentProps, useEffect, useMemo, useState } from "react";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { LargerAtPress, Picture } from "#src/ui/picture.tsx";
import type { formulaPlugins } from "./formulas.ts";

/** A document's whole text, to read. */
export function VersionText({ text, assets = {} }: { text: string; assets?: VersionPreviewData["assets"] }) {
  const formulas = useFormulas(text.includes("$"));
  const shown = useMemo(
    () =>
      text.replace(/norvane-file:\/\/asset\/([\w-]+)/g, (address, id: string) => assets[id]?.url ?? address),
    [text, assets],
  );
  const components = useMemo(() => {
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
  return (
    <Markdown
      text={shown}
      components={components}
      {...formulas}
      className="mx-auto max-w-[720px] py-4 text-lg"
    />
  );
}

function useFormulas(hasSome: boolean): typeof formulaPlugins | undefined {
  const [plugins, setPlugins] = useState<typeof formulaPlugins>();
  useEffect(() => {
    if (hasSome)
      void import("./formulas.ts").then(
        (module) => setPlugins(module.formulaPlugins),
        () => undefined,
      );
  }, [hasSome]);
  return hasSome ? plugins : undefined;
}
