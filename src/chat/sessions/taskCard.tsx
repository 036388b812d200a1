import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Spinner } from "#src/ui/progress.tsx";

export interface TaskCardProps {
  icon: ReactNode;
  title: string;
  /** The one button that a person most likely wants. */
  action?: ReactNode;
  menu?: readonly MenuEntry[];
  /** Whether the card leads nowhere any more. */
  isMuted?: boolean;
  /** `TaskCardLine`s. */
  children?: ReactNode;
}

/** A task that somebody shares or hands on, among the messages. */
export function TaskCard({ icon, title, action, menu = [], isMuted = false, children }: TaskCardProps) {
  const { t } = useTranslation("chat");
  const hasMenu = menu.some(Boolean);
  return (
    <section
      aria-label={title}
      className={cx(
        "w-110 max-w-full rounded-card border border-line px-3 py-1.5 text-left",
        isMuted && "text-muted",
      )}
    >
      <div className="flex min-h-8 items-center gap-2 [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-muted">
        {icon}
        <span className="min-w-0 flex-1 truncate font-semibold" title={title}>
          {title}
        </span>
        {action}
        {hasMenu && <MoreMenu label={t("sessionMenu.more", "更多操作")} className="-mr-1.5" entries={menu} />}
      </div>
      {children}
    </section>
  );
}

interface TaskCardLineProps {
  isAtWork?: boolean;
  children: ReactNode;
}

/** A line in a task's card that says how the task stands. */
export const TaskCardLine = ({ isAtWork = false, children }: TaskCardLineProps) => (
  <div className="flex min-h-7 items-center gap-2">
    <span className="flex size-4 shrink-0 items-center justify-center">
      {isAtWork && <Spinner size={14} />}
    </span>
    <div className={cx("min-w-0 flex-1 break-words", !isAtWork && "text-muted")}>{children}</div>
  </div>
);
