import type { ComponentType, ReactNode } from "react";
import { cx } from "./className.ts";
import { moveFocusByArrows } from "./rovingFocus.ts";

export interface ChipTab<Value extends string> {
  value: Value;
  label: ReactNode;
  Icon?: ComponentType<{ size?: number; "aria-hidden"?: boolean }>;
}

export interface ChipTabBarProps<Value extends string> {
  items: readonly ChipTab<Value>[];
  value: Value | undefined;
  onValueChange: (value: Value) => void;
  ariaLabel?: string;
  className?: string;
}

/** A row of pill-shaped tabs that wraps when it runs out of room. */
export function ChipTabBar<Value extends string>({
  items,
  value,
  onValueChange,
  ariaLabel,
  className,
}: ChipTabBarProps<Value>) {
  const tabStop = items.some((item) => item.value === value) ? value : items[0]?.value;
  return (
    <div
      role="tablist"
      tabIndex={-1}
      aria-label={ariaLabel}
      onKeyDown={(event) => moveFocusByArrows(event, "[role=tab]")}
      className={cx("flex flex-wrap gap-1.5 outline-none", className)}
    >
      {items.map(({ value: own, label, Icon }) => (
        <button
          key={own}
          type="button"
          role="tab"
          aria-selected={own === value}
          tabIndex={own === tabStop ? 0 : -1}
          title={typeof label === "string" ? label : undefined}
          onClick={() => onValueChange(own)}
          className={cx(
            "inline-flex h-6 max-w-full items-center gap-1.5 rounded-full border px-2.5 text-sm select-none",
            "transition-colors duration-(--motion-fast) [&_svg]:shrink-0",
            own === value
              ? "border-transparent bg-selected text-foreground"
              : "border-line text-muted hover:bg-hover hover:text-foreground",
          )}
        >
          {Icon && <Icon size={13} aria-hidden />}
          <span className="truncate">{label}</span>
        </button>
      ))}
    </div>
  );
}
