import type { CheckpointOperations } from "#protocol/host/checkpoint.ts";
import type { Grants } from "../../files/grants.ts";
import type { Tool, ToolRunner, ToolSurroundings } from "../contracts.ts";
import { createFileHistory } from "../fileHistory/fileHistory.ts";
import { createAllowances } from "../permissions/allowances.ts";
import { createGate } from "../permissions/gate.ts";
import { findBox } from "../processes/box.ts";
import { changeFileTools } from "./changeFiles.ts";
import { createKnownFiles } from "./knownFiles.ts";
import { listDirectoryTool } from "./listDirectory.ts";
import { readFileTool } from "./readFile.ts";
import { createRunner } from "./runner.ts";
import { globSearchTool, grepSearchTool } from "./searchFiles.ts";

export interface ToolOptions {
  /** The folder below which each account has its own. */
  accounts: string;
  /** Norvane's data folder: no tool reads it. */
  ownData: string;
  grants: Grants;
  checkpoints: CheckpointOperations;
}

/** What agents can do on this computer, behind one gate. */
export function createTools(options: ToolOptions) {
  const { accounts, checkpoints } = options;
  const allowances = createAllowances(accounts);

  return (surroundings: ToolSurroundings): ToolRunner => {
    const knownFiles = createKnownFiles();
    const history = createFileHistory(accounts, checkpoints);
    const gate = createGate({
      ...options,
      allowances,
      modes: surroundings.modes,
      hasBox: async () => (await findBox()) !== null,
      holds: history.holds,
    });
    const { writeFile, editFile, deleteFile } = changeFileTools(knownFiles);
    const tools: Tool[] = [
      readFileTool(knownFiles, accounts),
      editFile,
      writeFile,
      grepSearchTool,
      globSearchTool,
      listDirectoryTool,
      deleteFile,
    ];
    return createRunner({
      gate,
      surroundings,
      tools,
      beforeChanges: history.beforeChanges,
      endRun: history.endRun,
      endSession: async (session) => knownFiles.forgetSession(session),
    });
  };
}
