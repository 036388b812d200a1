import { useEffect, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import type { MarkdownProps } from "./markdown.tsx";
import type { formulaPlugins } from "./text/formulas.ts";
import { hasFormulas, withFormulas } from "./text/math.ts";

const log = createLogger("Formulas");

type Plugins = typeof formulaPlugins;
let loaded: Plugins | undefined;

/**
 * What `Markdown` needs to draw a text with its formulas; their parts load with the first one. In a document or file
 * `$…$` is one wherever it can be told from prices, in an answer only what looks like it.
 */
export function useFormulas(
  text: string,
  from: "document" | "answer",
): Pick<MarkdownProps, "text"> & Partial<Plugins> {
  const marked = withFormulas(text, from);
  const areWanted = hasFormulas(marked);
  const [plugins, setPlugins] = useState(loaded);
  useEffect(() => {
    if (!areWanted || plugins) return;
    let isShown = true;
    import("./text/formulas.ts").then(
      ({ formulaPlugins }) => {
        loaded = formulaPlugins;
        if (isShown) setPlugins(formulaPlugins);
      },
      (error) => log.warn("formulas stay as they were written:", error),
    );
    return () => {
      isShown = false;
    };
  }, [areWanted, plugins]);
  return { text: marked, ...(areWanted && plugins) };
}
