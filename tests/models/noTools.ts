import type { ToolRunner } from "../../host/agents/contracts.ts";

/** An agent that can only talk. */
export const noTools: ToolRunner = {
  describe: async () => [],
  whereabouts: async () => ({ folder: "/work", isBoxed: true }),
  async *runAll() {},
  endRun: async () => null,
  files: {
    steps: async () => [],
    add: async () => undefined,
    followFolder: async () => async () => undefined,
    keepState: async () => "",
    plan: async () => [],
    keep: async () => [],
    move: async () => [],
    readTexts: async () => new Map(),
    forgetAnswers: async () => undefined,
  },
  modeChanged: () => undefined,
  endSession: async () => undefined,
};
