import type { ComponentProps } from "react";
import { cx } from "./className.ts";

export interface CapsuleButtonProps extends Omit<ComponentProps<"button">, "type"> {
  /** Whether the button is pressed. Given at all, it is one that stays so. */
  isActive?: boolean;
  compact?: boolean;
}

/** A square icon button of a floating tool capsule. Its name comes from `aria-label` or `title`. */
export function CapsuleButton({ isActive, compact = false, className, ...rest }: CapsuleButtonProps) {
  return (
    <button
      aria-pressed={isActive}
      {...rest}
      type="button"
      className={cx(
        "flex w-8 shrink-0 items-center justify-center rounded-control transition-colors duration-(--motion-fast) disabled:opacity-50",
        compact ? "h-7" : "h-8",
        isActive
          ? "bg-selected text-foreground"
          : "text-muted not-disabled:hover:bg-hover not-disabled:hover:text-foreground",
        className,
      )}
    />
  );
}

/** A small text button among them: the zoom in percent, a page number. */
export function CapsuleLabel({ className, ...rest }: Omit<ComponentProps<"button">, "type">) {
  return (
    <button
      {...rest}
      type="button"
      className={cx(
        "flex h-6 w-8 shrink-0 items-center justify-center rounded-control text-xs text-muted tabular-nums",
        "transition-colors duration-(--motion-fast) not-disabled:hover:bg-hover not-disabled:hover:text-foreground disabled:opacity-50",
        className,
      )}
    />
  );
}
