import type { MaybeNorvane } from "#protocol/host/bridge.ts";
import type { McpProbeAnswer, ProbeMcpOptions } from "#protocol/host/localMcp.ts";
import { element } from "./fileDialog/elements.ts";
import { connectorTexts } from "./fileDialog/texts.ts";
import type { InvokeWithEnvelope } from "./invoke.ts";
import { askPerson } from "./question.ts";

/**
 * Asks about connectors whose programs no box holds: one gets all rights of its person. They read what would start, and
 * the test goes on with their word.
 */
export function askAboutConnectors(
  invoke: InvokeWithEnvelope,
  localMcp: MaybeNorvane["localMcp"],
): Pick<MaybeNorvane, "localMcp"> {
  const probe = localMcp?.probeConnection;
  if (!probe) return { localMcp };
  return {
    localMcp: {
      ...localMcp,
      async probeConnection(id: string, options?: ProbeMcpOptions): Promise<McpProbeAnswer> {
        const answer = await probe(id, options);
        if (!answer.error?.endsWith("PROGRAM_NOT_ALLOWED")) return answer;
        const launch = (await invoke("connectorPrograms:read", id)) as string;
        const content = element("pre", { class: "programs", tabindex: "0" }, launch);
        if (!(await askPerson({ ...connectorTexts, content }))) return answer;
        await invoke("connectorPrograms:allow", id, launch);
        return probe(id, options);
      },
    },
  };
}
