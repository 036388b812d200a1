import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build, type InlineConfig, preview } from "vite";
import config from "../../vite.config.ts";

/** Builds a page of this folder and serves it until it is closed. */
export async function servePage(page: string, config: InlineConfig = {}) {
  const outDir = mkdtempSync(join(tmpdir(), "norvane-bench-"));
  await build({
    ...config,
    configFile: false,
    build: {
      ...config.build,
      outDir,
      emptyOutDir: true,
      rolldownOptions: { input: `bench/pages/${page}` },
    },
    logLevel: "error",
  });
  const server = await preview({
    configFile: false,
    build: { outDir },
    preview: { port: 0 },
    logLevel: "warn",
  });
  return {
    url: server.resolvedUrls!.local[0]!,
    async close() {
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}

const ELSEWHERE = ["norvane-chunks", "norvane-weights", "norvane-form-page", "norvane-drawing-page"];

/** Pages without host and backend, built as for a release: what is measured and tried is what people run. */
const serveScenes = (page: string) =>
  servePage(page, {
    ...config,
    // neither the pages' start nor their other pages are among these
    plugins: config.plugins?.filter((plugin) => !isNamed(plugin, ELSEWHERE)),
  });

export const serveConversation = () => serveScenes("conversation.html");
export const serveDocument = () => serveScenes("document.html");
export const serveTable = () => serveScenes("table.html");
export const serveComments = () => serveScenes("comments.html");
export const serveSlides = () => serveScenes("slides.html");
export const serveCells = () => serveScenes("cells.html");

const isNamed = (plugin: unknown, names: readonly string[]) =>
  typeof plugin === "object" && plugin !== null && "name" in plugin && names.includes(String(plugin.name));
