/*
 * Lists the commands an agent left running in a session, with the addresses that belong to them.
 * Both come from the chat runtime store by `sessionId`, while `scopeKey` says where a pressed
 * command or address opens. Each command has a row of its own, so that each keeps its own state of
 * stopping.
 */
import { Globe, Square } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { BackgroundCommand } from "#protocol/agent/events.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { openCommandTab, useStopCommand } from "#src/chat/view/backgroundCommand.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { IconButton } from "#src/ui/button.tsx";
import { Spinner } from "#src/ui/progress.tsx";

/** Servers and the like that an agent has started: they go on long after their call has left the screen. */
export function BackgroundCommands({ sessionId, scopeKey }: { sessionId: string; scopeKey: string }) {
  const { t } = useTranslation("chat");
  // Selects this session's entry alone, so a change to another session's commands doesn't render
  // this list again.
  const background = useChatRuntimeStore((state) => state.backgroundCommandsBySessionId[sessionId]);
  // The commands decide: with none left the whole list goes, addresses included.
  if (!background?.commands.length) return null;
  const { commands, addresses } = background;
  return (
    <ul
      aria-label={t("backgroundTasks.kindShell", "后台命令")}
      className="max-h-24 overflow-y-auto rounded-sheet border border-line"
    >
      {commands.map((command) => (
        <CommandRow key={command.terminal_id} sessionId={sessionId} scopeKey={scopeKey} {...command} />
      ))}
      {addresses.map((address) => (
        <li key={address} className="flex h-8 items-center gap-2 px-3">
          <Globe size={14} aria-hidden className="shrink-0 text-muted" />
          <button
            type="button"
            onClick={() => void openResourceUrlInSpace(address, scopeKey)}
            className="min-w-0 truncate text-sm hover:underline"
          >
            {address}
          </button>
        </li>
      ))}
    </ul>
  );
}

/**
 * The row gets the command's fields spread out beside the two ids, so `command` in it is the text
 * of the command line.
 */
interface CommandRowProps extends BackgroundCommand {
  sessionId: string;
  scopeKey: string;
}

function CommandRow({ terminal_id: terminalId, command, sessionId, scopeKey }: CommandRowProps) {
  const { t } = useTranslation("chat");
  // `isStopping` disables the button, so a second press can't ask again while the first is under
  // way.
  const { isStopping, stop } = useStopCommand(sessionId, terminalId);
  return (
    <li className="flex h-8 items-center gap-2 pr-1 pl-3">
      <Spinner size={14} />
      <button
        type="button"
        title={command}
        onClick={() => openCommandTab(scopeKey, terminalId, { command })}
        className="h-full min-w-0 flex-1 truncate text-left font-mono text-sm"
      >
        {command}
      </button>
      <span className="shrink-0 text-sm text-muted">{t("backgroundTasks.status.running", "运行中")}</span>
      <IconButton
        size="small"
        disabled={isStopping}
        label={t("backgroundTasks.stop", "停止后台任务")}
        onClick={() => void stop()}
      >
        <Square size={14} />
      </IconButton>
    </li>
  );
}
