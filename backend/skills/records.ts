import { randomUUID } from "node:crypto";
import { builtInSkills } from "#machine/builtInSkills.ts";
import type { CreateSkillRequest, SkillRecord, SlugConflictPolicy } from "#protocol/api/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { slugifySkillName } from "#protocol/skills/names.ts";
import { DEFAULT_SKILL_VERSION } from "#protocol/skills/skillSemver.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { skillFailure } from "./failures.ts";
import { FILE_CONTEXT, type SettingsRow, type SkillRow, type StoredDescription } from "./schema.ts";
import { settingsOf } from "./settings.ts";
import {
  addVersion,
  type CheckedFiles,
  nameFiles,
  storeFiles,
  versionsOf,
  type VersionSummary,
} from "./versions.ts";

export type Place = { userId: string; organizationId: string };

/** Private skills are their maker's, those of an organisation all its members', and public ones everybody's. */
export function mayRead({ sessions }: Pick<Backend, "sessions">, userId: string, skill: SkillRow): boolean {
  if (skill.visibility === "public") return true;
  const isMember = sessions.roleIn(skill.organization_id, userId) !== null;
  return isMember && (skill.visibility === "organization" || skill.user_id === userId);
}

/** Finds a skill by its id or its key; what somebody may not read isn't there for them. */
export function findSkill(backend: Backend, userId: string, named: string): SkillRow | undefined {
  const row = backend.db.get<SkillRow>`SELECT * FROM skills WHERE id = ${named} OR skill_key = ${named}`;
  return row && mayRead(backend, userId, row) ? row : undefined;
}

export function readSkill(backend: Backend, userId: string, id: string): SkillRow {
  const skill = findSkill(backend, userId, id);
  if (!skill) throw failure("NOT_FOUND");
  return skill;
}

export function ownSkill(backend: Backend, userId: string, id: string): SkillRow {
  const skill = readSkill(backend, userId, id);
  if (skill.user_id !== userId) throw failure("PERMISSION_DENIED");
  if (!backend.sessions.roleIn(skill.organization_id, userId)) throw failure("NOT_FOUND");
  return skill;
}

/**
 * A skill that this person may hide or delete: its maker does that with everything of theirs, wherever they belong by
 * now, and whoever runs an organisation with what was published in it.
 */
export function ruledSkill(backend: Backend, userId: string, id: string): SkillRow {
  const own = backend.db.get<SkillRow>`SELECT * FROM skills WHERE id = ${id} AND user_id = ${userId}`;
  if (own) return own;
  const skill = readSkill(backend, userId, id);
  requireRole(backend, skill.organization_id, userId, "admin");
  return skill;
}

/** The person's own, those of the organisation, and public ones that they have taken. */
export const visibleSkills = ({ db }: Pick<Backend, "db">, { userId, organizationId }: Place) =>
  db.all<SkillRow>`SELECT * FROM skills WHERE (organization_id = ${organizationId}
      AND (user_id = ${userId} OR visibility <> 'private'))
    OR (visibility = 'public' AND skill_key IN (SELECT skill_key FROM skill_settings
      WHERE user_id = ${userId} AND organization_id = ${organizationId} AND acquired = 1))
    ORDER BY created_at, id`;

export const searchPublicSkills = (
  { db }: Pick<Backend, "db">,
  { q = "", category }: { q?: string | undefined; category?: string | undefined },
) =>
  db.all<SkillRow>`SELECT * FROM skills WHERE visibility = 'public'
    AND (${category ?? null} IS NULL OR category = ${category ?? null})
    AND instr(lower(concat_ws(' ', slug, description ->> 'display_name', description ->> 'description',
      description ->> 'tags')), lower(${q.trim()})) > 0 ORDER BY updated_at DESC LIMIT 500`;

export interface Seen {
  row: SkillRow;
  settings: SettingsRow | undefined;
  /** The versions that this person may read, the newest first. */
  versions: VersionSummary[];
}

export const look = (backend: Pick<Backend, "db">, place: Place, row: SkillRow): Seen => ({
  row,
  settings: settingsOf(backend, place, row.skill_key),
  versions: versionsOf(backend, row, row.user_id === place.userId),
});

/** Whether somebody has a skill on. Their own are on until they say otherwise; what others have made is off. */
const isOn = ({ userId }: Place, { row, settings }: Pick<Seen, "row" | "settings">): boolean =>
  settings?.enabled == null ? row.user_id === userId : settings.enabled === 1;

