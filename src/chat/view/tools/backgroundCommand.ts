import { shorten } from "#protocol/shorten.ts";
import { useState } from "react";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { conversationOf } from "#src/chat/runtime/subagents.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { toast } from "#src/ui/toast.tsx";

const MAX_TITLE_LENGTH = 60;

/** Ends a command in the background, from the device on which it runs. Else it goes on until Norvane ends. */
export function useStopCommand(sessionId: string, terminalId: string) {
  // only this computer's own engine tells of such commands, wherever the workspace is by now
  const isHere = useChatRuntimeStore(({ backgroundCommandsBySessionId: all }) =>
    all[conversationOf(sessionId)]?.commands.some(({ terminal_id: id }) => id === terminalId),
  );
  const [isStopping, setStopping] = useState(false);
  const stop = async () => {
    setStopping(true);
    try {
      const asked = getSessionController(sessionId).retryTool("stop_terminal", { session_id: terminalId });
      if (!(await asked).success) toast.info(i18n.t("chat:card.command_gone", "这个命令已不在运行"));
    } catch (error) {
      // it may well go on
      toast.error(failureText(error, i18n.t("chat:input.stopFailed", "停止失败，请重试")));
    }
    setStopping(false);
  };
  return { isStopping, stop: isHere ? () => void stop() : undefined };
}

/** What a command in the background prints is often read beside the conversation. */
export function openCommandTab(
  scopeKey: string,
  terminalId: string,
  { command, stdout = "", stderr = "" }: { command: string; stdout?: string; stderr?: string },
): void {
  const tab = {
    tabKey: contextRegistry.buildTabKey("terminal", terminalId),
    type: "terminal",
    id: terminalId,
    title: shorten(command.split("\n")[0]!, MAX_TITLE_LENGTH),
    meta: { command, stdout, stderr },
  };
  void contextRegistry.dispatchSelect(tab, { spaceId: null, tabScopeKey: scopeKey });
}
