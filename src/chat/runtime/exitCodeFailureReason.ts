/*
 * Turns a command's exit code into a translated reason for its failure; the comparison is strict,
 * so 1 and the string "127" both get the generic text.
 */
import i18n from "#src/services/i18n.ts";

/** What shells mean by the number. */
export function exitCodeFailureReason(exitCode: unknown): string {
  if (exitCode === 126) return i18n.t("chat:card.failure_reason_not_executable", "命令不可执行");
  if (exitCode === 127) return i18n.t("chat:card.failure_reason_not_found", "找不到命令");
  if (exitCode === 130) return i18n.t("chat:card.failure_reason_interrupted", "命令已中断");
  return i18n.t("chat:card.failure_reason_generic", "命令执行失败");
}
