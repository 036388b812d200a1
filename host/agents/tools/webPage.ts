import { z } from "zod";
import { errorCode, messageOf } from "../../core/failure.ts";
import type { PageReader } from "../../browser/readPage.ts";
import type { ToolErrorKind } from "#protocol/agent/toolResults.ts";
import type { Tool } from "../contracts.ts";
import { barriers } from "./accessBarrier.ts";
import { ToolFailure } from "./failure.ts";
import { cutLines } from "./readFile.ts";
import { roomFor } from "./room.ts";

const input = z.object({
  url: z.url({ protocol: /^https?$/ }),
  offset: z.number().int().min(1).optional().describe("First line to read, from 1"),
});

const KINDS: Record<string, ToolErrorKind> = {
  LEADS_ELSEWHERE: "permission_denied",
  UNREACHABLE: "network_failed",
  NO_ANSWER: "request_timeout",
  NO_PAGE: "host_unsupported",
};

/** Reads a page as somebody whom the site doesn't know. */
export function webPageTool(read: PageReader["read"], around: Parameters<typeof barriers>[0]): Tool {
  const { pass } = barriers(around);
  const tool: Tool<z.infer<typeof input>> = {
    name: "web_page_fetch",
    description: "Reads a web page as Markdown, without any sign-in. Ask for more of a long one with offset.",
    input,
    access: ({ url }) => [{ kind: "fetch", url }],
    async run({ url, offset }, job) {
      const { mayReach, signal } = job;
      const fetch = () =>
        read({ url, signal, mayReach: (address) => mayReach(address, signal) }).catch((error) => {
          const kind = KINDS[errorCode(error) ?? ""];
          throw kind ? new ToolFailure(kind, messageOf(error)) : error;
        });
      let page = await fetch();
      if (page.barrier) {
        const passed = await pass(page, job);
        if (typeof passed !== "string") page = passed;
        else if (passed !== "again") throw new ToolFailure("permission_denied", passed);
        else if ((page = await fetch()).barrier)
          throw new ToolFailure("permission_denied", "The page still lets in only people whom it knows.");
      }
      const lines = cutLines(page.markdown, roomFor(job.run), offset);
      return { success: true, data: { url: page.url, title: page.title, ...lines } };
    },
  };
  return tool as Tool;
}
