import { randomUUID } from "node:crypto";
import type { AgentRecord, CreateAgentRequest } from "#protocol/api/agent.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { stillUsable } from "../llm/models.ts";
import { requireAgentRight } from "./rights.ts";

type AgentRow = Omit<AgentRecord, "agent_config" | "is_default" | "is_active"> & {
  agent_config: string;
  is_default: number;
  is_active: number;
};

/** The agent as this person sees it, with their own rules and model; refuses when it isn't theirs to use. */
export function readAgent(backend: Backend, userId: string, agentId: string): AgentRecord {
  const row = backend.db.get<AgentRow>`SELECT agents.*, coalesce(personal_rules, '') AS personal_rules,
      preferred_model_id
    FROM agents LEFT JOIN agent_preferences ON agent_id = id AND agent_preferences.user_id = ${userId}
    WHERE id = ${agentId}`;
  if (!row) throw failure("NOT_FOUND");
  requireAgentRight(backend, userId, "use", row);
  return recordOf(backend, userId, row);
}

export function listAgents(
  backend: Backend,
  userId: string,
  organizationId: string,
  { isActive }: { isActive: boolean },
): AgentRecord[] {
  return backend.db
    .all<AgentRow>`SELECT agents.*, coalesce(personal_rules, '') AS personal_rules, preferred_model_id
    FROM agents LEFT JOIN agent_preferences ON agent_id = id AND agent_preferences.user_id = ${userId}
    WHERE organization_id = ${organizationId} AND is_active = ${Number(isActive)}
    ORDER BY is_default DESC, created_at, id`.map((row) => recordOf(backend, userId, row));
}

/** The organisation's own agent, which works for whoever has chosen none. */
export function defaultAgentOf({ db }: Pick<Backend, "db">, organizationId: string): string {
  return db.get<{ id: string }>`SELECT id FROM agents
    WHERE organization_id = ${organizationId} AND is_default = 1`!.id;
}

export function insertAgent(
  { db, now }: Pick<Backend, "db" | "now">,
  agent: CreateAgentRequest & { user_id?: string; is_default?: boolean },
): string {
  const [id, time] = [randomUUID(), isoTime(now())];
  db.run`INSERT INTO agents (id, organization_id, user_id, name, description, avatar, template_id, is_default,
      agent_config, custom_rules, created_at, updated_at)
    VALUES (${id}, ${agent.organization_id}, ${agent.user_id ?? null}, ${agent.name}, ${agent.description ?? ""},
      ${agent.avatar ?? ""}, ${agent.template_id ?? null}, ${Number(agent.is_default ?? false)},
      ${JSON.stringify(agent.agent_config ?? {})}, ${agent.custom_rules ?? ""}, ${time}, ${time})`;
  return id;
}

const recordOf = (backend: Backend, userId: string, row: AgentRow): AgentRecord => ({
  ...row,
  preferred_model_id: stillUsable(backend, userId, row.preferred_model_id),
  agent_config: JSON.parse(row.agent_config),
  is_default: Boolean(row.is_default),
  is_active: Boolean(row.is_active),
});
