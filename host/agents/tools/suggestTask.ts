import { z } from "zod";
import type { Tool } from "../contracts.ts";

/** Whoever has asked in a group hears it from Norvane, once the answer is there. */
export const suggestTaskTool: Tool<object> = {
  name: "suggest_task",
  description:
    "Suggests to whoever has asked in the group that their request becomes a task of their own with their agent: for what takes many steps, questions back or files of theirs. Then answer here in a sentence or two.",
  input: z.object({}),
  access: () => [{ kind: "object", name: "suggestion", writes: false }],
  run: async () => ({ success: true, data: {} }),
};
