import { join } from "node:path";
import { normalizePath, type Plugin } from "vite";

type Graph = { getModuleInfo(id: string): { importedIds: readonly string[] } | null };

interface Stage {
  name: string;
  modules: string[];
  /** Only what this one needs as well. */
  sharedWith?: string;
}

/**
 * What a window loads at its start, stage by stage. Left alone, the bundler makes a file of every module that two
 * others share, and a window asks for some 150 of them, most smaller than what their request costs.
 *
 * A stage holds whatever its modules import and no earlier stage has, so nobody loads more than before.
 */
const WINDOW: Stage[] = [
  // has to have run before any store reads what it kept
  { name: "boot", modules: ["src/boot/main.tsx"] },
  // the overlay's page needs a part of what the first screen does
  { name: "shared", modules: ["src/boot/start/application.ts"], sharedWith: "src/boot/overlay.tsx" },
  { name: "application", modules: ["src/boot/start/application.ts"] },
  // what no first screen shows: the overlay would otherwise run the whole workbench a second time
  { name: "over", modules: ["src/boot/overlay.tsx"] },
  { name: "workbench", modules: ["src/workbench/layout/signedInFrame.tsx"] },
];

/** Files that stay by themselves: whoever needs a module beside one must not start it. */
const ENTRIES = ["src/boot/main.tsx", "src/boot/overlay.tsx"].map(resolve);

export const STAGES_OF_FIRST_SCREEN = ["shared", "application"];

export function chunks(stages = WINDOW): Plugin {
  let stageOf: Map<string, string> | undefined;
  const name = (id: string, graph: Graph) => (stageOf ??= findStages(stages, graph)).get(id) ?? null;
  const codeSplitting = {
    includeDependenciesRecursively: false,
    groups: [{ name, debugName: "stages" }],
  };
  return {
    name: "norvane-chunks",
    apply: "build",
    config: () => ({ build: { rolldownOptions: { output: { codeSplitting } } } }),
    buildStart() {
      stageOf = undefined;
    },
  };
}

function findStages(stages: Stage[], graph: Graph): Map<string, string> {
  const stageOf = new Map<string, string>();
  for (const { name, modules, sharedWith } of stages) {
    const shared = sharedWith && reach([sharedWith], graph);
    for (const id of reach(modules, graph)) {
      if (!ENTRIES.includes(id) && !stageOf.has(id) && (!shared || shared.has(id))) stageOf.set(id, name);
    }
  }
  return stageOf;
}

/** These modules and all that they import, also indirectly, but not by `import()`. */
function reach(modules: string[], graph: Graph): Set<string> {
  const reached = new Set(modules.map(resolve));
  for (const id of reached) {
    const module = graph.getModuleInfo(id);
    if (!module) throw new Error(`${id} isn't part of the pages any longer.`);
    for (const imported of module.importedIds) reached.add(imported);
  }
  return reached;
}

function resolve(module: string): string {
  return normalizePath(join(import.meta.dirname, "../..", module));
}
