import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "#src/ui/className.ts";

export interface StepLineProps {
  /** The step's icon, 16 px wide; all steps' icons stand in one column. */
  icon: ReactNode;
  /** The step's words in grey; what the step was about is dark: `<StepSubject>`. */
  children: ReactNode;
  /** How the step stands and what came of it, after the words and never cut. */
  aside?: ReactNode;
  isOpen?: boolean;
  /** Makes the line a button that shows or hides what belongs to it. */
  onToggle?: () => void;
  /** Whether the step has failed, which marks its line in the margin. */
  hasFailed?: boolean;
}

/** One thing that the agent did, in one line. */
export function StepLine({
  icon,
  children,
  aside,
  isOpen = false,
  onToggle,
  hasFailed = false,
}: StepLineProps) {
  const line = (
    <>
      {hasFailed && <span className="absolute -left-3 size-1.5 rounded-full bg-danger" />}
      {icon}
      <span className="min-w-0 truncate">{children}</span>
      {aside && <span className="shrink-0 tabular-nums empty:hidden">{aside}</span>}
    </>
  );
  const look =
    "relative flex h-6 max-w-full items-center gap-2 text-muted [&>svg]:shrink-0 [&>svg]:text-faint";
  if (!onToggle) return <div className={look}>{line}</div>;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className={cx(look, "group rounded-control text-left hover:text-foreground")}
    >
      {line}
      <ChevronRight
        size={12}
        strokeWidth={2}
        aria-hidden
        className={cx(
          "transition-[rotate,opacity] duration-(--motion-fast)",
          isOpen ? "rotate-90" : "opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100",
        )}
      />
    </button>
  );
}

export const StepSubject = ({ children }: { children: ReactNode }) => (
  <span className="text-foreground">{children}</span>
);
