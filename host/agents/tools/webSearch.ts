import { z } from "zod";
import { messageOf } from "../../core/failure.ts";
import type { Tool, WebSearch } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";

/** Finds addresses in a text, also those without their beginning; "Node.js/Express" is none. */
const ADDRESS = /:\/\/|\bwww\.|\w\.(?!([jt]sx?|css|html?|json|xml|ya?ml)\b)[a-z]{2,}(\/|[?:#]\w)/i;

const input = z.object({
  search_term: z
    .string()
    .min(2)
    .max(400)
    // the service might open it, and with it carry out what it holds
    .refine((words) => !ADDRESS.test(words), "Search for words. Addresses are read with web_page_fetch.")
    .describe("What you want to know, in words of its own: the search knows nothing of this conversation"),
});

const PATIENCE_MS = 120_000;

/** Looks for pages by the service of the run's own model. */
export function webSearchTool(search: WebSearch): Tool {
  const tool: Tool<z.infer<typeof input>> = {
    name: "web_search",
    description: "Searches the web: answers with what pages say, and where. Costs more than reading a page.",
    input,
    access: () => [{ kind: "search" }],
    async run({ search_term: query }, { signal }) {
      const patience = AbortSignal.timeout(PATIENCE_MS);
      const found = await search(query, AbortSignal.any([signal, patience])).catch((error) => {
        if (signal.aborted) throw error;
        if (patience.aborted) throw new ToolFailure("request_timeout", "The search took too long.");
        throw new ToolFailure("upstream_error", messageOf(error));
      });
      return { success: true, data: { query, ...found } };
    },
  };
  return tool as Tool;
}
