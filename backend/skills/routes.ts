/*
 * Mounts skills on the backend: it applies their migrations, tells the storage who may open a
 * skill's files, and clears up after members who leave. It then registers the route groups, of
 * which only those for the skills that an agent carries are built here. These find the caller and
 * the agent first, hand changes to attach or setCarried, announce them, and, except when
 * detaching, answer with the skill as the agent's list now shows it.
 */
import { z } from "zod";
import { AGENT } from "#protocol/api/agent.ts";
import type { Backend, BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, route } from "../core/http.ts";
import { readAgent } from "../agents/records.ts";
import { carriedBy, setCarried } from "./carried.ts";
import { announce, attach } from "./desk.ts";
import { listRoutes, sha256 } from "./listRoutes.ts";
import { ownRoutes } from "./ownRoutes.ts";
import { mayRead, type Place } from "./records.ts";
import { FILE_CONTEXT, SKILL_MIGRATIONS, type SkillRow } from "./schema.ts";
import { forgetSettings } from "./settings.ts";
import { versionRoutes } from "./versionRoutes.ts";

const requests = {
  attach: z.object({
    skill_canonical_key: z.string().min(1).max(1_000),
    content_hash: sha256.optional(),
    only_for_me: z.boolean().optional(),
  }),
  carried: z.object({ enabled: z.boolean() }),
};

/** How-tos for agents: whose they are, their versions, who has switched them on, and which agent carries them. */
export const skills: BackendPart = (backend) => {
  const { db, hooks, storage } = backend;
  db.migrate("skills", SKILL_MIGRATIONS);
  // A missing skill gives undefined, which equals no user id, so the answer is no. A maker who has
  // left the organisation still fails mayRead, unless the skill is public.
  storage.judge(FILE_CONTEXT, (userId, skillId) => {
    const skill = db.get<SkillRow>`SELECT * FROM skills WHERE id = ${skillId}`;
    // others get its files one by one, by the version that they may read
    return skill?.user_id === userId && mayRead(backend, userId, skill);
  });
  // Rows in agent_skills name no organisation, so it is found through the agent; what the person
  // chose for agents elsewhere stays.
  hooks.on("memberGone", ({ organizationId, userId }) => {
    forgetSettings(backend, { organizationId, userId });
    db.run`DELETE FROM agent_skills WHERE user_id = ${userId}
      AND agent_id IN (SELECT id FROM agents WHERE organization_id = ${organizationId})`;
  });
  listRoutes(backend);
  ownRoutes(backend);
  versionRoutes(backend);
  carriedRoutes(backend);
};

function carriedRoutes(backend: Backend) {
  const { api, db, sessions } = backend;

  // The organisation comes from the agent and not from the request, so the settings looked up with
  // this place belong where the agent does.
  const agentOf = (c: Parameters<typeof pathId>[0]) => {
    const { userId } = sessions.signedIn(c.req);
    const agent = readAgent(backend, userId, pathId(c, "agentId"));
    return { agent, place: { userId, organizationId: agent.organization_id } };
  };
  // Reads the agent and its list anew on each call, so that after a change the answer shows the
  // stored state.
  const carriedSkill = (place: Place, agentId: string, skillKey: string) => {
    const carried = carriedBy(backend, place, readAgent(backend, place.userId, agentId));
    const found = carried.find(({ skill_canonical_key }) => skill_canonical_key === skillKey);
    if (!found) throw failure("NOT_FOUND");
    return found;
  };

  api.get(route(AGENT.SKILLS, "agentId"), (c) => {
    const { agent, place } = agentOf(c);
    return answer<typeof AGENT.SKILLS>(c, { skills: carriedBy(backend, place, agent) });
  });

  api.post(route(AGENT.ATTACH_SKILL, "agentId"), async (c) => {
    const { agent, place } = agentOf(c);
    const {
      skill_canonical_key,
      content_hash: contentHash,
      only_for_me: onlyForMe,
    } = await readBody(c, requests.attach);
    // The announcement waits until the transaction is through: when attach throws, nothing is
    // announced.
    db.transaction(() => attach(backend, place, agent.id, skill_canonical_key, { contentHash, onlyForMe }));
    announce(backend, agent.organization_id, agent.id);
    return answer<typeof AGENT.ATTACH_SKILL>(c, carriedSkill(place, agent.id, skill_canonical_key), 201);
  });

  api.patch(route(AGENT.UPDATE_SKILL, "agentId", "key"), async (c) => {
    const { agent, place } = agentOf(c);
    const { enabled } = await readBody(c, requests.carried);
    const skillKey = pathId(c, "key");
    // Called for its check alone: a key that the agent doesn't carry ends here as NOT_FOUND,
    // before any state is set for it.
    carriedSkill(place, agent.id, skillKey);
    setCarried(backend, place.userId, agent, skillKey, enabled ? "on" : "off");
    announce(backend, agent.organization_id, agent.id);
    return answer<typeof AGENT.UPDATE_SKILL>(c, carriedSkill(place, agent.id, skillKey));
  });

  api.delete(route(AGENT.DETACH_SKILL, "agentId", "key"), (c) => {
    const { agent, place } = agentOf(c);
    setCarried(backend, place.userId, agent, pathId(c, "key"), "gone");
    announce(backend, agent.organization_id, agent.id);
    return answer<typeof AGENT.DETACH_SKILL>(c);
  });
}
