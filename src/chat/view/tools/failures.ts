/*
 * Finds the short, translated reason why a tool call failed, or undefined when there is none to
 * show. An error on the call is looked up first by its kind. Without one, the answer is read as a
 * command's result, and its status or exit code decides. Dropped calls and stopped commands give
 * no reason.
 */
import { exitCodeFailureReason } from "#src/chat/runtime/exitCodeFailureReason.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import i18n from "#src/services/i18n.ts";
import { type ToolCall, getToolCardDefinition } from "#src/chat/runtime/toolCards.tsx";
import { answerOf } from "./answers.ts";
import {
  type CommandResult,
  decodeTerminalResult,
  terminalStatusFromPayload,
  wasStopped,
} from "./commandResult.ts";
import { TerminalCard } from "./terminalCard.tsx";

/**
 * Several kinds share one phrase, and a kind without an entry gets the general "failed" text.
 */
const KINDS: Partial<Record<string, TextKey>> = {
  permission_denied: "chat:toolFailure.notAllowed",
  command_blocked_by_policy: "chat:toolFailure.notAllowed",
  command_denied_by_validator: "chat:toolFailure.notAllowed",
  mode_restricted: "chat:toolFailure.notAllowed",
  resource_not_found: "chat:toolFailure.notFound",
  cwd_not_found: "chat:toolFailure.notFound",
  tool_stale_read: "chat:toolFailure.notRead",
  version_conflict: "chat:toolFailure.changedMeanwhile",
  request_timeout: "chat:card.timeout",
  disk_read_only: "chat:toolFailure.readOnly",
  os_access_error: "chat:toolFailure.systemRefused",
  network_failed: "chat:toolFailure.noConnection",
};

/** Why a call came to nothing, in two or three words. A command that ran and failed counts too. */
export function failureOf(call: ToolCall): string | undefined {
  const { error, data, phase } = call;
  if (phase === "dropped") return undefined;
  if (error) return i18n.t(KINDS[error.kind ?? ""] ?? "chat:toolSummary.failed");
  const command = commandOf(call);
  // Tools whose card isn't TerminalCard leave here, since commandOf gives null for them.
  if (!command || wasStopped(answerOf(data))) return undefined;
  const { exit_code: code } = command;
  // A status in the answer outranks the exit code. Without a status, code 2 gives "failed", while
  // 0 or a missing code gives "success".
  const end = terminalStatusFromPayload(answerOf(data)) ?? (code ? "failed" : "success");
  if (end === "terminated") return i18n.t("chat:card.terminated", "已终止");
  if (end === "timeout") return i18n.t("chat:card.timeout", "已超时");
  if (end === "app_exit") return i18n.t("chat:card.app_exit_stopped", "应用退出已停止");
  return end === "failed" ? exitCodeFailureReason(code) : undefined;
}

/** What came of a command. Other tools' answers have a "status" too, which may be that of an order. */
export const commandOf = ({ name, data }: ToolCall): CommandResult | null =>
  getToolCardDefinition(name)?.View === TerminalCard ? decodeTerminalResult(answerOf(data)) : null;
