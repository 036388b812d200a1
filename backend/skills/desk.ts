/*
 * Holds the steps that the skill routes share: checking a person's place, showing a row as a
 * record for that place, telling the organisation of a change, and switching a skill on. attach
 * combines switchOn, which writes the person's settings, with setCarried, which writes the agent's
 * word. Neither opens a transaction, so callers wrap attach in one.
 */
import { SKILL_EVENT, type SkillRecord, type SkillsChangedPayload } from "#protocol/api/skills.ts";
import { readAgent } from "../agents/records.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { requireRole } from "../organizations/rights.ts";
import { setCarried } from "./carried.ts";
import { findSkill, look, type Place, recordOf, versionUsed } from "./records.ts";
import type { SkillRow } from "./schema.ts";
import { changeSettings } from "./settings.ts";

/** A person in one of their organisations; refuses any other one. */
export function placeOf(backend: Backend, userId: string, organizationId: string): Place {
  requireRole(backend, organizationId, userId);
  return { userId, organizationId };
}

/**
 * For routes that get a skill's id but no organisation: the place is then its owner's.
 */
export const homeOf = (row: SkillRow): Place => ({
  userId: row.user_id,
  organizationId: row.organization_id,
});

export const recordFor = (backend: Backend, place: Place, row: SkillRow): SkillRecord =>
  recordOf(place, look(backend, place, row));

/** Ids alone: what somebody may see of it, they ask for by themselves. */
export function announce({ events }: Backend, organization_id: string, agent_id: string | null = null) {
  events.publish({
    type: SKILL_EVENT.CHANGED,
    payload: { organization_id, agent_id } satisfies SkillsChangedPayload,
    audience: { organizationId: organization_id },
    organizationId: organization_id,
  });
}

/** The agent carries it from now on, and the person who says so has it on. */
export function attach(
  backend: Backend,
  place: Place,
  agentId: string,
  skillKey: string,
  { contentHash, onlyForMe }: { contentHash?: string | undefined; onlyForMe?: boolean | undefined } = {},
) {
  const agent = readAgent(backend, place.userId, agentId);
  if (agent.organization_id !== place.organizationId) throw failure("NOT_FOUND");
  // Comes first, so that an unknown "user:" key is refused before the agent is given it.
  switchOn(backend, place, skillKey, contentHash);
  setCarried(backend, place.userId, agent, skillKey, "on", { onlyForMe });
}

export function switchOn(backend: Backend, place: Place, skillKey: string, contentHash?: string) {
  const row = findSkill(backend, place.userId, skillKey);
  // Keys of other kinds may have no row, such as those of built-in skills; they are just enabled,
  // without a version.
  if (!row && skillKey.startsWith("user:")) throw failure("NOT_FOUND");
  // The version in use now is written down with the setting, and a skill of somebody else's is
  // also marked as acquired.
  const version = row && versionUsed(look(backend, place, row));
  changeSettings(backend, place, skillKey, {
    enabled: 1,
    ...(row && row.user_id !== place.userId && { acquired: 1 }),
    ...(version && { version_seq: version.seq }),
    ...(contentHash && { content_hash: contentHash }),
  });
}
