/*
 * Draws a row of tabs, a chip that switches on and off, and a chip that names something added. The
 * first two share the look of flat tabs. None of them keeps state: what is chosen or on comes in
 * as a prop, and a press only calls back, so the look changes once the caller passes new props.
 * Keys pressed in the tab row go to `moveFocusByArrows`, which gets the tabs by their role.
 */
import { Check, Plus, X } from "lucide-react";
import type { ComponentProps, ComponentType, ReactNode } from "react";
import { cx } from "./className.ts";
import { useKitTexts } from "./kitTexts.ts";
import { moveFocusByArrows } from "./rovingFocus.ts";
import { FLAT_TAB, FLAT_TABS } from "./tabLooks.ts";

interface ChipTab<Value extends string> {
  /**
   * Serves as the React key, too, so it must be unique within a bar.
   */
  value: Value;
  label: ReactNode;
  Icon?: ComponentType<{ size?: number; "aria-hidden"?: boolean }>;
}

export interface ChipTabBarProps<Value extends string> {
  items: readonly ChipTab<Value>[];
  value: Value | undefined;
  /**
   * Called at every press, also on the tab that is chosen already.
   */
  onValueChange: (value: Value) => void;
  ariaLabel?: string;
  className?: string;
}

/** A row of tabs that wraps when it runs out of room. */
export function ChipTabBar<Value extends string>({
  items,
  value,
  onValueChange,
  ariaLabel,
  className,
}: ChipTabBarProps<Value>) {
  // Exactly one tab can be reached with the Tab key. If `value` is none of the items, the first
  // one takes that part: with a, b, c and no value, a gets tabIndex 0 and the others -1. Without
  // this fallback the keyboard could not enter the row.
  const tabStop = items.some((item) => item.value === value) ? value : items[0]?.value;
  return (
    <div
      role="tablist"
      tabIndex={-1}
      aria-label={ariaLabel}
      onKeyDown={(event) => moveFocusByArrows(event, "[role=tab]")}
      className={cx(FLAT_TABS, "outline-none", className)}
    >
      {items.map(({ value: own, label, Icon }) => (
        <button
          key={own}
          type="button"
          role="tab"
          aria-selected={own === value}
          data-state={own === value ? "active" : undefined}
          tabIndex={own === tabStop ? 0 : -1}
          title={typeof label === "string" ? label : undefined}
          onClick={() => onValueChange(own)}
          className={FLAT_TAB}
        >
          {Icon && <Icon size={14} aria-hidden />}
          <span className="truncate">{label}</span>
        </button>
      ))}
    </div>
  );
}

export interface ToggleChipProps {
  isOn: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/** Something that can be added and taken away again, in a row of its kind. */
export function ToggleChip({ isOn, onToggle, children }: ToggleChipProps) {
  return (
    <button
      type="button"
      aria-pressed={isOn}
      onClick={onToggle}
      className={cx(FLAT_TAB, isOn && "bg-selected text-foreground")}
    >
      {isOn ? <Check size={13} aria-hidden /> : <Plus size={13} aria-hidden />}
      <span className="truncate">{children}</span>
    </button>
  );
}

export interface ChipProps extends Omit<ComponentProps<"span">, "children"> {
  label: string;
  icon?: ReactNode;
  /** What stands after the name: how much of a file has arrived. */
  trailing?: ReactNode;
  /** Opens what the chip stands for. */
  onPress?: () => void;
  /**
   * The chip doesn't take itself away: the caller drops it from its list. Without this callback
   * there is no cross.
   */
  onRemove?: () => void;
}

/** A thing that was added to something else: a file to a message, a person to a list. */
export function Chip({ label, icon, trailing, onPress, onRemove, className, ...rest }: ChipProps) {
  const t = useKitTexts();
  // Stands bare or inside a button. That button holds the name alone, because the cross is a
  // button, too, and HTML allows none within another.
  const name = <span className="truncate">{label}</span>;
  return (
    <span
      title={label}
      {...rest}
      className={cx(
        "inline-flex h-6 max-w-70 min-w-0 items-center gap-1.5 rounded-control border border-line px-2 text-sm text-muted",
        "[&_svg]:size-3.5 [&_svg]:shrink-0",
        onRemove && "pr-1",
        className,
      )}
    >
      {icon}
      {onPress ? (
        <button type="button" onClick={onPress} className="flex min-w-0 hover:text-foreground">
          {name}
        </button>
      ) : (
        name
      )}
      {trailing && <span className="shrink-0 tabular-nums">{trailing}</span>}
      {onRemove && (
        <button
          type="button"
          aria-label={t("common.removeNamed", { name: label })}
          onClick={onRemove}
          className="flex size-4.5 shrink-0 items-center justify-center rounded-[4px] hover:bg-hover hover:text-foreground"
        >
          <X aria-hidden />
        </button>
      )}
    </span>
  );
}
