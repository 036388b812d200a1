import { join } from "node:path";
import { build, type Plugin, type Rollup } from "vite";

const ENTRY = join(import.meta.dirname, "../../src/bridge/page.ts");

/**
 * Builds the bridge's script beside the pages. It has to run before every module of a page, so it is one
 * classic script with a fixed name, which the host completes and serves.
 */
export function bridgeScript(): Plugin {
  return {
    name: "norvane-bridge-script",
    apply: "build",
    async generateBundle() {
      const { code, modules } = await bundle();
      this.emitFile({ type: "asset", fileName: "bridge.js", source: code });
      for (const file of modules) this.addWatchFile(file);
    },
  };
}

async function bundle() {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      target: "chrome120",
      rollupOptions: { input: ENTRY, output: { format: "iife", codeSplitting: false } },
    },
  });
  const [output] = (Array.isArray(result) ? result : [result]) as Rollup.RollupOutput[];
  const chunk = output?.output[0];
  if (!chunk) throw new Error("The bridge's script was not built.");
  return { code: chunk.code, modules: chunk.moduleIds.filter((id) => id.startsWith("/") || /^\w:/.test(id)) };
}
