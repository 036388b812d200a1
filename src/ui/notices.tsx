import { CircleCheck, CircleX, Info, TriangleAlert } from "lucide-react";
import { type AriaRole, type ReactNode, useLayoutEffect, useRef } from "react";
import { Button } from "./button.tsx";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";

export type NoticeTone = "info" | "success" | "warning" | "danger";

export interface StatusNoticeProps {
  tone?: NoticeTone;
  /** "sm" only has the smaller icon. */
  size?: "sm" | "md";
  title?: ReactNode;
  description?: ReactNode;
  /** The icon in place of the tone's own; false leaves it out. */
  icon?: ReactNode;
  /** Buttons at the end of the line. */
  actions?: ReactNode;
  role?: AriaRole;
  className?: string;
}

/** A message that stays in its place on the screen; for passing ones see toast.tsx. */
export function StatusNotice({
  tone = "info",
  size = "md",
  title,
  description,
  icon,
  actions,
  role = tone === "danger" || tone === "warning" ? "alert" : "status",
  className,
}: StatusNoticeProps) {
  const { Icon, box, text } = TONES[tone];
  return (
    <div
      ref={useNews()}
      role={role}
      className={cx(
        "flex items-start gap-2 rounded-sheet px-3 py-2 text-base",
        actions && BELOW_WORDS,
        box,
        className,
      )}
    >
      {icon !== false && (
        <span className={cx("flex h-5 shrink-0 items-center", text)}>
          {icon ?? <Icon size={size === "sm" ? 14 : 16} aria-hidden />}
        </span>
      )}
      <div className={cx("min-w-0 flex-1 break-words", actions && "@max-md/column:basis-4/5")}>
        {title && <div className="font-semibold">{title}</div>}
        {description && <div className={cx(title && "text-muted")}>{description}</div>}
      </div>
      {actions && <div className="-my-1 flex shrink-0 items-center gap-2 self-center">{actions}</div>}
    </div>
  );
}

/** How long it takes until a screen reader has taken the words. */
const SAID_MS = 2000;

/** Menus and dialogs hide the page and bring it back: what counted as news still would then be said once more. */
function useNews() {
  const notice = useRef<HTMLDivElement>(null);
  const said = useRef<string>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useLayoutEffect(() => {
    const element = notice.current!;
    if (element.textContent === said.current) return;
    said.current = element.textContent;
    element.removeAttribute("aria-live");
    clearTimeout(timer.current);
    timer.current = setTimeout(() => element.setAttribute("aria-live", "off"), SAID_MS);
  });
  return notice;
}

/** Has buttons stand below the words: in a narrow `@container/column` they would leave them no room beside them. */
const BELOW_WORDS =
  "@max-md/column:flex-wrap @max-md/column:justify-end @max-md/column:gap-y-3 @max-md/column:pb-3";

export interface LoadFailureProps extends Pick<StatusNoticeProps, "title" | "description"> {
  onRetry(): unknown;
  isRetrying?: boolean;
}

/** Stands where something could not be loaded, and tries again. */
export function LoadFailure({ onRetry, isRetrying, ...words }: LoadFailureProps) {
  const t = useKitTexts();
  return (
    <StatusNotice
      {...words}
      tone="danger"
      actions={
        <Button size="small" loading={isRetrying} onClick={() => void onRetry()}>
          {t("common.retry")}
        </Button>
      }
    />
  );
}

const TONES = {
  info: { Icon: Info, text: "text-muted", box: "bg-hover" },
  success: { Icon: CircleCheck, text: "text-success", box: "bg-success/8" },
  warning: { Icon: TriangleAlert, text: "text-warning", box: "bg-warning-mark/12" },
  danger: { Icon: CircleX, text: "text-danger", box: "bg-danger/8" },
};
