/*
 * Shows a terminal's state as a coloured dot, with the translated name of that state as both its
 * tooltip and its accessible label.
 */
import { useTranslation } from "react-i18next";
import type { TerminalStatus } from "#protocol/host/pty.ts";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";

/** The colours of a terminal's state: yellow works, green waits, red has ended. */
const STATUS_COLORS: Record<TerminalStatus, string> = {
  running: "bg-warning-mark animate-pulse motion-reduce:animate-none",
  idle: "bg-success",
  exited: "bg-danger",
};

const TOOLTIP_DELAY_MS = 400;

export function PaneStatusIndicator({ status, isActive }: { status: TerminalStatus; isActive: boolean }) {
  const { t } = useTranslation("terminal");
  // All three texts are looked up on every render and the status picks one.
  const label = {
    idle: t("status.idle", "空闲"),
    running: t("status.running", "运行中"),
    exited: t("status.exited", "已退出"),
  }[status];
  // Idle is green only in the active pane and faint elsewhere; running and exited keep their
  // colours in every pane.
  return (
    <Tooltip content={label} side="bottom" delay={TOOLTIP_DELAY_MS}>
      <span role="img" aria-label={label} className="flex size-4 shrink-0 items-center justify-center">
        <span
          className={cx(
            "size-2 rounded-full",
            status === "idle" && !isActive ? "bg-faint" : STATUS_COLORS[status],
          )}
        />
      </span>
    </Tooltip>
  );
}
