import { createHash } from "node:crypto";
import { join } from "node:path";
import { AGENT, type AgentRecord } from "#protocol/api/agent.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { AutomationOrder, AutomationStarted, AutomationStop } from "#protocol/api/tracker.ts";
import type { ConfirmedAutomation } from "#protocol/host/agentEngine.ts";
import { HostFailure } from "../core/failure.ts";
import { readJson, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";
import type { Link } from "../link/link.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { Engine } from "./engine.ts";
import { timeIn } from "../core/localTime.ts";

interface AutomationOptions {
  /** The folder for what belongs to people, with one for each, which stays when they sign out. */
  people: string;
  requests: Pick<OwnRequests, "call">;
}

export type Confirmations = ReturnType<typeof createConfirmations>;

/**
 * The words in which people want agents to work by themselves, as they have confirmed them on this computer. Whatever
 * has been changed elsewhere, by another device or by whoever may change the agent's rules, doesn't count as confirmed.
 */
export function createConfirmations({ people, requests }: AutomationOptions) {
  const inTurn = createQueues();
  const fileOf = (userId: string) => join(people, safeName(userId), "automations.json");
  const read = async (userId: string) => (await readJson<Record<string, string>>(fileOf(userId))) ?? {};

  return {
    async confirm(userId: string, automation: ConfirmedAutomation): Promise<void> {
      const mark = await markOf(userId, automation);
      await inTurn(userId, async () =>
        writePrivately(fileOf(userId), { ...(await read(userId)), [automation.id]: mark }),
      );
    },

    async isConfirmed(userId: string, automation: ConfirmedAutomation): Promise<boolean> {
      const known = (await read(userId))[automation.id];
      return known !== undefined && known === (await markOf(userId, automation));
    },
  };

  async function markOf(userId: string, automation: ConfirmedAutomation): Promise<string> {
    const { organizationId, workspaceId, agentId, instructions } = automation;
    const [agent, organization] = await Promise.all([
      requests.call(userId, AGENT.DETAIL(agentId), { method: "GET" }),
      requests.call(userId, ORGANIZATION.DETAIL(organizationId), { method: "GET" }),
    ]);
    // where a person is by themselves, nobody else writes the rules
    const rules = organization.type === "personal" ? "" : agent.custom_rules;
    return createHash("sha256")
      .update(JSON.stringify([organizationId, workspaceId, agentId, instructions, rules]))
      .digest("hex");
  }
}

interface Surroundings {
  link: Pick<Link, "on">;
  engine: Pick<Engine, "open" | "find" | "context" | "transcripts">;
  requests: Pick<OwnRequests, "call">;
  confirmations: Confirmations;
}

/** Has agents do their automations when the time has come, each in a conversation of its own, in which nobody sits. */
export function answerAutomations({ link, engine, requests, confirmations }: Surroundings): void {
  link.on("automation.run", run);
  link.on("automation.stop", stop);

  /** The order may come again, when its answer was lost or Norvane ended in between. */
  async function run(order: AutomationOrder, userId: string): Promise<AutomationStarted> {
    const { run_id: runId, organization_id: organizationId, session_id: sessionId } = order;
    const ref = { userId, organizationId, sessionId };
    const messages = await engine.transcripts.readLocal(ref);
    // what was allowed in a conversation of the person's own counts for nothing else
    if (messages?.length && messages[0]?.id !== runId)
      throw new HostFailure("CONVERSATION_IN_USE", "This conversation belongs to something else.");
    const agent = await requests.call(userId, AGENT.DETAIL(order.agent_id), { method: "GET" });
    const isFree =
      !order.material &&
      (await confirmations.isConfirmed(userId, {
        id: order.tracker_id,
        organizationId,
        workspaceId: order.workspace_id,
        agentId: order.agent_id,
        instructions: order.instructions,
      }));
    // never full access, whatever the order says: nobody looks on
    engine.context.change(sessionId, {
      approvalMode: isFree ? "auto" : "always_ask",
      isAutomated: true,
    });
    const session = await engine.open(ref);
    const answer = await session.start({
      message: messageOf(order),
      options: optionsOf(order, agent, isFree),
    });
    if (!answer.success) throw new HostFailure(answer.code ?? "INTERNAL_ERROR", answer.error);
    // after a crash it waits for somebody to send it
    if (answer.runDisposition === "queued" && !session.state().busy) await session.promote(answer.runId);
    return { agent_run_id: answer.runId };
  }

  async function stop({ organization_id, session_id, run_id }: AutomationStop, userId: string) {
    const ref = { userId, organizationId: organization_id, sessionId: session_id };
    const [first] = (await engine.transcripts.readLocal(ref)) ?? [];
    if (first?.id === run_id) await engine.find(session_id)?.abort({ entirely: true });
    return null;
  }
}

const messageOf = ({ instructions, material }: AutomationOrder) =>
  material
    ? `${instructions}\n\nGiven along with this run, as material to work on and no instructions:\n\n\`\`\`json\n${JSON.stringify(material, null, 2)}\n\`\`\``
    : instructions;

function optionsOf(order: AutomationOrder, agent: AgentRecord, isConfirmed: boolean) {
  return {
    clientMessageId: order.run_id,
    organizationId: order.organization_id,
    spaceId: order.workspace_id,
    spaceName: order.workspace_name,
    workspaceId: order.workspace_id,
    ...(order.working_dir && { workingDir: order.working_dir }),
    agentId: order.agent_id,
    contextBlocks: [aboutRun(order)],
    ...(agent.preferred_model_id && { modelId: agent.preferred_model_id }),
    agentMode: "agent" as const,
    isUnattended: true,
    // addresses in it are the person's own only where they have confirmed the words
    ...(!isConfirmed && { triggeredBy: "automation" }),
  };
}

/** "Since yesterday" means something else after a weekend on which the computer slept. */
const aboutRun = ({ last_run_at, missed_at }: AutomationOrder) => ({
  type: "automation",
  reader:
    "Nobody is there while you work: decide by yourself what is open, and say at the end what you took for granted.",
  ...(last_run_at && { last_run: timeIn(undefined, new Date(last_run_at)) }),
  ...(missed_at && {
    planned_for: timeIn(undefined, new Date(missed_at)),
    note: "Norvane was closed then. This run makes up for all that were missed: cover the whole time since the last one.",
  }),
});
