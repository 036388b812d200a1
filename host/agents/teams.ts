import { type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { SessionRef } from "./contracts.ts";
import { contextBlock } from "./models/contextBlock.ts";

type Member = Pick<AgentRecord, "id" | "name" | "description">;

/** Whom the person has chosen to help in a conversation. */
export interface Team {
  /** The ids of the team, also of those whom the workspace's owner has described. */
  ids: readonly string[];
  agents: readonly Member[];
}

/** How long a run waits to learn who may help it. */
const PATIENCE_MS = 3_000;

export function createTeams(requests: Pick<OwnRequests, "call">, log: Log) {
  const asked = () => ({ method: "GET", signal: AbortSignal.timeout(PATIENCE_MS) }) as const;
  const agentsOf = async ({ userId, organizationId }: SessionRef) =>
    (await requests.call(userId, ORGANIZATION_AGENT.LIST(organizationId), asked())).agents;
  const tell = (error: unknown) =>
    log.write("info", "agents", `nobody says who may help: ${messageOf(error)}`);

  return {
    /** The team that the person has chosen; null where they have chosen nobody. */
    async chosen(session: SessionRef): Promise<Team | null> {
      try {
        const context = await requests.call(session.userId, CHAT.CONTEXT(session.sessionId), asked());
        const { is_active: isActive, roles = [] } = context.group_runtime ?? {};
        if (!isActive) return null;
        const ids = roles.filter(({ enabled }) => enabled).map(({ template_id: id }) => id);
        return { ids, agents: (await agentsOf(session)).filter(({ id }) => ids.includes(id)) };
      } catch (error) {
        tell(error);
        return null;
      }
    },

    /** The other agents, for one that leads whoever is there. */
    async others(session: SessionRef, leaderId: string | undefined): Promise<readonly Member[]> {
      try {
        return (await agentsOf(session)).filter(({ id, is_active }) => is_active && id !== leaderId);
      } catch (error) {
        tell(error);
        return [];
      }
    },
  };
}

export const describeTeam = (agents: readonly Member[]): string =>
  agents.length === 0
    ? ""
    : contextBlock(
        "team",
        [
          'These agents help you here. Hand them the parts of the work that suit them, with the tool "agent" and their name as role:',
          ...agents.map(({ name, description }) => (description ? `- ${name}: ${description}` : `- ${name}`)),
        ].join("\n"),
      );
