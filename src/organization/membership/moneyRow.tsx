/*
 * Draws one line of a list of payments as a button, with its details and further actions below it
 * while it is open. It keeps no state: the parent says whether the row is open and reacts to the
 * press, which lets a list keep a single row open. Texts arrive ready to show, and the direction
 * of the money decides only the arrow and the colour.
 */
import { ArrowDownLeft, ArrowUpRight } from "lucide-react";
import type { ReactNode } from "react";
import { cx } from "#src/ui/className.ts";

/** The name of a fact, and its value; without one the line is left out. */
export type Detail = readonly [label: string, value: string | undefined];

interface MoneyRowProps {
  /** Whether the money came in; else it went out. */
  comesIn: boolean;
  title: string;
  /**
   * The dot is a class name for its background colour; the label carries the meaning, as the dot
   * is hidden from screen readers.
   */
  status?: { label: string; dot: string };
  about: string;
  /**
   * Already formatted, with its sign if it is to have one; the row adds none.
   */
  amount: string;
  /**
   * Labels serve as React keys, so they must differ within one row. An empty value drops its line,
   * while a "-" keeps it.
   */
  details: Detail[];
  isOpen: boolean;
  onToggle: () => void;
  /** What can be done, below the details. */
  children?: ReactNode;
}

/** One movement of money; a press shows its details. */
export function MoneyRow(props: MoneyRowProps) {
  const { comesIn, title, status, about, amount, details, isOpen, onToggle, children } = props;
  // The capital letter matters: JSX would take a lower-case name for an HTML element.
  const Icon = comesIn ? ArrowDownLeft : ArrowUpRight;
  return (
    <>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex w-full items-center gap-3 px-4 py-2.5 text-start hover:bg-hover"
      >
        <Icon size={16} aria-hidden className={cx("shrink-0", comesIn ? "text-success" : "text-muted")} />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2">
            <span className="truncate font-semibold">{title}</span>
            {status && (
              <span className="flex shrink-0 items-center gap-1.5 text-sm">
                <span aria-hidden className={cx("size-1.5 rounded-full", status.dot)} />
                {status.label}
              </span>
            )}
          </span>
          <span className="block truncate text-sm text-muted">{about}</span>
        </span>
        <span className={cx("shrink-0 tabular-nums", comesIn && "text-success")}>{amount}</span>
      </button>
      {isOpen && (
        <div className="flex flex-col items-start gap-3 pt-2 pr-4 pb-3 pl-11 text-sm">
          <dl className="grid grid-cols-[auto_1fr] gap-x-6 gap-y-1 select-text">
            {details
              .filter(([, value]) => value)
              .map(([label, value]) => (
                <div key={label} className="contents">
                  <dt className="text-muted">{label}</dt>
                  <dd className="min-w-0 break-words tabular-nums">{value}</dd>
                </div>
              ))}
          </dl>
          {children}
        </div>
      )}
    </>
  );
}
