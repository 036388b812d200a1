import { Tabs as Primitive } from "radix-ui";
import { type ComponentProps, createContext, type ReactNode, use } from "react";
import { cx } from "./className.ts";

type TabsLook = "line" | "segmented";

const LookContext = createContext<TabsLook>("line");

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
  look = "line",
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
  return (
    <Primitive.List
      {...rest}
      className={cx(
        look === "line" ? "flex shrink-0 items-center gap-4 border-b border-line" : SEGMENTS,
        className,
      )}
    />
  );
}

export interface TabProps extends ComponentProps<typeof Primitive.Trigger> {
  icon?: ReactNode;
  /** After the label: a count, a dot. */
  badge?: ReactNode;
}

export function Tab({ icon, badge, className, children, ...rest }: TabProps) {
  const look = use(LookContext);
  return (
    <Primitive.Trigger
      {...rest}
      className={cx(
        look === "line"
          ? `${CHOOSABLE} -mb-px h-8 border-b-2 border-transparent data-[state=active]:border-foreground`
          : SEGMENT,
        className,
      )}
    >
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

/** The look of a few choices side by side, as tabs and without panels. */
export const SEGMENTS = "inline-flex w-fit shrink-0 items-center gap-0.5 rounded-control bg-hover p-0.5";
export const SEGMENT =
  `${CHOOSABLE} h-6 min-w-7 justify-center rounded-[4px] px-2 text-sm ` +
  "data-[state=active]:bg-raised data-[state=active]:shadow-raised data-[state=checked]:bg-raised data-[state=checked]:shadow-raised";
