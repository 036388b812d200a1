/** What the reasons of the host's gate name. The schema stands by itself: the pages need no more of it than the type. */
export type { DecisionReason } from "./decisionReasonSchema.ts";

export const APPROVAL_SCOPES = ["once", "thread", "always"] as const;
export const MEMO_SPECIFICITIES = ["exact", "folder", "tool"] as const;
export const SWITCH_ACTIONS = ["ask", "deny"] as const;
export const PLAN_DENY_CODES = ["write_outside_plan", "tool_not_in_plan"] as const;

/** What a `category` says of a path: why it is sensitive. */
export const SENSITIVE_CATEGORIES = [
  "keys",
  "credentials",
  /** Settings files of programs that hold their secrets, such as ".env". */
  "environment",
  "browser_profile",
  /** The inside of ".git", and other files that start programs by themselves. */
  "repository",
] as const;
export type SensitiveCategory = (typeof SENSITIVE_CATEGORIES)[number];

/** What a `category` says of a command, an address or a document: what it would do beyond the workspace. */
export const RISK_CATEGORIES = [
  "outside_box",
  "privilege",
  "push",
  "publish",
  "install",
  "kill",
  "remote",
  "system",
  "pipe_to_shell",
  "private_address",
  "read_by_others",
  "skill_keys",
] as const;
export type RiskCategory = (typeof RISK_CATEGORIES)[number];

/** What a `pattern` or `pattern_name` of the hard lines names. */
const HARDLINE_PATTERNS = [
  "norvane_data",
  "system_folder",
  "disk_device",
  "delete_workspace",
  "delete_home",
  "delete_history",
  "delete_everything",
  "change_everything",
  "format_disk",
  "overwrite_disk",
  "fork_bomb",
] as const;
export type HardlinePattern = (typeof HARDLINE_PATTERNS)[number];

/** How far a person's word reaches: once, for the whole conversation, or from now on in this workspace. */
export type ApprovalScope = (typeof APPROVAL_SCOPES)[number];
