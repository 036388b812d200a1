import type { ToolPresentation } from "./messages.ts";

/** What a tool answers, as JSON text in the message's `tool_result` block and as it is in the notice of its end. */
export type ToolResult<Data = Record<string, unknown>> =
  /** The presentation stands in the block by itself. */
  | { success: true; data: Data; presentation?: ToolPresentation }
  | { success: false; error: { message: string; code: ToolErrorKind }; error_kind: ToolErrorKind };

/** Why a call failed. The windows have a short name for each, and the model acts on it. */
const TOOL_ERROR_KINDS = [
  "missing_required_param",
  "invalid_param_format",
  "param_too_large",
  "mutually_exclusive_params",
  "no_ui_session",
  "runtime_misconfig",
  "host_unsupported",
  "network_failed",
  "request_timeout",
  "auth_failed",
  "permission_denied",
  "resource_not_found",
  "document_not_ready",
  "rate_limited",
  "upstream_error",
  "skill_unsupported_prefix",
  "skill_not_found",
  "skill_disabled",
  "skill_not_ready",
  "skill_not_installed",
  "version_conflict",
  "tool_stale_read",
  "command_blocked_by_policy",
  "command_denied_by_validator",
  "mode_restricted",
  "cwd_not_found",
  "os_access_error",
  "disk_read_only",
  "widget_render_failed",
  "aborted_by_user",
  "internal_error",
  "todo_list_already_open",
  "todo_list_not_open",
  "todo_item_frozen",
  "todo_invalid_items",
] as const;

export type ToolErrorKind = (typeof TOOL_ERROR_KINDS)[number];

export function toolFailure(error_kind: ToolErrorKind, message: string): ToolResult<never> {
  return { success: false, error: { message, code: error_kind }, error_kind };
}
