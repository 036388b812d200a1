import { basename, join } from "node:path";
import { normalizePath, type Plugin } from "vite";

type Graph = { getModuleInfo(id: string): { importedIds: readonly string[] } | null };

interface Stage {
  name: string;
  modules: string[];
  /** Only what this one needs as well. */
  sharedWith?: string;
  /** Only what several of its modules need. */
  isCommon?: boolean;
}

/** What shows in the window, or listens in it, as soon as its frame stands. */
const BEHIND = [
  "src/workbench/layout/openedFromAnywhere.tsx",
  "src/organization/onboardingTour.tsx",
  "src/organization/createOrganizationDialogHost.tsx",
  "src/workbench/home/homePage.tsx",
  "src/im/sharedTasksSection.tsx",
  "src/chat/composer/experts/kidsAppRow.tsx",
  "src/chat/composer/experts/expertSwitch.tsx",
  "src/chat/composer/voice/voice.tsx",
  "src/chat/sessions/imports/importHint.tsx",
  "src/ui/text/markdownView.tsx",
];

/** What the window loads ahead in its first idle moment. */
const PAGES = [
  "src/settings/settingsPage.tsx",
  "src/workbench/palette/palette.tsx",
  "src/workbench/drive/drivePage.tsx",
  "src/workbench/projects/projectsPage.tsx",
  "src/workbench/agents/agentsPage.tsx",
  "src/automations/page/automationsPage.tsx",
  "src/skills/capabilityMarketplacePage.tsx",
  "src/skills/experts/expertLibraryPanel.tsx",
  "src/skills/skillsTab.tsx",
  "src/connectors/connectorsTab.tsx",
  "src/apps/center/appCenterPage.tsx",
  "src/chat/sessions/imports/importPage.tsx",
];

/** What it loads ahead one by one, a moment later. */
const EDITORS = [
  "src/tables/views/pane/tablePaneView.tsx",
  "src/docs/panel/kivdocPanelApp.tsx",
  "src/slides/host/slideEditorHost.tsx",
  "src/code/folder/folderPane.tsx",
  "src/code/git/changes/codeChangesPane.tsx",
  "src/terminals/pane/terminalPane.tsx",
  "src/browser/pane/webPane.tsx",
];

/**
 * What a window loads, stage by stage. Left alone, the bundler makes a file of every module that two others share, and
 * a window asks for some 350 of them, most smaller than what their request costs.
 *
 * A stage holds whatever its modules import and no earlier stage has.
 */
const WINDOW: Stage[] = [
  // has to have run before any store reads what it kept
  { name: "boot", modules: ["src/boot/main.tsx"] },
  // the overlay's page needs a part of what the first screen does
  { name: "shared", modules: ["src/boot/start/application.ts"], sharedWith: "src/boot/overlay.tsx" },
  { name: "application", modules: ["src/boot/start/application.ts"] },
  // what no first screen shows: the overlay would otherwise run the whole workbench a second time
  { name: "over", modules: ["src/boot/overlay.tsx"] },
  // the fields and buttons of the sign-in, without which no workbench stands
  {
    name: "fields",
    modules: ["src/workbench/layout/signedOutFrame.tsx"],
    sharedWith: "src/workbench/layout/signedInFrame.tsx",
  },
  { name: "signedOut", modules: ["src/workbench/layout/signedOutFrame.tsx"] },
  { name: "workbench", modules: ["src/workbench/layout/signedInFrame.tsx"] },
  { name: "behind", modules: BEHIND },
  { name: "messages", modules: ["src/workbench/messages/messagesPage.tsx"] },
  { name: "pages", modules: PAGES },
  { name: "editors", modules: EDITORS, isCommon: true },
  ...EDITORS.map((module) => ({ name: basename(module, ".tsx"), modules: [module] })),
];

/** Files that stay by themselves: whoever needs a module beside one must not start it. */
const ENTRIES = ["src/boot/main.tsx", "src/boot/overlay.tsx"].map(resolve);

/** What the page asks for before its first module runs. Nearly every start leads to the workbench. */
export const ASKED_FOR_AT_ONCE = ["shared", "application", "over", "fields", "workbench"];

/** The browser compiles these beside the page's own work. Elsewhere it does so when a function is first called. */
const COMPILED_AHEAD = ["boot", ...ASKED_FOR_AT_ONCE];
const COMPILE_AHEAD = "//# allFunctionsCalledOnLoad";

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
    generateBundle: {
      // the browser heeds it only in front of all that Vite adds
      order: "post",
      handler(_options, bundle) {
        for (const chunk of Object.values(bundle))
          if (chunk.type === "chunk" && COMPILED_AHEAD.includes(chunk.name))
            chunk.code = `${COMPILE_AHEAD}\n${chunk.code}`;
      },
    },
  };
}

function findStages(stages: Stage[], graph: Graph): Map<string, string> {
  const stageOf = new Map<string, string>();
  for (const { name, modules, sharedWith, isCommon } of stages) {
    const shared = sharedWith ? reach([sharedWith], graph) : isCommon ? common(modules, graph) : undefined;
    for (const id of reach(modules, graph)) {
      if (!ENTRIES.includes(id) && !stageOf.has(id) && (!shared || shared.has(id))) stageOf.set(id, name);
    }
  }
  return stageOf;
}

/** What at least two of these modules need. */
function common(modules: string[], graph: Graph): Set<string> {
  const needed = new Set<string>();
  const neededAgain = new Set<string>();
  for (const module of modules)
    for (const id of reach([module], graph)) (needed.has(id) ? neededAgain : needed).add(id);
  return neededAgain;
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
