import { useEffect, useMemo, useState } from "react";
import type { VersionPreviewData } from "#protocol/api/version.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import type { formulaPlugins } from "./formulas.ts";

/** A document's whole text, to read. */
export function VersionText({ text, assets = {} }: { text: string; assets?: VersionPreviewData["assets"] }) {
  const formulas = useFormulas(text.includes("$"));
  const shown = useMemo(
    () =>
      text.replace(/norvane-file:\/\/asset\/([\w-]+)/g, (address, id: string) => assets[id]?.url ?? address),
    [text, assets],
  );
  return <Markdown text={shown} {...formulas} className="mx-auto max-w-[720px] py-4 text-lg" />;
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
