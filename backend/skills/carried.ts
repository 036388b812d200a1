import { builtInSkills } from "#machine/builtInSkills.ts";
import type { AgentRecord } from "#protocol/api/agent.ts";
import type { CarriedSkill, SkillRecord, SkillSource } from "#protocol/api/skills.ts";
import { isExpertSkill } from "#protocol/skills/experts.ts";
import { humanizeSkillName, skillKeyToLocalSlug } from "#protocol/skills/names.ts";
import { requireAgentRight } from "../agents/rights.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure } from "../core/failure.ts";
import { look, type Place, recordOf, visibleSkills } from "./records.ts";
import type { SettingsRow } from "./schema.ts";
import { allSettings, valuesFor } from "./settings.ts";

type State = "on" | "off" | "gone";

/** Who may change the agent decides for everybody; everyone else's word counts for themselves. */
const EVERYBODY = "";

export function setCarried(
  backend: Backend,
  userId: string,
  agent: AgentRecord,
  skillKey: string,
  state: State,
  { onlyForMe = false } = {},
) {
  const { db } = backend;
  const decides = !onlyForMe && mayChange(backend, userId, agent);
  // their own word from before would stand in its way
  if (decides)
    db.run`DELETE FROM agent_skills WHERE agent_id = ${agent.id} AND skill_key = ${skillKey} AND user_id = ${userId}`;
  db.run`INSERT OR REPLACE INTO agent_skills (agent_id, skill_key, user_id, state)
    VALUES (${agent.id}, ${skillKey}, ${decides ? EVERYBODY : userId}, ${state})`;
}

function mayChange(backend: Backend, userId: string, agent: AgentRecord): boolean {
  try {
    requireAgentRight(backend, userId, "change", agent);
    return true;
  } catch (error) {
    if (error instanceof ApiFailure) return false;
    throw error;
  }
}

/**
 * What the agent carries for this person. Without a word about it, each has what Norvane brings, and the organisation's own
 * one whatever its person has switched on.
 */
export function carriedBy(backend: Backend, place: Place, agent: AgentRecord): CarriedSkill[] {
  const words = backend.db.all<{ skill_key: string; state: State }>`SELECT skill_key, state FROM agent_skills
    WHERE agent_id = ${agent.id} AND user_id IN (${EVERYBODY}, ${place.userId}) ORDER BY user_id`;
  // the person's own comes last and counts
  const states = new Map(words.map(({ skill_key, state }) => [skill_key, state]));
  const settings = new Map(allSettings(backend, place).map((row) => [row.skill_key, row]));
  const records = [
    ...builtInSkills().map(({ record }) => record),
    ...visibleSkills(backend, place).map((row) => recordOf(place, look(backend, place, row))),
  ];
  const elsewhere = new Set(
    [...states.keys(), ...settings.keys()].filter((key) => !/^(platform|user):/.test(key)),
  );
  return [...records, ...[...elsewhere].map(recordOfUnknown)].flatMap((record) => {
    const own = settings.get(record.skill_key);
    const isUserOn =
      own?.enabled != null ? own.enabled === 1 : (record.enabled ?? record.source === "platform");
    const isDefault =
      !isExpertSkill(record.skill_key) && (record.source === "platform" || (agent.is_default && isUserOn));
    const state = states.get(record.skill_key) ?? (isDefault ? "on" : "gone");
    return state === "gone" ? [] : [carriedOf(backend, place, record, own, state === "on", isUserOn)];
  });
}

function carriedOf(
  backend: Backend,
  place: Place,
  record: SkillRecord & { skill_key: string },
  settings: SettingsRow | undefined,
  enabled: boolean,
  user_enabled: boolean,
): CarriedSkill {
  const { skill_key, skill_id, source, emoji, installed_version_seq } = record;
  const { primary_env, requires, install, os_filter } = record;
  const needed = requires?.env ?? [];
  const given = needed.length > 0 ? Object.keys(valuesFor(backend, place, skill_key)) : [];
  return {
    skill_canonical_key: skill_key,
    slug: record.slug ?? skillKeyToLocalSlug(skill_key),
    name: record.display_name ?? record.name ?? "",
    description: record.description ?? "",
    enabled,
    user_enabled,
    config_json: {},
    ...(skill_id && { skill_id }),
    ...(source && { source }),
    ...(emoji && { emoji }),
    ...(primary_env && { primary_env }),
    ...(requires && { requires }),
    ...(install && { install }),
    ...(os_filter && { os_filter }),
    ...(installed_version_seq && { version_seq: installed_version_seq }),
    ...(settings?.content_hash && { content_hash: settings.content_hash }),
    ...(given.length > 0 && { env_names: given }),
  };
}

/** Lies on the person's computer: the backend knows only its name. */
function recordOfUnknown(skill_key: string): SkillRecord & { skill_key: string } {
  const slug = skillKeyToLocalSlug(skill_key);
  const source = skill_key.slice(0, skill_key.indexOf(":")) as SkillSource;
  return { skill_key, slug, name: humanizeSkillName(slug), source, enabled: false };
}
