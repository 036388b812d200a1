import { gzipSync } from "node:zlib";
import type { Plugin, Rolldown } from "vite";

/** Kilobytes of compressed scripts that a window loads before it can be used. The build refuses more. */
const LIMITS = [
  { what: "the first screen", chunks: ["boot", "shared", "application", "signedOut"], limit: 250 },
  { what: "the signed-in window", chunks: ["boot", "shared", "application", "workbench"], limit: 600 },
  { what: "the page over it", chunks: ["overlay"], limit: 220 },
];

const START = new Set(LIMITS.flatMap(({ chunks }) => chunks));

/** Holds what every start carries within its limits, whatever rooms come. */
export function weights(): Plugin {
  return {
    name: "norvane-weights",
    // development pages are neither minified nor sent anywhere
    apply: (_config, { command, mode }) => command === "build" && mode !== "development",
    config: () => ({ build: { rolldownOptions: { onLog: passLeaks } } }),
    generateBundle(_options, bundle) {
      const chunks = Object.values(bundle).filter((output) => output.type === "chunk");
      for (const { name, moduleIds } of chunks)
        for (const id of START.has(name) ? moduleIds : [])
          if (isLeak(this.getModuleInfo(id), moduleIds))
            this.error(`${id} is loaded both by import() and with the start, which should do without it.`);
      const told = LIMITS.map(({ what, chunks: names, limit }) => {
        const kilobytes = weightOf(
          chunks.filter(({ name }) => names.includes(name)),
          chunks,
        );
        if (kilobytes > limit)
          this.error(
            `The scripts of ${what} weigh ${kilobytes} kB, more than ${limit}. ` +
              "Load what the start doesn't need with import(), in the pane that needs it.",
          );
        return `${what} ${kilobytes} of ${limit} kB`;
      });
      console.log(`Scripts at the start: ${told.join(", ")}.`);
    },
  };
}

/** The weight of a file with all that it imports, but not by `import()`. */
function weightOf(start: Rolldown.OutputChunk[], all: Rolldown.OutputChunk[]): number {
  const reached = new Set(start);
  for (const { imports } of reached)
    for (const chunk of all) if (imports.includes(chunk.fileName)) reached.add(chunk);
  const bytes = [...reached].reduce((sum, { code }) => sum + gzipSync(code).length, 0);
  return Math.round(bytes / 1000);
}

/** A module that is imported both by `import()` and plainly loads with the start, though it looks as if it didn't. */
const isLeak = (module: Rolldown.ModuleInfo | null, beside: readonly string[]) =>
  Boolean(module?.importers.length && module.dynamicImporters.some((id) => beside.includes(id)));

/** The bundler warns of such modules also where all of them load late. */
function passLeaks(level: string, log: { code?: string }, handle: Function) {
  if (log.code !== "INEFFECTIVE_DYNAMIC_IMPORT") handle(level, log);
}
