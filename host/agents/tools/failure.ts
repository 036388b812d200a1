import { type ToolErrorKind, toolFailure } from "#protocol/agent/toolResults.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";
import { errorCode, messageOf } from "../../core/failure.ts";

/** A call that can't do what it was asked to, in words for the model. */
export class ToolFailure extends Error {
  readonly kind: ToolErrorKind;

  constructor(kind: ToolErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

/** Whatever went wrong, as the call's answer. */
export function asToolFailure(error: unknown): ToolResult<never> {
  if (error instanceof ToolFailure) return toolFailure(error.kind, error.message);
  const code = errorCode(error);
  const [kind, message] = (code && BY_CODE[code]) || ["internal_error", messageOf(error)];
  return toolFailure(kind, message);
}

/** The same with the name of what it is about, for a call that takes several files. */
export function failureOf(name: string, error: unknown): unknown {
  const [kind, message] = BY_CODE[errorCode(error) ?? ""] ?? [];
  return kind ? new ToolFailure(kind, `${name}: ${message}`) : error;
}

/** Stops a run that nobody wanted to stop. */
export const NORVANE_ENDS = new Error("Norvane ends.");

/** The answer to a call of a run that was stopped. An agent that goes on later must know by whom, and how far it came. */
export function stoppedCall({ reason }: AbortSignal, hasBegun: boolean): ToolResult<never> {
  if (reason !== NORVANE_ENDS) return toolFailure("aborted_by_user", "Stopped by the user.");
  const words = hasBegun
    ? "Norvane ended while this ran. Whether it took effect is unknown."
    : "Norvane ended before this was run.";
  return toolFailure("aborted_by_user", words);
}

const BY_CODE: Record<string, [ToolErrorKind, string]> = {
  ENOENT: ["resource_not_found", "There is no such file or folder."],
  ENOTDIR: ["resource_not_found", "This is a file and no folder, or a part of the path is."],
  EISDIR: ["invalid_param_format", "This is a folder."],
  ELOOP: ["os_access_error", "This is a link that leads elsewhere by now. Try again with the real path."],
  EACCES: ["os_access_error", "The system doesn't allow that: the file belongs to somebody else."],
  EPERM: ["os_access_error", "The system doesn't allow that."],
  EROFS: ["disk_read_only", "This disk can only be read."],
  ENOSPC: ["os_access_error", "The disk is full. Nothing was changed."],
  EDQUOT: ["os_access_error", "There is no room left for this person's files. Nothing was changed."],
  ENAMETOOLONG: ["invalid_param_format", "The name is too long for this disk."],
  ERR_INVALID_ARG_VALUE: [
    "invalid_param_format",
    "It holds a character that no path and no command can have.",
  ],
  EMFILE: ["os_access_error", "Too many files are open. Try again."],
};
