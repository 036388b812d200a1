import { join } from "node:path";
import { AGENT_LAB_PRESET_ID } from "#protocol/agent/lab.ts";
import { RESCUE_GAME_PRESET_ID } from "#protocol/agent/rescue.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { RESOURCE_READERS } from "#protocol/api/resource.ts";
import type { Checkpoints } from "../../checkpoints/checkpoints.ts";
import { isFolder } from "../../core/files.ts";
import type { Grants } from "../../files/grants.ts";
import type { RunRef, Tool, ToolRunner, ToolSurroundings } from "../contracts.ts";
import { createFileKeeper } from "../fileHistory/fileKeeper.ts";
import { createFileHistory } from "../fileHistory/fileHistory.ts";
import type { AllowanceStore } from "../permissions/allowances.ts";
import { changesNothing } from "../permissions/decide.ts";
import { createGate } from "../permissions/gate.ts";
import { findBox } from "../../processes/box.ts";
import { createBoxFolders } from "../../processes/boxFolders.ts";
import type { PageReader } from "../../browser/readPage.ts";
import type { Workbench } from "../../desktop/workbench.ts";
import { findLookingBox } from "../../processes/lookingBox.ts";
import { createLeftovers } from "../../processes/leftovers.ts";
import { findRegistries } from "../../processes/registries.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { WatchCommand } from "../../terminals/agentCommands.ts";
import type { Confirmations } from "../automations.ts";
import type { RescueGames } from "../rescueGames.ts";
import { agentTool } from "./agent.ts";
import { createAutomationTool } from "./automations.ts";
import { suggestTaskTool } from "./suggestTask.ts";
import { changeFileTools } from "./changeFiles.ts";
import type { CarriedBy } from "./connectors.ts";
import { documentTools } from "./documents.ts";
import { createKnownFiles } from "./knownFiles.ts";
import { labTools } from "./lab.ts";
import { listDirectoryTool } from "./listDirectory.ts";
import { memoryTools } from "./memory.ts";
import { createNimletTool } from "./nimlets.ts";
import { proposePlanTool, switchModeTool } from "./planning.ts";
import { projectTools } from "./projects.ts";
import { readFileTool } from "./readFile.ts";
import { questionTools } from "./questions.ts";
import { rescueTools } from "./rescue.ts";
import { createRunner } from "./runner.ts";
import { globSearchTool, grepSearchTool } from "./searchFiles.ts";
import type { ReadTab } from "./accessBarrier.ts";
import { webPageTool } from "./webPage.ts";
import { webSearchTool } from "./webSearch.ts";
import { type BrowserSessions, workbenchTools } from "./workbench.ts";
import { tableTools } from "./tables.ts";
import { slideTools } from "./slides.ts";
import { skillTools } from "./skills.ts";
import { terminalTools } from "./terminal.ts";
import { todoTool } from "./todo.ts";
import { showWidgetTool } from "./widget.ts";

export interface ToolOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  /** Norvane's data folder: no tool reads it. */
  ownData: string;
  grants: Grants;
  allowances: AllowanceStore;
  checkpoints: Checkpoints;
  /** Asks the backend, in the person's name. */
  requests: Pick<OwnRequests, "call" | "download">;
  /** Keeps that the person wants an automation in these words. */
  confirmAutomation?: Confirmations["confirm"];
  /** Has a window do something with its tabs. */
  workbench?: Workbench["ask"];
  /** Browser sessions that agents have begun. */
  sessions?: BrowserSessions;
  /** Reads a web page; missing where no browser can. */
  readPage?: PageReader["read"] | undefined;
  /** Reads what stands in a page that the person has opened for their agent. */
  readTab?: ReadTab | undefined;
  /** Shows people what commands print. */
  watchCommand?: WatchCommand;
  /** The tools that this run's agent carries, beside those that all have. Answers none rather than failing. */
  carriedTools?: (run: RunRef, by: CarriedBy) => Promise<readonly Tool[]>;
  /** The games; missing where nobody learns by them. */
  rescueGames?: RescueGames | undefined;
  /** Where commands get packages without a question. */
  registries?: () => Promise<readonly string[]>;
  /** Whether commands can be held in a box on this computer. */
  hasBox?: () => Promise<boolean>;
}

/** A model that holds little is offered the first of these alone. */
const MOST_NEEDED = [
  "read_file",
  "edit_file",
  "run_terminal_command",
  "write_file",
  "grep_search",
  "skills_read",
  "propose_plan",
  "list_directory",
  "glob_search",
  "read_terminal",
  "agent",
  "web_search",
  "web_page_fetch",
  "ask_user",
  "todo",
];

