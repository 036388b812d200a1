import type { ToolRunner } from "../../host/agents/contracts.ts";

/** An agent that can only talk. */
export const noTools: ToolRunner = {
  describe: async () => [],
  whereabouts: async () => ({ folder: "/work", isBoxed: true }),
  async *runAll() {},
  endRun: async () => undefined,
  modeChanged: () => undefined,
  endSession: async () => undefined,
};
