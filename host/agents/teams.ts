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

/** The agents whom the person has chosen to help in a conversation; null where they have chosen none. */
export function createTeams(requests: Pick<OwnRequests, "call">, log: Log) {
  return async function teamOf({ userId, organizationId, sessionId }: SessionRef): Promise<Member[] | null> {
    const asked = { method: "GET", signal: AbortSignal.timeout(PATIENCE_MS) } as const;
    try {
      const { group_runtime: team } = await requests.call(userId, CHAT.CONTEXT(sessionId), asked);
      if (!team?.is_active) return null;
      const chosen = team.roles.filter(({ enabled }) => enabled).map(({ template_id: id }) => id);
      const { agents } = await requests.call(userId, ORGANIZATION_AGENT.LIST(organizationId), asked);
      const members = agents.filter(({ id }) => chosen.includes(id));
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
      'The person has chosen who helps you here. Hand them the parts of the work that suit them, with the tool "agent" and their name as role:',
      ...team.map(({ name, description }) => (description ? `- ${name}: ${description}` : `- ${name}`)),
    ].join("\n"),
  );
