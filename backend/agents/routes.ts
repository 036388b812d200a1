/*
 * Serves the agents of organisations over HTTP: listing, creating, changing, resting, reviving and
 * deleting them. A handler finds out who is asking, validates the input, checks the right through
 * readAgent or requireAgentRight, and only then writes. Changes to the agent itself are announced
 * after the write with ids alone, and the answer to an edit is read afresh for the person asking.
 * Personal rules and the preferred model live in agent_preferences, one row per agent and person,
 * and need no more than the right to use the agent.
 */
import { z } from "zod";
import {
  AGENT,
  AGENT_EVENT,
  type AgentRecord,
  type AgentsChangedPayload,
  NICKNAME_TOKEN,
  ORGANIZATION_AGENT,
  type UpdateAgentRequest,
} from "#protocol/api/agent.ts";
import { agentTemplates } from "#protocol/agent/templates.ts";
import { languageFrom } from "#protocol/language.ts";
import { ORGANIZATION } from "#protocol/api/organization.ts";
import type { BackendPart } from "../core/backend.ts";
import type { BackendEvent } from "../core/events.ts";
import { failure } from "../core/failure.ts";
import { answer, languageOf, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { admit } from "../organizations/rights.ts";
import { agentFailure } from "./failures.ts";
import { insertAgent, listAgents, readAgent } from "./records.ts";
import { requireAgentRight } from "./rights.ts";
import { AGENT_MIGRATIONS } from "./schema.ts";

/** The name of the agent that every organisation has from its first day: the product's, in every language. */
const DEFAULT_NAME = "Pellor";
/**
 * Counted in characters of the JSON text, 262,144 of them, not in bytes.
 */
const MAX_CONFIG_LENGTH = 256 * 1024;
const DEFAULT_PAGE_SIZE = 100;

const rules = z.string().max(20_000);
/**
 * Shared by create and update, so each field is optional and has no default here; a default would
 * make an update overwrite what it doesn't name.
 */
const texts = {
  description: z.string().trim().max(2_000).optional(),
  avatar: z.string().max(2_048).optional(),
  agent_config: z
    .record(z.string(), z.unknown())
    .refine((value) => JSON.stringify(value).length <= MAX_CONFIG_LENGTH)
    .optional(),
  custom_rules: rules.optional(),
};
/**
 * Trimming comes before the length check, so a name of spaces alone is refused.
 */
const name = z.string().trim().min(1).max(100);

/**
 * Zod drops keys that aren't listed, so a body can't bring its own user_id or is_default into
 * insertAgent. The list numbers are coerced because query values arrive as strings.
 */
const requests = {
  list: z.object({
    page: z.coerce.number().int().min(1).default(1),
    page_size: z.coerce.number().int().min(1).max(500).default(DEFAULT_PAGE_SIZE),
  }),
  create: z.object({
    organization_id: z.string(),
    name,
    template_id: z.string().max(100).optional(),
    ...texts,
  }),
  update: z.object({
    name: name.optional(),
    personal_rules: rules.optional(),
    rules_before: rules.optional(),
    ...texts,
  }),
  preferredModel: z.object({ model_id: z.string().min(1).nullable() }),
};

export const agents: BackendPart = (backend) => {
  const { api, db, events, hooks, sessions, now } = backend;
  db.migrate("agents", AGENT_MIGRATIONS);
  // No user_id is given, so this agent has no maker and changing it takes the admin role.
  hooks.on("organizationCreated", ({ organizationId }) =>
    insertAgent(backend, { organization_id: organizationId, name: DEFAULT_NAME, is_default: true }),
  );

  api.get(route(ORGANIZATION_AGENT.LIST, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const { page, page_size: size } = readQuery(c, requests.list);
    const all = listAgents(backend, userId, id, { isActive: true });
    // Pages count from 1: page 2 with size 100 takes the indexes 100 to 199. A page past the end
    // is empty, while total still counts all active agents.
    const agents = all.slice((page - 1) * size, page * size);
    return answer<typeof ORGANIZATION_AGENT.LIST>(c, { agents, total: all.length });
  });

  api.get(route(ORGANIZATION.DEACTIVATED_AGENTS, "id"), (c) => {
    const { id, userId } = admit(backend, c);
    const agents = listAgents(backend, userId, id, { isActive: false });
    return answer<typeof ORGANIZATION.DEACTIVATED_AGENTS>(c, { agents, total: agents.length });
  });

  api.post(AGENT.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const request = await readBody(c, requests.create);
    // The organisation comes from the body, so the right can be checked only after reading it.
    requireAgentRight(backend, userId, "create", request);
    requireFreeName(request.name);
    // Reading the new agent back fills in the database's defaults and the person's view of it.
    const agent = readAgent(backend, userId, insertAgent(backend, { ...request, user_id: userId }));
    announce(agent);
    return answer<typeof AGENT.CREATE>(c, agent, 201);
  });

  api.get(AGENT.TEMPLATES, (c) => {
    sessions.signedIn(c.req);
    return answer<typeof AGENT.TEMPLATES>(c, { templates: agentTemplates(languageFrom(languageOf(c))) });
  });

  api.get(route(AGENT.DETAIL, "agentId"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof AGENT.DETAIL>(c, readAgent(backend, userId, pathId(c, "agentId")));
  });

  api.put(route(AGENT.UPDATE, "agentId"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Separates what belongs to the person from what belongs to the agent; rules_before is only a
    // condition and is never stored.
    const { personal_rules, rules_before, ...changes } = await readBody(c, requests.update);
    const agent = readAgent(backend, userId, pathId(c, "agentId"));
    // With personal rules alone this block is skipped, so a viewer may send them without the right
    // to change the agent.
    if (Object.keys(changes).length > 0) {
      requireAgentRight(backend, userId, "change", agent);
      requireFreeName(changes.name);
      // The sender names the rules they started from. If "Be strict." is stored and rules_before
      // is "", somebody else has written meanwhile, and nothing is saved. Leaving rules_before out
      // skips the check.
      if (rules_before !== undefined && rules_before !== agent.custom_rules)
        throw failure("VERSION_CONFLICT");
      update(agent, changes);
      announce(agent);
    }
    if (personal_rules !== undefined) {
      // The upsert touches one column, so a preferred model already in the row survives.
      db.run`INSERT INTO agent_preferences (agent_id, user_id, personal_rules)
        VALUES (${agent.id}, ${userId}, ${personal_rules})
        ON CONFLICT DO UPDATE SET personal_rules = excluded.personal_rules`;
      // the person's other windows would go on from the old ones
      announce(agent, { userId });
    }
    return answer<typeof AGENT.UPDATE>(c, readAgent(backend, userId, agent.id));
  });

  api.patch(route(AGENT.PREFERRED_MODEL, "agentId"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { model_id } = await readBody(c, requests.preferredModel);
    const { id } = readAgent(backend, userId, pathId(c, "agentId"));
    // Null clears the choice; personal rules in the same row stay.
    db.run`INSERT INTO agent_preferences (agent_id, user_id, preferred_model_id)
      VALUES (${id}, ${userId}, ${model_id})
      ON CONFLICT DO UPDATE SET preferred_model_id = excluded.preferred_model_id`;
    return answer<typeof AGENT.PREFERRED_MODEL>(c, readAgent(backend, userId, id));
  });

  api.delete(route(AGENT.DELETE, "agentId"), (c) => {
    const agent = ownAgent(c);
    db.transaction(() => {
      // The row stays, so the agent moves to the deactivated list and can be brought back.
      db.run`UPDATE agents SET is_active = 0, updated_at = ${isoTime(now())} WHERE id = ${agent.id}`;
      hooks.run("agentResting", { agentId: agent.id });
    });
    announce(agent);
    return answer<typeof AGENT.DELETE>(c);
  });

  api.delete(route(AGENT.PERMANENT_DELETE, "agentId"), (c) => {
    const agent = ownAgent(c);
    db.transaction(() => {
      // The hook runs before the DELETE, while handlers can still find the agent's row.
      hooks.run("agentGone", { agentId: agent.id });
      db.run`DELETE FROM agents WHERE id = ${agent.id}`;
    });
    // Uses the record read before the deletion, as the row is gone by now.
    announce(agent);
    return answer<typeof AGENT.PERMANENT_DELETE>(c);
  });

  api.post(route(AGENT.REACTIVATE, "agentId"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const agent = readAgent(backend, userId, pathId(c, "agentId"));
    requireAgentRight(backend, userId, "change", agent);
    // Sets the flag back whatever it was; reviving an active agent only renews updated_at.
    db.run`UPDATE agents SET is_active = 1, updated_at = ${isoTime(now())} WHERE id = ${agent.id}`;
    announce(agent);
    return answer<typeof AGENT.REACTIVATE>(c, readAgent(backend, userId, agent.id));
  });

  /** Ids alone: what somebody may read of it, they ask for by themselves. */
  function announce(
    { id, organization_id }: AgentRecord,
    audience: BackendEvent["audience"] = { organizationId: organization_id },
  ) {
    // The audience decides who hears of it: the whole organisation by default, or one person when
    // only their own rules changed.
    events.publish({
      type: AGENT_EVENT.CHANGED,
      payload: { organization_id, agent_id: id } satisfies AgentsChangedPayload,
      audience,
      organizationId: organization_id,
    });
  }

  /** The agent of the path, if the sender may take it away. */
  function ownAgent(c: Parameters<typeof pathId>[0]): AgentRecord {
    const { userId } = sessions.signedIn(c.req);
    const agent = readAgent(backend, userId, pathId(c, "agentId"));
    requireAgentRight(backend, userId, "change", agent);
    // Comes after the check of the right, so someone without it gets that refusal first.
    if (agent.is_default) throw agentFailure("DEFAULT_AGENT");
    return agent;
  }

  // Expects an agent just read, since unnamed fields are written back from it.
  function update(agent: AgentRecord, changes: Omit<UpdateAgentRequest, "personal_rules">) {
    const { name, description, avatar, custom_rules } = { ...agent, ...changes };
    // Merges by top-level key only: a named area is replaced whole, and null removes it. Stored
    // memory and shell with the change { shell: null } leave just memory.
    const config = Object.entries({ ...agent.agent_config, ...changes.agent_config });
    const agent_config = Object.fromEntries(config.filter(([, value]) => value !== null));
    db.run`UPDATE agents SET name = ${name}, description = ${description}, avatar = ${avatar},
      custom_rules = ${custom_rules}, agent_config = ${JSON.stringify(agent_config)},
      updated_at = ${isoTime(now())} WHERE id = ${agent.id}`;
  }
};

/**
 * An update without a name arrives as undefined and passes through the default. The token is
 * refused anywhere within the name, not just as the whole of it.
 */
function requireFreeName(name = "") {
  if (name.includes(NICKNAME_TOKEN))
    throw agentFailure("AGENT_NAME_RESERVED_TOKEN", { values: { token: NICKNAME_TOKEN } });
}
