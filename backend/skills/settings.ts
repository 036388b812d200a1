/*
 * Keeps what a person says about a skill within one organisation, in a single row per person,
 * organisation and skill key. Typed values go into the vault, and the row holds only the id of
 * their entry, so the two have to be changed and removed together. Changes are merged into the old
 * row by changeSettings; configure updates the vault before it, and answers with masked values.
 * Only valuesFor hands out the plain ones, cut down to what the skill asks for.
 */
import { builtInSkills } from "#machine/builtInSkills.ts";
import type { SkillConfig, UpdateSkillConfigRequest } from "#protocol/api/skills.ts";
import type { Backend } from "../core/backend.ts";
import { dropFromVault, listVault, putInVault, readVault } from "../vault/vault.ts";
import type { Place } from "./records.ts";
import type { SettingsRow, SkillRow, StoredDescription } from "./schema.ts";

/** The category of skills' settings in the vault, beside people's own keys. */
const CATEGORY = "skill";

export const settingsOf = (
  { db }: Pick<Backend, "db">,
  { userId, organizationId }: Place,
  skillKey: string,
) =>
  db.get<SettingsRow>`SELECT * FROM skill_settings
    WHERE user_id = ${userId} AND organization_id = ${organizationId} AND skill_key = ${skillKey}`;

export const allSettings = ({ db }: Pick<Backend, "db">, { userId, organizationId }: Place) =>
  db.all<SettingsRow>`SELECT * FROM skill_settings
    WHERE user_id = ${userId} AND organization_id = ${organizationId} ORDER BY skill_key`;

/**
 * Writes the whole row again, so the old one is read first and whatever the change leaves out is
 * carried over. With enabled 1 and version_seq 2 stored, a change of { version_seq: 3 } keeps
 * enabled at 1. A field given as null does overwrite.
 */
export function changeSettings(
  backend: Pick<Backend, "db">,
  place: Place,
  skillKey: string,
  change: Partial<SettingsRow>,
): void {
  const old = settingsOf(backend, place, skillKey);
  const row = {
    enabled: null,
    acquired: 0,
    version_seq: null,
    content_hash: null,
    credential_id: null,
    values_id: null,
    ...old,
    ...change,
  };
  backend.db
    .run`INSERT OR REPLACE INTO skill_settings (user_id, organization_id, skill_key, enabled, acquired,
      version_seq, content_hash, credential_id, values_id)
    VALUES (${place.userId}, ${place.organizationId}, ${skillKey}, ${row.enabled}, ${row.acquired},
      ${row.version_seq}, ${row.content_hash}, ${row.credential_id}, ${row.values_id})`;
}

/**
 * A skill key stands for everybody's settings of that skill, a place for all the settings of one
 * member there.
 */
type Forgotten = { skillKey: string } | Place;

/**
 * Forgets the settings of a skill or a member that has gone, with the keys that were typed for it: nobody finds these
 * in the vault.
 */
export function forgetSettings(backend: Pick<Backend, "db">, gone: Forgotten): void {
  const { db } = backend;
  const rows =
    "skillKey" in gone
      ? db.all<OwnedSettings>`SELECT * FROM skill_settings WHERE skill_key = ${gone.skillKey}`
      : db.all<OwnedSettings>`SELECT * FROM skill_settings
          WHERE user_id = ${gone.userId} AND organization_id = ${gone.organizationId}`;
  for (const { user_id, organization_id, skill_key, values_id } of rows) {
    // The row holds the id of the entry, so the entry goes first. The key under credential_id
    // stays in the vault, as it wasn't typed for this skill.
    if (values_id) dropFromVault(backend, user_id, values_id);
    db.run`DELETE FROM skill_settings
      WHERE user_id = ${user_id} AND organization_id = ${organization_id} AND skill_key = ${skill_key}`;
  }
}

/**
 * Rows of several people can come back at once, and both the vault and the DELETE need to know
 * whose each one is.
 */
type OwnedSettings = SettingsRow & { user_id: string; organization_id: string };