/** What agents can do on this computer, behind one gate. */
export function createTools(options: ToolOptions) {
  const { accounts, checkpoints, registries = findRegistries } = options;
  const leftovers = createLeftovers(join(accounts, "..", "running-commands.json"));
  const boxFolders = createBoxFolders(join(accounts, "..", "boxes"));
  void leftovers.end().catch((error) => console.error("[agents] commands of the last start:", error));

  return (surroundings: ToolSurroundings): ToolRunner => {
    const knownFiles = createKnownFiles();
    const history = createFileHistory(accounts, checkpoints);
    const { skills } = surroundings;
    const ofSkills = skills && skillTools(skills);
    const gate = createGate({
      hasBox: async () => (await findBox()) !== null,
      holdsLooking: findLookingBox,
      ...options,
      modes: surroundings.modes,
      ...(skills && { skillFolders: skills.foldersHere, keysForSkill: skills.keysFor }),
      holds: history.holds,
      messages: surroundings.messages,
      readersOf: ({ userId }, { type, id }) =>
        options.requests.call(userId, RESOURCE_READERS(type, id), { method: "GET" }),
    });
    const { writeFile, editFile, deleteFile } = changeFileTools(knownFiles);
    const { commandEnded, commandsChanged, messages } = surroundings;
    const todo = todoTool(messages);
    const terminals = terminalTools({
      ...options,
      registries,
      portsOfModels: async ({ userId, organizationId }) => {
        const asked = options.requests.call(userId, LLM_ORGANIZATION.PROVIDERS(organizationId), {
          method: "GET",
        });
        const addresses = (await asked.catch(() => ({ providers: [] }))).providers.map((one) => one.base_url);
        return addresses.filter(isPrivateHost).map((address) => Number(new URL(address).port) || 80);
      },
      boxFolders,
      leftovers,
      commandEnded,
      commandsChanged,
      skills,
    });
    const [runCommand, readTerminal, stopTerminal] = terminals.tools;
    const tools = [
      readFileTool(knownFiles, accounts, options.requests),
      editFile,
      runCommand,
      grepSearchTool,
      globSearchTool,
      proposePlanTool,
      writeFile,
      listDirectoryTool,
      readTerminal,
      stopTerminal,
      deleteFile,
      todo.tool,
      agentTool(surroundings.subagents),
      ...questionTools(surroundings),
      switchModeTool(surroundings),
      showWidgetTool,
      ...documentTools(options.requests),
      ...tableTools(options.requests, surroundings),
      ...slideTools(options.requests, options.accounts),
      ...(options.confirmAutomation
        ? [createAutomationTool(options.requests, options.confirmAutomation, surroundings)]
        : []),
      createNimletTool(options.requests),
      ...(options.workbench ? workbenchTools(options.workbench, options.sessions) : []),
      ...(options.readPage
        ? [webPageTool(options.readPage, { ...surroundings, readTab: options.readTab })]
        : []),
    ] as Tool[];
    return createRunner({
      gate,
      surroundings,
      async toolsOf(run) {
        const own = [
          ...tools,
          ...searchOf(run),
          ...((await ofSkills?.of(run)) ?? []),
          ...memoryTools(options.requests, await surroundings.memoryOf(run)),
          ...projectTools(options.requests, run),
          ...(run.options.maySuggestTask ? [suggestTaskTool] : []),
          ...(await forLearning(run)),
        ];
        const first = MOST_NEEDED.flatMap((name) => own.filter((tool) => tool.name === name));
        // what the person has connected themselves goes before what every agent has
        return [...first, ...(await carriedBy(run)), ...own.filter((tool) => !first.includes(tool))];
      },
      prepare(run) {
        void findBox().then((box) => (box ? registries() : []));
        if (!changesNothing(run.agentMode)) void prepareFolder(run).catch(() => undefined);
      },
      beforeChanges: history.beforeChanges,
      follow: history.follow,
      files: createFileKeeper({ ...options, history }),
      endRun(run) {
        todo.endRun(run);
        if (run.child) knownFiles.forgetAll(run);
        return history.endRun(run);
      },
      async endSession(session) {
        knownFiles.forgetAll({ session });
        await terminals.endSession(session);
        await history.settled();
      },
    });

    function searchOf(run: RunRef): readonly Tool[] {
      const search = surroundings.searchOf?.(run);
      return search ? [webSearchTool(search)] : [];
    }

    async function carriedBy(run: RunRef): Promise<readonly Tool[]> {
      const by = { agentId: surroundings.agentIdOf(run), messages: () => messages(run) };
      return (await options.carriedTools?.(run, by)) ?? [];
    }

    /** Small tools by which people see how agents act. Only conversations about that have them. */
    async function forLearning(run: RunRef): Promise<readonly Tool[]> {
      const { rescueGames } = options;
      if (!rescueGames) return [];
      const blocks = (await messages(run)).flatMap(({ content_blocks_json: own = [] }) => own);
      const began = (presetId: string) =>
        blocks.some((block) => "preset_id" in block && block.preset_id === presetId);
      // people may have the board open before they write to the agent
      const plays = began(RESCUE_GAME_PRESET_ID) || (await rescueGames.isThere(run.session));
      return [...(plays ? rescueTools(rescueGames) : []), ...(began(AGENT_LAB_PRESET_ID) ? labTools : [])];
    }

    /** The first state of a large folder takes seconds, which the model's first answer takes, too. */
    async function prepareFolder(run: RunRef) {
      const { userId, organizationId } = run.session;
      const { folder } = await gate.whereabouts(run);
      const place = await options.grants.find({ accountId: userId, organizationId }, folder);
      if (place && (await isFolder(place.path))) history.prepare(place.path);
    }
  };
}
