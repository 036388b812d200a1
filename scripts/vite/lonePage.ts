import tailwindcss from "@tailwindcss/vite";
import react from "@vitejs/plugin-react";
import { build, type PluginOption, type Rolldown } from "vite";
import { directImports } from "./directImports.ts";
import { pageHead } from "./pageHead.ts";

export interface LonePage {
  page: string;
  target: string;
  /** Plug-ins of this page, beside those that all pages have. */
  plugins: PluginOption[];
}

/**
 * Builds a page that has no host by itself, and adds it to the others: what it shares with the window's pages lies there
 * in files with much else.
 */
export async function addLonePage(
  context: Rolldown.PluginContext,
  others: Rolldown.OutputBundle,
  { page, target, plugins }: LonePage,
): Promise<Rolldown.RolldownOutput["output"]> {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    plugins: [...plugins, react(), tailwindcss(), pageHead({ hasHost: false }), directImports()],
    build: { write: false, copyPublicDir: false, target, rolldownOptions: { input: page } },
  });
  const { output } = result as Rolldown.RolldownOutput;
  for (const file of output) {
    // fonts, which both have
    if (file.fileName in others) continue;
    const source = file.type === "chunk" ? file.code : file.source;
    context.emitFile({ type: "asset", fileName: file.fileName, source });
    if (file.type === "chunk")
      for (const id of file.moduleIds) if (id.startsWith("/") || /^\w:/.test(id)) context.addWatchFile(id);
  }
  return output;
}
