import type { SkillFile, SkillRecord } from "../api/skills.ts";
import type { Unsubscribe } from "./envelope.ts";

/** A skill by its key. Where its files lie, no page knows: each is named by its path below the skill's folder. */
export interface SkillRef {
  organizationId: string;
  skillKey: string;
}

/** The skills of this computer: those built in, the person's own with their files, and those of working folders. */
export interface SkillOperations {
  /** What Norvane brings. Never empty. */
  list(where: { organizationId: string }): Promise<{ skills: SkillRecord[] }>;
  /** A skill's SKILL.md; null when it has none. A skill that is not here yet is brought from the backend. */
  readContent(skill: SkillRef): Promise<{ content: string | null }>;
  /** The skills in the folder of a workspace, as somebody wrote them. */
  workspaceScan(workspace: { organizationId: string; workspaceId: string }): Promise<WorkspaceSkills>;
  /** Allows a skill as it stands now, by the person's word. */
  approve(skill: SkillRef): Promise<void>;
  /** What has changed in a skill since then; null when that isn't known. */
  changesSince(skill: SkillRef): Promise<SkillFileChange[] | null>;

  /** Lays aside the skills in a folder, an archive or at an address, for the person to look at. None is on by that. */
  take(source: TakeSkillsRequest): Promise<TakenSkills>;
  /** Makes these of them the person's own, here and in the backend. */
  /** `known` has the keys of those that the person had before: these stay as they are. */
  keep(taken: KeepSkillsRequest): Promise<{ skills: SkillRecord[]; failed: FailedSkill[]; known: string[] }>;
  /** Drops skills that were laid aside, as the person doesn't want them. */
  leave(taken: { organizationId: string; id: string }): Promise<void>;

  /** Those of these skills that lie here and differ from every version. None is brought here to find that out. */
  changed(skills: { organizationId: string; skillKeys: string[] }): Promise<string[]>;
  /** Which of these programs this computer lacks. */
  missingPrograms(programs: { names: string[] }): Promise<string[]>;
  files(skill: SkillRef): Promise<LocalSkill>;
  readFile(file: SkillRef & { path: string }): Promise<SkillFileContent>;
  /** Makes the folders on the way. Only the person's own skills can be changed. */
  writeFile(file: SkillRef & SkillFile): Promise<void>;
  removeFile(file: SkillRef & { path: string }): Promise<void>;
  /** All files of a skill, to be published; `unsaved` stands in the place of what lies on the disk. */
  collect(skill: SkillRef & { unsaved?: Record<string, string> }): Promise<SkillFileSet>;

  /** Brings a version from the backend. "conflict" when files were changed here and nobody said what becomes of them. */
  install(version: InstallSkillRequest): Promise<{ status: "installed" | "conflict" }>;
  /** Takes its files from this computer. Changes that no version has become one first, which only the person sees. */
  remove(skill: SkillRef): Promise<void>;
  /** Files of skills have changed, also by other programs; gathered for a moment. */
  onChanged(listener: (change: { organizationId: string }) => void): Unsubscribe;
}

/** A file that is missing, or no text, has none. */
export interface SkillFileChange {
  path: string;
  before: string | null;
  now: string | null;
}

export interface WorkspaceSkills {
  /** Whether there are more skills than these. */
  truncated: boolean;
  skills: WorkspaceSkill[];
}

export interface WorkspaceSkill {
  key: string;
  slug: string;
  name: string;
  display_name: string;
  description: string;
  emoji?: string;
  /** The path of the skill's text below the working folder. */
  doc_path: string;
  rel_path: string;
  /** A mark of all the skill's files: whoever switches it on says yes to these alone. */
  content_hash: string;
  realpath: string;
}

export type TakeSkillsRequest = { organizationId: string } & (
  | { folder: string }
  /** One zip file, or what was dropped into the window or chosen there. */
  | { files: { path: string; bytes: Uint8Array }[] }
  /** "owner/repository", a repository's address, or that of a zip file or a SKILL.md. */
  | { address: string }
  /** A skill by its id in the installation's catalogs. */
  | { catalogId: string }
);

export interface TakenSkills {
  id: string;
  skills: TakenSkill[];
  /** How many more there are than come at once. */
  more: number;
}

export interface TakenSkill {
  slug: string;
  name: string;
  description: string;
  /** How many files the skill has. */
  files: number;
  bytes: number;
  /** What stays behind, and why. */
  skipped: SkippedFile[];
  doubts: SkillDoubt[];
}

/** What a person should know before they take in a stranger's skill. It doesn't say that the skill is bad. */
export interface SkillDoubt {
  kind: SkillDoubtKind;
  /** The file's path below the skill's folder. */
  path?: string;
  /** What the doubt is about, such as the name of the key, or the address. */
  detail?: string;
}

type SkillDoubtKind =
  | "script"
  | "wants_key"
  | "invisible_characters"
  | "hidden_comment"
  | "encoded_text"
  | "pipe_to_shell"
  | "foreign_address";

export interface KeepSkillsRequest {
  organizationId: string;
  id: string;
  slugs: string[];
  /** The agent that gets the skills at once. */
  agentId?: string;
}

export interface FailedSkill {
  slug: string;
  code: string;
  message: string;
}

export interface LocalSkill {
  files: { path: string; bytes: number }[];
  canChange: boolean;
  /** The version that lies here; missing for what never came from the backend. */
  versionSeq?: number;
  /** Whether something in the skill differs from that version. */
  isChanged: boolean;
}

export type SkillFileContent =
  | { kind: "text"; content: string }
  | { kind: "binary" | "too-large"; bytes: number };

export interface SkillFileSet {
  files: SkillFile[];
  skipped: SkippedFile[];
  totalBytes: number;
}

export interface SkippedFile {
  path: string;
  reason: "too-large" | "bundle-limit" | "binary" | "read-error";
}

interface InstallSkillRequest extends SkillRef {
  versionSeq: number;
  /**
   * What becomes of changes made here: "accept_new" makes them a version that only the person sees, "fork_as_copy" a
   * skill of their own.
   */
  resolution?: "accept_new" | "fork_as_copy";
}
