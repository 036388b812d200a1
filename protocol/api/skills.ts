import { get, patch, path, post, remove, withQuery } from "./path.ts";

/** Skills that agents carry. Where an id is asked for, the skill's key is as good. */
export const SKILLS = {
  VISIBLE: (organizationId: string, agentId?: string | null) =>
    withQuery(get<VisibleSkills>`/skills/visible`, { organization_id: organizationId, agent_id: agentId }),
  MARKET: ({ q, category }: { q?: string; category?: string } = {}) =>
    withQuery(get<{ skills: SkillRecord[] }>`/skills/market`, { q, category }),
  CONFIG_LIST: (organizationId: string, agentId?: string | null) =>
    withQuery(get<{ configs: Record<string, SkillConfig> }>`/skills/configs`, {
      organization_id: organizationId,
      agent_id: agentId,
    }),
  CONFIG_UPDATE: (skillKey: string) =>
    patch<{ config?: SkillConfig }, UpdateSkillConfigRequest>`/skills/configs/${skillKey}`,
  ENABLE: (canonicalKey: string) =>
    post<EnableSkillAnswer, EnableSkillRequest>`/skills/${canonicalKey}/enable`,
  /** Switches a skill off, and answers whether anything was known of its being on. */
  DISABLE: (canonicalKey: string) =>
    post<{ found: boolean }, DisableSkillRequest>`/skills/${canonicalKey}/disable`,
  SAVE_AS_COPY: post<{ skill: SkillRecord }, SaveSkillAsCopyRequest>`/skills/copies`,
  /** Creates a skill of the person's own, with its files. */
  CREATE: post<{ skill: SkillRecord }, CreateSkillRequest>`/skills`,
  IMPORT: post<{ results: SkillImportResult[] }, ImportSkillsRequest>`/skills/import`,
  DELETE: (skillId: string) => remove`/skills/${skillId}`,
  VERSIONS: (skillId: string) => get<{ versions: SkillVersion[] }>`/skills/${skillId}/versions`,
  /** The files of a version, each at an address for whoever may read it. "used" is the one that the person uses. */
  VERSION: (skillId: string, versionSeq: string) =>
    get<SkillPackage, { organization_id?: string }>`/skills/${skillId}/versions/${versionSeq}`,
  FILE: (skillId: string, versionSeq: string, sha256: string) =>
    path`/skills/${skillId}/versions/${versionSeq}/files/${sha256}`,
  /** The SKILL.md of what its author has published, also for who hasn't it on their computer. */
  PACKAGE: (skillKey: string) =>
    get<
      { doc_content: string | null },
      { organization_id: string; skill_id?: string }
    >`/skills/${skillKey}/package`,
  PUBLISH: (skillId: string) => post<{ skill: SkillRecord }, PublishSkillRequest>`/skills/${skillId}/publish`,
  /** "private" takes it back from the others. */
  SET_VISIBILITY: (skillId: string) =>
    patch<{ skill: SkillRecord }, { visibility: SkillVisibility }>`/skills/${skillId}/visibility`,
  /** What a script of the skill finds in its environment: for the host's own requests alone. */
  VARIABLES: (skillKey: string) =>
    get<{ values: Record<string, string> }, { organization_id: string }>`/skills/configs/${skillKey}/values`,
  UPDATE_CATEGORY: (skillId: string) =>
    patch<
      { skill: SkillRecord },
      { organization_id: string; category: string | null }
    >`/skills/${skillId}/category`,
  ACTIVATE_VERSION: (skillId: string) =>
    post<
      { installed_version_seq?: number; version_label?: string },
      { organization_id: string; agent_id?: string | null; version_seq: number }
    >`/skills/${skillId}/activate-version`,
  UPGRADE: (skillId: string) =>
    post<
      { status: "upgraded" | "conflict" | "up_to_date"; installed_version_seq?: number },
      {
        organization_id: string;
        agent_id?: string | null;
        /** Whether the skill's files were changed on this computer: without a resolution that is a conflict. */
        is_changed?: boolean;
        resolution?: "keep_local" | "accept_new" | "fork_as_copy";
      }
    >`/skills/${skillId}/upgrade`,
} as const;

/** Told to all members: skills of the organisation, or which ones its agents carry, have changed. */
export const SKILL_EVENT = { CHANGED: "skills_changed" } as const;

export interface SkillsChangedPayload {
  organization_id: string;
  /** The agent whose skills changed; null when it were skills themselves. */
  agent_id: string | null;
}

/** A skill as lists show it, from wherever it comes: the backend, this computer or a working folder. */
export interface SkillRecord {
  skill_id?: string;
  /** The skill's place: the name of its source, a colon and a path. */
  skill_key?: string;
  slug?: string;
  name?: string;
  display_name?: string;
  description?: string;
  emoji?: string;
  category?: string | null;
  tags?: string[];
  homepage?: string;
  source?: SkillSource;
  distribution?: string;
  visibility?: SkillVisibility;
  organization_id?: string;
  user_id?: string | null;
  app_id?: string;
  package_id?: string;
  import_source_url?: string;
  version?: string;
  installed_version_seq?: number;
  installed_version_label?: string;
  latest_version_seq?: number;
  latest_approved_version_seq?: number;
  latest_version_label?: string;
  /** Whether the skill is switched on for the person in this organisation. */
  enabled?: boolean;
  /** Whether the agent that is looked at has the skill. */
  installed?: boolean;
  acquired?: boolean;
  acquired_copy_skill_key?: string;
  agent_enabled?: boolean;
  agents?: string[];
  doc_path?: string;
  path?: string;
  /** The variable that holds the key which the skill needs. */
  primary_env?: string;
  requires?: { env?: string[]; bins?: string[] };
  install?: unknown[];
  os_filter?: string[];
  quick_use?: unknown[];
  official_plugin_release?: object;
  prepared_runtime?: object;
  meta?: Record<string, unknown>;
}

