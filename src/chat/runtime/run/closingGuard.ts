import i18n from "#src/services/i18n.ts";
import { askBeforeClosing } from "#src/shell/closingQuestion.ts";
import { notify } from "#src/ui/notify.ts";
import { agentsAtWork, namesOfTasks } from "../agentsAtWork.ts";

/** Asks before the last window closes, as agents work on this computer and end with it. */
export function guardAgentsAtWork(): void {
  askBeforeClosing({
    isAtWork: () => agentsAtWork().length > 0,
    ask: () =>
      notify.confirm({
        title: i18n.t("common:agentSwitch.stopTitle", "停止正在运行的 Agent？"),
        description: i18n.t("chat:closing.description", {
          defaultValue: "关闭最后一个窗口会停止这些任务：{{tasks}}。",
          tasks: namesOfTasks(agentsAtWork()),
        }),
        confirmLabel: i18n.t("chat:closing.confirm", "停止并关闭"),
        destructive: true,
      }),
  });
}
