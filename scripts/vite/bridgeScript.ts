import { join } from "node:path";
import type { Plugin } from "vite";
import { bundleScript } from "./bundleScript.ts";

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
      const { code, modules } = await bundleScript(ENTRY);
      this.emitFile({ type: "asset", fileName: "bridge.js", source: code });
      for (const file of modules) this.addWatchFile(file);
    },
  };
}
