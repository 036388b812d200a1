import i18n from "#src/services/i18n.ts";
import { askBeforeClosing } from "#src/shell/closingQuestion.ts";
import { notify } from "#src/ui/notify.ts";
import { isAgentSessionId } from "./sessions/sessionIds.ts";
import { useTerminalPaneStatusStore } from "./sessions/useTerminalPaneStatusStore.ts";

/** Whether a program of the person runs in one of these terminals, or in any. Agents' commands are theirs to end. */
function isProgramRunning(sessionIds?: readonly string[]): boolean {
  const { statuses } = useTerminalPaneStatusStore.getState();
  return Object.entries(statuses).some(
    ([id, { status }]) => status === "running" && !isAgentSessionId(id) && (sessionIds?.includes(id) ?? true),
  );
}

const confirmEnd = (
  description: string,
  confirmLabel = i18n.t("terminal:closing.confirm", "结束并关闭"),
): Promise<boolean> =>
  notify.confirm({
    title: i18n.t("terminal:closing.title", "结束正在运行的程序？"),
    description,
    confirmLabel,
    destructive: true,
  });

/** Asks about programs that end with their terminal: false when the person would rather keep them. */
export const mayEndPrograms = async (sessionIds: readonly string[]): Promise<boolean> =>
  !isProgramRunning(sessionIds) ||
  confirmEnd(i18n.t("terminal:closing.tab", "关闭终端会结束其中正在运行的程序。"));

/** Asks about programs that end with the session of their person: false when that would rather go on. */
export const mayEndProgramsToSignOut = async (): Promise<boolean> =>
  !isProgramRunning() ||
  confirmEnd(
    i18n.t("terminal:closing.signOut", "退出登录会结束终端中正在运行的程序。"),
    i18n.t("common:agentSwitch.signOutConfirm", "停止并退出登录"),
  );

/** Asks before programs in terminals end with Norvane, which ends with its last window. */
export function guardPrograms(): void {
  askBeforeClosing({
    isAtWork: isProgramRunning,
    ask: () =>
      confirmEnd(i18n.t("terminal:closing.lastWindow", "关闭最后一个窗口会结束终端中正在运行的程序。")),
  });
}