export type SkillSource = "platform" | "app" | "device" | "workspace" | "user";
export type SkillVisibility = "private" | "organization" | "public";

export interface VisibleSkills {
  skills: SkillRecord[];
  /** What the person has switched on or off, by skill key. */
  user_gates: Record<string, boolean>;
}

export interface SkillConfig {
  enabled?: boolean;
  /** The skill's variables, with most of each value hidden. */
  env?: Record<string, string>;
  /** The entry of the vault for the skill's primary variable. */
  credential_id?: string | null;
}

export interface UpdateSkillConfigRequest extends SkillConfig {
  organization_id: string;
  skill_canonical_key: string;
}

export interface EnableSkillRequest {
  organization_id: string;
  agent_id?: string;
  agents?: string[];
  source_skill_id?: string;
  acquire_as_copy?: boolean;
  /** A mark of the text of a skill in a working folder: the person says yes to this very one. */
  content_hash?: string;
}

export interface EnableSkillAnswer {
  skill?: SkillRecord;
  installed_version_seq?: number;
}

export interface DisableSkillRequest {
  organization_id: string;
  remove: boolean;
  forget_acquisition?: boolean;
}

export interface SaveSkillAsCopyRequest {
  organization_id: string;
  agent_id?: string | null;
  source_skill_id: string;
}

/** A file of a skill: a text as it is, anything else as "base64". */
export interface SkillFile {
  path: string;
  content: string;
  encoding?: "base64";
}

export interface CreateSkillRequest {
  organization_id: string;
  slug: string;
  name: string;
  description?: string;
  category?: string | null;
  /** The files of the skill's first version; without them it has none yet. */
  files?: SkillFile[];
  import_source_url?: string;
  slug_conflict_policy?: SlugConflictPolicy;
}

/**
 * What to do when the person has a skill of this name already: "reject" fails with SLUG_TAKEN, "rename" finds another
 * one.
 */
export type SlugConflictPolicy = "reject" | "rename";

export interface ImportSkillsRequest {
  organization_id: string;
  agent_id?: string;
  skills: Omit<CreateSkillRequest, "organization_id" | "slug_conflict_policy">[];
  slug_conflict_policy?: SlugConflictPolicy;
}

export interface SkillImportResult {
  ok: boolean;
  slug: string;
  skill?: SkillRecord;
  /** Whether the person had the very same skill before. */
  already_exists?: boolean;
  code?: string;
  message?: string;
}

export interface PublishSkillRequest {
  organization_id: string;
  version_label: string;
  visibility: SkillVisibility;
  change_note: string;
  files: SkillFile[];
  quick_use?: unknown[];
  /** Whether the version is the person's own draft: it is nobody's newest one. */
  is_draft?: boolean;
  /** Whether the files come from another skill of the person, which still has them. */
  is_copy?: boolean;
}

export interface SkillVersion {
  version_seq: number;
  version_label: string;
  change_note: string;
  /** Whether the version is out: a "draft" is seen by its author alone. */
  review_status: "published" | "draft";
  is_copy: boolean;
  published_at: string;
}

export interface SkillPackage {
  skill_id: string;
  /** Whether whoever asks has made the skill. */
  is_own: boolean;
  version_seq: number;
  version_label: string;
  /** A mark of the files, as `bundleHashOf` makes it. */
  bundle_sha256: string;
  files: { path: string; sha256: string; size: number; download_url: string; content_type: string }[];
}

/** Gives an agent a skill, and switches it on for the person who does it. */
export interface AttachSkillRequest {
  skill_canonical_key: string;
  /** A mark of the text of a skill in a working folder: the person says yes to this very one. */
  content_hash?: string;
  /** Whether to attach the skill for oneself alone; whoever may change the agent decides for everybody else. */
  only_for_me?: boolean;
}

export interface CarriedSkill {
  skill_canonical_key: string;
  skill_id?: string;
  name: string;
  description: string;
  emoji?: string;
  source?: SkillSource;
  /** Whether the skill is on for this agent. */
  enabled: boolean;
  /** Whether the person has the skill on; false when they have switched it off altogether. */
  user_enabled: boolean;
  config_json: Record<string, unknown>;
  /** A mark of the text that this person has switched on, for a skill of a working folder. */
  content_hash?: string | null;
  slug: string;
  /** The version that this person uses; missing for what doesn't come from the backend. */
  version_seq?: number;
  primary_env?: string;
  requires?: SkillRecord["requires"];
  install?: unknown[];
  os_filter?: string[];
  /** The variables for which the skill asks and that have a value. */
  env_names?: string[];
}