/** The settings of skills, with their values masked. */
export function configsOf(backend: Pick<Backend, "db">, place: Place): Record<string, SkillConfig> {
  const masked = new Map(
    listVault(backend, place.userId, CATEGORY).map(({ id, masked_data }) => [id, masked_data]),
  );
  // While the person has said nothing, enabled is left out, which a reader can tell from false. A
  // row without typed values gets an empty env.
  return Object.fromEntries(
    allSettings(backend, place).map(({ skill_key, enabled, credential_id, values_id }) => [
      skill_key,
      {
        ...(enabled !== null && { enabled: enabled === 1 }),
        env: masked.get(values_id ?? "") ?? {},
        credential_id,
      },
    ]),
  );
}

/** A value that comes back as it was shown stays as it is, and an empty one goes. */
export function configure(
  backend: Pick<Backend, "db" | "now" | "secrets">,
  place: Place,
  skillKey: string,
  { enabled, env, credential_id }: Pick<UpdateSkillConfigRequest, "enabled" | "env" | "credential_id">,
): SkillConfig {
  const { userId } = place;
  // somebody else's key is none
  if (credential_id) readVault(backend, userId, credential_id);
  const old = settingsOf(backend, place, skillKey)?.values_id ?? null;
  // Without env the entry stays as it is. With env the set is replaced: a name that is left out
  // goes, and {} removes them all.
  let values_id = old;
  if (env) {
    // If SHOP_KEY is shown as "••••cdef", getting just that back takes the stored value from
    // known, while any other text becomes the new value.
    const shown = configsOf(backend, place)[skillKey]?.env ?? {};
    const known = old ? readVault(backend, userId, old) : {};
    const given = Object.entries(env).map(([name, value]) => [
      name,
      value === shown[name] ? known[name] : value,
    ]);
    const values = Object.fromEntries(given.filter(([, value]) => value)) as Record<string, string>;
    if (Object.keys(values).length === 0) {
      if (old) dropFromVault(backend, userId, old);
      values_id = null;
    } else {
      const entry = { category: CATEGORY, display_name: skillKey, service_name: skillKey, values };
      // Passing the old id updates the same entry, so that repeated changes don't pile up entries
      // in the vault.
      values_id = putInVault(backend, userId, { ...entry, ...(old && { id: old }) }).id;
    }
  }
  // Undefined leaves enabled and credential_id as stored, whereas a credential_id of null clears
  // the choice.
  changeSettings(backend, place, skillKey, {
    values_id,
    ...(enabled !== undefined && { enabled: Number(enabled) }),
    ...(credential_id !== undefined && { credential_id }),
  });
  return configsOf(backend, place)[skillKey]!;
}

/** The values that a skill's scripts get: only what it asks for. */
export function valuesFor(
  backend: Pick<Backend, "db" | "secrets">,
  place: Place,
  skillKey: string,
): Record<string, string> {
  const { primary_env, requires } = needsOf(backend, skillKey);
  const { values_id = null, credential_id = null } = settingsOf(backend, place, skillKey) ?? {};
  const typed = values_id ? readVault(backend, place.userId, values_id) : {};
  const chosen = readIfThere(backend, place, credential_id);
  // A typed value comes later in the spread and so wins over the chosen key when both are for
  // primary_env.
  const all = { ...(primary_env && chosen && { [primary_env]: chosen }), ...typed };
  // A name missing from requires.env is dropped, primary_env included; a skill that lists none
  // gets nothing.
  return Object.fromEntries(Object.entries(all).filter(([name]) => requires?.env?.includes(name)));
}

/** A key that the person has deleted meanwhile is missing, as before it was chosen. */
function readIfThere(backend: Pick<Backend, "db" | "secrets">, { userId }: Place, id: string | null) {
  // Looks through the list before reading, so that a key which is gone gives undefined. Of an
  // entry with several values only the first is used.
  const isThere = id && listVault(backend, userId).some((entry) => entry.id === id);
  return isThere ? Object.values(readVault(backend, userId, id))[0] : undefined;
}

/**
 * Built-in skills have no need of a row and are looked up first. An unknown key gives {}, with
 * which valuesFor lets nothing through.
 */
function needsOf(
  { db }: Pick<Backend, "db">,
  skillKey: string,
): Pick<StoredDescription, "primary_env" | "requires"> {
  const builtIn = builtInSkills().find(({ record }) => record.skill_key === skillKey);
  if (builtIn) return builtIn.record;
  const row = db.get<
    Pick<SkillRow, "description">
  >`SELECT description FROM skills WHERE skill_key = ${skillKey}`;
  return row ? (JSON.parse(row.description) as StoredDescription) : {};
}
