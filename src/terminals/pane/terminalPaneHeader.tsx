/*
 * Draws the bar above one terminal pane: state, title, shortened folder, exit code and buttons.
 * Session and status come from their stores by sessionId, while the facts about the split and the
 * actions come in as props. It changes no layout itself: the buttons call the given commands or
 * onRestart.
 */
import { Columns2, Maximize2, Minimize2, RotateCw, Rows2, X } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Badge } from "#src/ui/badge.tsx";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { useTerminalPaneStatusStore } from "../sessions/useTerminalPaneStatusStore.ts";
import { useTerminalSession } from "../sessions/useTerminalSessionsStore.ts";
import { MAX_TERMINAL_PANES } from "../splits/useTerminalSplitLayoutStore.ts";
import { PaneStatusIndicator } from "./paneStatusIndicator.tsx";
import { shortenCwd } from "./shortenCwd.ts";
import { terminalKeys } from "./terminalKeys.ts";
import type { TerminalCommands } from "./useTerminalMenu.ts";

/**
 * What the header can't read from the stores by sessionId alone.
 */
export interface TerminalPaneHeaderProps {
  sessionId: string;
  isActive: boolean;
  isMaximized: boolean;
  /**
   * Counts every pane of the tab, hidden ones included; it decides whether maximizing, splitting
   * and closing are offered.
   */
  paneCount: number;
  commands: TerminalCommands;
  onRestart: () => void;
}

export function TerminalPaneHeader(props: TerminalPaneHeaderProps) {
  const { sessionId, isActive, isMaximized, paneCount, commands, onRestart } = props;
  const { t } = useTranslation("terminal");
  const session = useTerminalSession(sessionId);
  // A session with no stored status counts as idle without an exit code, so neither the badge nor
  // the restart button appears.
  const { status = "idle", exitCode } =
    useTerminalPaneStatusStore(({ statuses }) => statuses[sessionId]) ?? {};
  const keys = terminalKeys();
  // With the maximum reached, the split buttons go but maximizing and closing stay.
  const hasRoom = paneCount < MAX_TERMINAL_PANES;
  // The folder has a huge shrink factor, so in a narrow pane it gives way long before the title
  // does. An exit code of 0 gets the success tone, any other, such as 130, the danger tone. The
  // buttons of an inactive pane are only transparent: they keep their space and can take the
  // focus, which makes them visible. Restarting is not offered for an agent's session, nor
  // splitting while the pane is maximized.
  return (
    <header className="group/head flex h-8 shrink-0 items-center gap-2 pr-2 pl-3 text-sm text-muted select-none">
      <PaneStatusIndicator status={status} isActive={isActive} />
      <span className={cx("truncate", isActive && "text-foreground")}>
        {session?.title || t("title", "终端")}
      </span>
      {session?.cwd && (
        <span title={session.cwd} className="shrink-[999] truncate text-faint">
          {shortenCwd(session.cwd)}
        </span>
      )}
      {status === "exited" && exitCode !== undefined && (
        <Badge tone={exitCode === 0 ? "success" : "danger"}>
          {t("exitCode", "退出码: {{code}}", { code: exitCode })}
        </Badge>
      )}
      <span className="flex-1" />
      <span
        className={cx(
          "flex items-center gap-0.5",
          !isActive && "opacity-0 group-focus-within/head:opacity-100 group-hover/head:opacity-100",
        )}
      >
        {status === "exited" && session?.source !== "agent" && (
          <IconButton size="small" label={t("restart", "重启")} onClick={onRestart}>
            <RotateCw size={14} />
          </IconButton>
        )}
        {paneCount > 1 && (
          <IconButton
            size="small"
            label={isMaximized ? t("split.restore", "还原") : t("split.maximize", "最大化")}
            onClick={commands.toggleMaximize}
          >
            {isMaximized ? <Minimize2 size={14} /> : <Maximize2 size={14} />}
          </IconButton>
        )}
        {!isMaximized && hasRoom && (
          <>
            <IconButton
              size="small"
              label={t("split.splitRight", "向右分屏")}
              shortcut={keys.splitRight}
              onClick={commands.splitRight}
            >
              <Columns2 size={14} />
            </IconButton>
            <IconButton
              size="small"
              label={t("split.splitDown", "向下分屏")}
              shortcut={keys.splitDown}
              onClick={commands.splitDown}
            >
              <Rows2 size={14} />
            </IconButton>
          </>
        )}
        {paneCount > 1 && (
          <IconButton
            size="small"
            label={t("split.close", "关闭面板")}
            shortcut={keys.close}
            onClick={commands.close}
          >
            <X size={14} />
          </IconButton>
        )}
      </span>
    </header>
  );
}
