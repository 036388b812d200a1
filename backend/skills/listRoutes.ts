/*
 * Serves the lists of skills a person can see or find, and the routes that configure them and
 * switch them on or off. Except in the public market, a handler takes the person from the session,
 * checks the input against its schema, and passes the organisation through placeOf before it
 * touches settings. Those that write call announce afterwards, so that clients ask again for what
 * they may see.
 */
import { z } from "zod";
import { SKILLS } from "#protocol/api/skills.ts";
import { isVariable } from "#protocol/skills/describe.ts";
import { readAgent } from "../agents/records.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { carriedBy } from "./carried.ts";
import { announce, attach, placeOf, recordFor, switchOn } from "./desk.ts";
import { findSkill, searchPublicSkills, visibleSkills } from "./records.ts";
import { allSettings, changeSettings, configsOf, configure, settingsOf, valuesFor } from "./settings.ts";

const id = z.string().min(1).max(200);
/**
 * Lower-case hex only: a digest written in capitals is refused.
 */
export const sha256 = z.string().regex(/^[\da-f]{64}$/);

const requests = {
  visible: z.object({ organization_id: id, agent_id: id.optional() }),
  market: z.object({ q: z.string().max(200).optional(), category: z.string().max(100).optional() }),
  inOrganization: z.object({ organization_id: id }),
  configure: z.object({
    organization_id: id,
    enabled: z.boolean().optional(),
    env: z.record(z.string().refine(isVariable), z.string().max(20_000)).optional(),
    credential_id: id.nullable().optional(),
  }),
  enable: z.object({
    organization_id: id,
    agent_id: id.optional(),
    agents: z.array(id).max(100).default([]),
    content_hash: sha256.optional(),
  }),
  disable: z.object({
    organization_id: id,
    remove: z.boolean().default(false),
    forget_acquisition: z.boolean().default(false),
  }),
};

/** Which skills there are for a person, which of them they have on, and the keys that these get. */
export function listRoutes(backend: Backend) {
  const { api, db, sessions } = backend;

  api.get("/skills/visible", (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, agent_id } = readQuery(c, requests.visible);
    const place = placeOf(backend, userId, organization_id);
    const agent = agent_id ? readAgent(backend, userId, agent_id) : undefined;
    // Without an agent the Map is built from undefined and stays empty. With one, a skill whose
    // state is "off" is in it with false, so it shows as installed but not agent_enabled; one that
    // is "gone" is absent, and both are false.
    const carried = new Map(
      agent && carriedBy(backend, place, agent).map((each) => [each.skill_canonical_key, each.enabled]),
    );
    // A null means that the person has not decided. Rows with 1, 0 and null thus become true,
    // false and no entry at all.
    const gates = allSettings(backend, place).filter(({ enabled }) => enabled !== null);
    return answer<typeof SKILLS.VISIBLE>(c, {
      skills: visibleSkills(backend, place).map((row) => ({
        ...recordFor(backend, place, row),
        ...(agent && {
          installed: carried.has(row.skill_key),
          agent_enabled: carried.get(row.skill_key) === true,
        }),
      })),
      user_gates: Object.fromEntries(gates.map(({ skill_key, enabled }) => [skill_key, enabled === 1])),
    });
  });

  api.get("/skills/market", (c) => {
    const { userId } = sessions.signedIn(c.req);
    const found = searchPublicSkills(backend, readQuery(c, requests.market));
    // A public skill may come from an organisation the person is not in, where placeOf would
    // refuse them, so the place is made from the row itself.
    const skills = found.map((row) =>
      recordFor(backend, { userId, organizationId: row.organization_id }, row),
    );
    return answer<typeof SKILLS.MARKET>(c, { skills });
  });

  api.get("/skills/configs", (c) => {
    const { userId } = sessions.signedIn(c.req);
    // Borrows the schema of the visible list; an agent_id sent along has no effect.
    const place = placeOf(backend, userId, readQuery(c, requests.visible).organization_id);
    return answer<typeof SKILLS.CONFIG_LIST>(c, { configs: configsOf(backend, place) });
  });

  api.patch(route(SKILLS.CONFIG_UPDATE, "key"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, ...change } = await readBody(c, requests.configure);
    const config = configure(backend, placeOf(backend, userId, organization_id), pathId(c, "key"), change);
    announce(backend, organization_id);
    return answer<typeof SKILLS.CONFIG_UPDATE>(c, { config });
  });

  api.get(route(SKILLS.VARIABLES, "key"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    // This answer holds the values themselves, so being signed in is not enough: the request must
    // also pass isHostItself.
    if (!sessions.isHostItself(c.req)) throw failure("PERMISSION_DENIED");
    const place = placeOf(backend, userId, readQuery(c, requests.inOrganization).organization_id);
    return answer<typeof SKILLS.VARIABLES>(c, { values: valuesFor(backend, place, pathId(c, "key")) });
  });

  api.post(route(SKILLS.ENABLE, "key"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, agent_id, agents, content_hash } = await readBody(c, requests.enable);
    const place = placeOf(backend, userId, organization_id);
    const skillKey = pathId(c, "key");
    // One agent that is refused undoes the whole request, including the person's own switch.
    db.transaction(() => {
      // Needed even though attach does the same: the list of agents may be empty, and only this
      // call passes on the content hash.
      switchOn(backend, place, skillKey, content_hash);
      // The Set keeps an agent named twice from being attached twice: agents ["a", "b"] with
      // agent_id "b" gives a and b.
      for (const agentId of new Set([...agents, ...(agent_id ? [agent_id] : [])]))
        attach(backend, place, agentId, skillKey);
    });
    announce(backend, organization_id);
    // Read after the transaction, so that the record shows the version just written down. A skill
    // without a row is answered without a record.
    const row = findSkill(backend, userId, skillKey);
    const skill = row && recordFor(backend, place, row);
    const seq = skill?.installed_version_seq;
    return answer<typeof SKILLS.ENABLE>(c, {
      ...(skill && { skill }),
      ...(seq && { installed_version_seq: seq }),
    });
  });

  api.post(route(SKILLS.DISABLE, "key"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, remove, forget_acquisition } = await readBody(c, requests.disable);
    const place = placeOf(backend, userId, organization_id);
    const skillKey = pathId(c, "key");
    // Asked before the change, so that it tells what was there before this request.
    const found = settingsOf(backend, place, skillKey) !== undefined;
    // With neither flag the skill is merely off. forget_acquisition alone also sets acquired to 0
    // but keeps the version; remove clears the version and the hash too.
    changeSettings(backend, place, skillKey, {
      enabled: 0,
      ...((remove || forget_acquisition) && { acquired: 0 }),
      // whoever takes it again begins with the newest one
      ...(remove && { version_seq: null, content_hash: null }),
    });
    announce(backend, organization_id);
    return answer<typeof SKILLS.DISABLE>(c, { found });
  });
}
