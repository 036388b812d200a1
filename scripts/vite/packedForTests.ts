import { existsSync } from "node:fs";
import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { build } from "vite";

const root = join(import.meta.dirname, "../..");
const folder = join(root, ".cache/packed-for-tests");

/**
 * One file in the place of hundreds, which each test file of the pages would load anew. Each version of a package is packed
 * once; React stays outside, of which there may be only one.
 */
export async function packedForTests(name: string): Promise<string> {
  const source = join(root, "node_modules", name);
  const facts = JSON.parse(await readFile(join(source, "package.json"), "utf8")) as Record<string, string>;
  const file = join(folder, `${name}-${facts["version"]}.mjs`);
  if (existsSync(file)) return file;
  const ours = `${name}-${process.pid}.mjs`;
  await build({
    root,
    configFile: false,
    logLevel: "error",
    ssr: { noExternal: true, external: ["react", "react-dom"] },
    build: {
      ssr: join(source, facts["module"] ?? facts["main"] ?? "index.js"),
      outDir: folder,
      emptyOutDir: false,
      minify: false,
      copyPublicDir: false,
      rolldownOptions: { output: { entryFileNames: ours, codeSplitting: false } },
    },
  });
  // another run may pack it at the same time
  await rename(join(folder, ours), file);
  return file;
}
