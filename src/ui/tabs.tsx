/*
 * Styles the Radix tabs in one of two looks. `Tabs` puts the look into a context, from which
 * `TabList` and `Tab` pick their classes, while Radix handles which tab is active and which panel
 * shows.
 */
import { Tabs as Primitive } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, use } from "react";
import { cx } from "./className.ts";
import { FLAT_TAB, FLAT_TABS, SEGMENT, SEGMENTS } from "./tabLooks.ts";

type TabsLook = "flat" | "segmented";

/**
 * The default serves a list or tab rendered without `Tabs` around it.
 */
const LookContext = createContext<TabsLook>("flat");

/**
 * The three value props are left out and declared anew, so that a union such as "a" | "b" reaches
 * the callback instead of any string.
 */
export interface TabsProps<Value extends string> extends Omit<
  ComponentProps<typeof Primitive.Root>,
  "value" | "defaultValue" | "onValueChange"
> {
  value?: Value;
  defaultValue?: Value;
  onValueChange?: (value: Value) => void;
  /** "segmented" for a small choice between views of the same thing. */
  look?: TabsLook;
}

/** `<Tabs><TabList><Tab value="a"/></TabList><TabPanel value="a"/></Tabs>` */
export function Tabs<Value extends string>({
  look = "flat",
  onValueChange,
  className,
  ...rest
}: TabsProps<Value>) {
  // Radix reports a plain string; the cast holds as long as each `Tab` has a value from `Value`.
  return (
    <LookContext value={look}>
      <Primitive.Root
        {...rest}
        onValueChange={(value) => onValueChange?.(value as Value)}
        className={cx("flex min-h-0 flex-col", className)}
      />
    </LookContext>
  );
}

export function TabList({ className, ...rest }: ComponentProps<typeof Primitive.List>) {
  const look = use(LookContext);
  return <Primitive.List {...rest} className={cx(look === "flat" ? FLAT_TABS : SEGMENTS, className)} />;
}

export interface TabProps extends ComponentProps<typeof Primitive.Trigger> {
  icon?: ReactNode;
  /** What stands after the label: a count, a dot. */
  badge?: ReactNode;
}

export function Tab({ icon, badge, className, children, ...rest }: TabProps) {
  const look = use(LookContext);
  return (
    <Primitive.Trigger {...rest} className={cx(look === "flat" ? FLAT_TAB : SEGMENT, className)}>
      {icon}
      {children}
      {badge && <span className="text-xs text-muted">{badge}</span>}
    </Primitive.Trigger>
  );
}

/**
 * `min-h-0` lets the panel become smaller than its content in the column that `Tabs` lays out.
 */
export function TabPanel({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content {...rest} className={cx("min-h-0 flex-1", className)} />;
}
