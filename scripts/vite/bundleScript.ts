import { build, type Rollup } from "vite";

/** One classic script with all that a module imports, for pages that load nothing else. */
export async function bundleScript(entry: string): Promise<{ code: string; modules: string[] }> {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      target: "chrome120",
      rollupOptions: { input: entry, output: { format: "iife", codeSplitting: false } },
    },
  });
  const [output] = (Array.isArray(result) ? result : [result]) as Rollup.RollupOutput[];
  const chunk = output?.output[0];
  if (!chunk) throw new Error(`${entry} was not built.`);
  const modules = chunk.moduleIds.filter((id) => id.startsWith("/") || /^\w:/.test(id));
  return { code: chunk.code, modules };
}
