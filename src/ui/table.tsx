/*
 * Wraps the plain table elements with shared styling and hands all other props on to them. The
 * parts share no state: selection and sort order come in as props, and a press on a heading only
 * calls back to the caller.
 */
import { ArrowDown, ArrowUp } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./className.ts";

/** A plain table for lists of things; the grid of smart tables is its own room. */
export function Table({ className, ...rest }: ComponentProps<"table">) {
  // Wide tables scroll inside this wrapper; `className` and the other props go to the table
  // itself.
  return (
    <div className="w-full overflow-x-auto">
      <table {...rest} className={cx("w-full border-collapse text-left text-base", className)} />
    </div>
  );
}

export function TableHead({ className, ...rest }: ComponentProps<"thead">) {
  return <thead {...rest} className={cx("text-sm text-muted", className)} />;
}

export function TableBody(props: ComponentProps<"tbody">) {
  return <tbody {...props} />;
}

export interface TableRowProps extends ComponentProps<"tr"> {
  selected?: boolean;
}

/**
 * `aria-selected` stands before the spread, so a caller's own value replaces it. Left undefined,
 * the attribute is absent; false is written out as "false".
 */
export function TableRow({ selected, className, ...rest }: TableRowProps) {
  return (
    <tr
      aria-selected={selected}
      {...rest}
      className={cx("border-b border-line in-[tbody]:hover:bg-hover", selected && "bg-selected", className)}
    />
  );
}

export interface TableHeaderProps extends ComponentProps<"th"> {
  /** The column's order now; with `onSort` the heading is a button that changes it. */
  sort?: "ascending" | "descending" | "none";
  /**
   * Gets no argument: the caller works out the next order and passes it back as `sort`.
   */
  onSort?: () => void;
  numeric?: boolean;
}

export function TableHeader({ sort, onSort, numeric, className, children, ...rest }: TableHeaderProps) {
  // An unsorted column with `onSort` still holds an up arrow at zero opacity, so the heading keeps
  // its width when sorting starts.
  return (
    <th
      scope="col"
      aria-sort={sort}
      {...rest}
      className={cx(
        "h-8 px-3 font-semibold whitespace-nowrap first:pl-2 last:pr-2",
        numeric && "text-right",
        className,
      )}
    >
      {onSort ? (
        <button
          type="button"
          onClick={onSort}
          className="-mx-1 inline-flex items-center gap-1 rounded-control px-1 hover:text-foreground"
        >
          {children}
          <span aria-hidden className={cx("flex", (!sort || sort === "none") && "opacity-0")}>
            {sort === "descending" ? <ArrowDown size={12} /> : <ArrowUp size={12} />}
          </span>
        </button>
      ) : (
        children
      )}
    </th>
  );
}

export interface TableCellProps extends ComponentProps<"td"> {
  numeric?: boolean;
}

/**
 * `tabular-nums` gives digits equal width, so right-aligned figures line up.
 */
export function TableCell({ numeric, className, ...rest }: TableCellProps) {
  return (
    <td
      {...rest}
      className={cx("h-9 px-3 first:pl-2 last:pr-2", numeric && "text-right tabular-nums", className)}
    />
  );
}
