import { Tabs as Primitive } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, use } from "react";
import { cx } from "./className.ts";

type TabsLook = "flat" | "segmented";

const LookContext = createContext<TabsLook>("flat");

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
  /** After the label: a count, a dot. */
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

export function TabPanel({ className, ...rest }: ComponentProps<typeof Primitive.Content>) {
  return <Primitive.Content {...rest} className={cx("min-h-0 flex-1", className)} />;
}

const CHOOSABLE =
  "inline-flex items-center gap-1.5 whitespace-nowrap text-muted transition-colors duration-(--motion-fast) select-none " +
  "not-disabled:hover:text-foreground disabled:opacity-50 data-[state=active]:text-foreground data-[state=checked]:text-foreground";

/** Of what leads elsewhere, or makes a list shorter. */
export const FLAT_TABS = "flex shrink-0 flex-wrap items-center gap-0.5";
export const FLAT_TAB =
  `${CHOOSABLE} h-7 max-w-full shrink-0 rounded-control px-2 text-sm [&_svg]:shrink-0 not-disabled:hover:bg-hover ` +
  "data-[state=active]:bg-selected data-[state=checked]:bg-selected";

/** Of what shows the same things otherwise. */
export const SEGMENTS = "inline-flex w-fit shrink-0 items-center gap-0.5 rounded-control bg-hover p-0.5";
export const SEGMENT =
  `${CHOOSABLE} h-6 min-w-7 justify-center rounded-[4px] px-2 text-sm ` +
  "data-[state=active]:bg-raised data-[state=active]:shadow-raised data-[state=checked]:bg-raised data-[state=checked]:shadow-raised";
