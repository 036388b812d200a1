import { AGENT, type AgentRecord, ORGANIZATION_AGENT } from "#protocol/api/agent.ts";
import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import type { RunRef } from "./contracts.ts";

/** A run doesn't wait long to learn who works. */
const PATIENCE_MS = 3_000;

export type AgentProfile = Partial<AgentRecord>;

/**
 * The agent of each run with its rules, as it was when the run began: a change in the middle would make the model's
 * service read everything anew. Without the backend, what a page has told holds.
 */
export function createAgentRecords(requests: Pick<OwnRequests, "call">, turn: () => Readonly<HostTurnState>) {
  const known = new WeakMap<RunRef, Promise<AgentProfile>>();

  return function agentOf(run: RunRef): Promise<AgentProfile> {
    const standing = known.get(run) ?? read(run).then((agent) => ({ ...agent, ...asDescribed(run) }));
    known.set(run, standing);
    return standing;
  };

  async function read({ session, options: { agentId } }: RunRef): Promise<AgentProfile> {
    const { agent } = turn();
    const told = agent && (!agentId || agent.id === agentId) ? ((agent.detail ?? {}) as AgentProfile) : {};
    const id = agentId ?? agent?.id;
    if (!id) return told;
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const asked = { method: "GET", signal } as const;
    try {
      return await requests.call(session.userId, AGENT.DETAIL(id), asked);
    } catch (error) {
      if (!(error instanceof BackendRefusal) || error.status !== 404) return told;
    }
    // the organisation's own stands in for one that was deleted
    const ofOrganization = ORGANIZATION_AGENT.LIST(session.organizationId);
    return requests.call(session.userId, ofOrganization, asked).then(
      ({ agents: [first] }) => first ?? {},
      () => told,
    );
  }
}

/** Whoever does work of this kind in the workspace, in the place of the agent that has handed it out. */
function asDescribed({ child }: RunRef): AgentProfile {
  if (!child?.role) return {};
  const { name, description = "", system_prompt: custom_rules = "" } = child.role;
  return { name, description, custom_rules };
}
