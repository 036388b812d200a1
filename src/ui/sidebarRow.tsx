import { type ComponentProps, type ReactNode, useId } from "react";
import { cx } from "./className.ts";

export interface SidebarRowProps extends Omit<ComponentProps<"button">, "children" | "type"> {
  label: ReactNode;
  /** The sign before the name: an icon of 16 px, the state of a run. Its column stays when there is none. */
  leading?: ReactNode;
  /** What stands at the end: an age, a count, a key. It gives way to the actions. */
  trailing?: ReactNode;
  /** `IconButton`s that show under the pointer and while the keyboard is in the row. */
  actions?: ReactNode;
  /** What the sheet beside the sidebar shows. */
  active?: boolean;
  /** Whether to keep the actions' room at rest, so that the name is always cut at the same place. */
  reserveActions?: boolean;
  /** Whether the row is the name of a group, whose rows follow. */
  heading?: boolean;
}

/** A row of the sidebar: a button with `onClick`, else a plain element. */
export function SidebarRow({
  label,
  leading,
  trailing,
  actions,
  active = false,
  reserveActions = false,
  heading = false,
  onContextMenu,
  className,
  ...rest
}: SidebarRowProps) {
  const trailingId = useId();
  const text = (
    <>
      <span className="flex size-4 shrink-0 items-center justify-center text-muted [&_svg]:size-4">
        {leading}
      </span>
      <span className={cx("min-w-0 flex-1 truncate", (active || heading) && "font-semibold")}>{label}</span>
    </>
  );
  const textClass = "flex h-full min-w-0 flex-1 items-center gap-2 rounded-control pl-2 text-left";
  return (
    <div
      // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the menu of the whole row, actions included
      onContextMenu={onContextMenu as ComponentProps<"div">["onContextMenu"]}
      className={cx(
        "group/row relative flex h-7 w-full shrink-0 items-center gap-1 rounded-control pr-2 select-none",
        active ? "bg-surface shadow-raised" : rest.onClick && !rest.disabled && "hover:bg-hover",
        rest.disabled && "opacity-50",
        className,
      )}
    >
      {rest.onClick ? (
        <button
          aria-current={active || undefined}
          aria-describedby={trailing ? trailingId : undefined}
          title={typeof label === "string" ? label : undefined}
          {...rest}
          type="button"
          // the whole row is its surface; the actions lie above it
          className={cx(
            textClass,
            "outline-none after:absolute after:inset-0 after:rounded-control focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring",
          )}
        >
          {text}
        </button>
      ) : (
        <div {...(rest as ComponentProps<"div">)} className={textClass}>
          {text}
        </div>
      )}
      {(trailing || actions) && (
        <span className="grid shrink-0 items-center justify-items-end [&>*]:[grid-area:1/1]">
          {trailing && (
            <span
              id={trailingId}
              className={cx(
                "text-xs text-faint tabular-nums",
                actions &&
                  "group-hover/row:opacity-0 group-has-[[data-actions]_:is(:focus-visible,[data-state=open])]/row:opacity-0",
              )}
            >
              {trailing}
            </span>
          )}
          {actions && (
            <span
              data-actions=""
              // without width and colour the tab key still reaches them, which shows them
              className={cx(
                "relative z-1 -mr-1.5 flex items-center opacity-0 group-hover/row:opacity-100 has-focus-visible:opacity-100 has-data-[state=open]:opacity-100",
                !reserveActions &&
                  "not-group-hover/row:not-has-focus-visible:not-has-data-[state=open]:w-0 not-group-hover/row:not-has-focus-visible:not-has-data-[state=open]:overflow-hidden",
              )}
            >
              {actions}
            </span>
          )}
        </span>
      )}
    </div>
  );
}

/** Says that there is nothing yet, on the line of the rows' texts. */
export const SidebarNote = ({ children }: { children: ReactNode }) => (
  <p className="py-1 pr-2 pl-8 text-muted">{children}</p>
);

/** Names a group of rows; at its end the buttons that sort it or add to it. */
export function SidebarHeading({ actions, children }: { actions?: ReactNode; children: ReactNode }) {
  return (
    <div className="mt-2 flex h-7 shrink-0 items-center pr-0.5 pl-2">
      <h2 className="min-w-0 flex-1 truncate text-xs font-semibold text-muted">{children}</h2>
      {actions}
    </div>
  );
}
