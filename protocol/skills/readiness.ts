import type { SkillConfig, SkillRecord } from "../api/skills.ts";

export type SkillReadiness = "incompatible" | "needs_install" | "needs_config" | "ready";

type Needs = Pick<SkillRecord, "os_filter" | "requires" | "install" | "primary_env">;

/** What every computer with Norvane has. */
const COMMON_PROGRAMS = ["curl", "bash", "sh", "python3", "node"];

/** Whether an agent could work with the skill here, and what is missing else. `system` is Node's name for it. */
export function getSkillReadiness(
  { os_filter = [], requires = {}, install = [], primary_env }: Needs,
  { env = {}, credential_id }: SkillConfig = {},
  system?: string,
  /** Whether a program is there, for whoever can look; others go by the usual ones. */
  hasProgram: (name: string) => boolean = (name) => COMMON_PROGRAMS.includes(name),
): SkillReadiness {
  const isHere = (name: string) => (SYSTEMS[name.toLowerCase()] ?? name.toLowerCase()) === system;
  if (system && os_filter.length > 0 && !os_filter.some(isHere)) return "incompatible";
  if (install.length > 0 && !(requires.bins ?? []).every(hasProgram)) return "needs_install";
  const hasValue = (name: string) => Boolean(env[name]) || (name === primary_env && Boolean(credential_id));
  return (requires.env ?? []).every(hasValue) ? "ready" : "needs_config";
}

const SYSTEMS: Partial<Record<string, string>> = { macos: "darwin", mac: "darwin", windows: "win32" };
