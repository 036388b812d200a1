import { type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { SessionRef } from "./contracts.ts";
import { contextBlock } from "./models/contextBlock.ts";

type Member = Pick<AgentRecord, "id" | "name" | "description">;

/** A run doesn't wait long to learn who may help it. */
const PATIENCE_MS = 3_000;

/**
 * The agents whom the person has chosen to help in a conversation. Where they have chosen none, nobody is named, or all
 * the others to whoever leads them.
 */
export function createTeams(requests: Pick<OwnRequests, "call">, log: Log) {
  return async function teamOf(
    { userId, organizationId, sessionId }: SessionRef,
    leader?: { id: string | undefined },
  ): Promise<Member[] | null> {
    const asked = { method: "GET", signal: AbortSignal.timeout(PATIENCE_MS) } as const;
    try {
      const { group_runtime: team } = await requests.call(userId, CHAT.CONTEXT(sessionId), asked);
      const chosen = team?.is_active ? team.roles.filter(({ enabled }) => enabled) : undefined;
      if (!chosen && !leader) return null;
      const { agents } = await requests.call(userId, ORGANIZATION_AGENT.LIST(organizationId), asked);
      const members = agents.filter(({ id, is_active }) =>
        chosen ? chosen.some(({ template_id }) => template_id === id) : is_active && id !== leader?.id,
      );
      return members.length > 0 ? members : null;
    } catch (error) {
      log.write("info", "agents", `nobody says who may help: ${messageOf(error)}`);
      return null;
    }
  };
}

export const describeTeam = (team: readonly Member[]): string =>
  contextBlock(
    "team",
    [
      'These agents help you here. Hand them the parts of the work that suit them, with the tool "agent" and their name as role:',
      ...team.map(({ name, description }) => (description ? `- ${name}: ${description}` : `- ${name}`)),
    ].join("\n"),
  );