/** A new one never takes the place of the one that a person uses. */
export const versionUsed = ({ settings, versions }: Seen): VersionSummary | undefined =>
  versions.find(({ seq }) => seq === settings?.version_seq) ?? latestOf(versions);

export const latestOf = (versions: readonly VersionSummary[]) => versions.find(({ is_draft }) => !is_draft);

export function recordOf(place: Place, seen: Seen): SkillRecord & { skill_key: string } {
  const { row, settings, versions } = seen;
  const [used, latest] = [versionUsed(seen), latestOf(versions)];
  return {
    ...(JSON.parse(row.description) as StoredDescription),
    skill_id: row.id,
    skill_key: row.skill_key,
    slug: row.slug,
    category: row.category,
    source: "user",
    visibility: row.visibility,
    organization_id: row.organization_id,
    user_id: row.user_id,
    // under which its versions are asked for
    package_id: row.id,
    enabled: isOn(place, seen),
    acquired: settings?.acquired === 1,
    ...(row.visibility === "public" && row.user_id !== place.userId && { distribution: "marketplace" }),
    ...(row.import_source_url && { import_source_url: row.import_source_url }),
    ...(row.quick_use && { quick_use: JSON.parse(row.quick_use) }),
    ...(used && {
      version: used.label,
      installed_version_seq: used.seq,
      installed_version_label: used.label,
    }),
    ...(latest && {
      latest_version_seq: latest.seq,
      latest_approved_version_seq: latest.seq,
      latest_version_label: latest.label,
    }),
  };
}

export interface NewSkill extends Pick<
  CreateSkillRequest,
  "slug" | "name" | "description" | "category" | "import_source_url"
> {
  files?: CheckedFiles | undefined;
  policy?: SlugConflictPolicy | undefined;
}

/** Creates a skill: private, whoever made the one that it comes from. */
export async function createSkill(backend: Backend, place: Place, skill: NewSkill): Promise<SkillRow> {
  const { db, storage, now } = backend;
  const { userId: user_id, organizationId: organization_id } = place;
  const id = randomUUID();
  const slug = freeSlug(backend, place, slugifySkillName(skill.slug), skill.policy);
  const files = skill.files && nameFiles(skill.files, slug);
  const stored = files && (await storeFiles(backend, { id, organization_id, user_id }, files));
  const time = isoTime(now());
  const said = describeSkill(files?.docContent ?? "", slug);
  const description: StoredDescription = {
    ...said,
    display_name: skill.name || said.display_name,
    description: said.description || (skill.description ?? ""),
  };
  try {
    return db.transaction(() => {
      // another one may have got it while the files were stored
      freeSlug(backend, place, slug, "reject");
      const skill_key = `user:${id.slice(0, 8)}/${slug}`;
      db.run`INSERT INTO skills (id, skill_key, organization_id, user_id, slug, category, description, import_source_url,
          created_at, updated_at)
        VALUES (${id}, ${skill_key}, ${organization_id}, ${user_id}, ${slug},
          ${skill.category ?? said.category ?? null}, ${JSON.stringify(description)},
          ${skill.import_source_url ?? null}, ${time}, ${time})`;
      const version = {
        version_label: DEFAULT_SKILL_VERSION,
        visibility: "private" as const,
        change_note: "",
      };
      if (files && stored) addVersion(backend, { id }, { ...files, files: stored }, version);
      return readSkill(backend, user_id, id);
    });
  } catch (error) {
    storage.drop(FILE_CONTEXT, id);
    throw error;
  }
}

/** Agents and people call a skill by it, so that none has the name of one that Norvane brings. */
function freeSlug(
  { db }: Pick<Backend, "db">,
  { userId, organizationId }: Place,
  wished: string,
  policy: SlugConflictPolicy = "rename",
): string {
  const own = db.all<Pick<SkillRow, "slug">>`SELECT slug FROM skills
    WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
  const taken = new Set([...own, ...builtInSkills().map(({ record }) => record)].map(({ slug }) => slug));
  if (!taken.has(wished)) return wished;
  if (policy === "reject") throw skillFailure("SLUG_TAKEN", { values: { slug: wished } });
  let number = 2;
  while (taken.has(`${wished.slice(0, 58)}-${number}`)) number += 1;
  return `${wished.slice(0, 58)}-${number}`;
}
