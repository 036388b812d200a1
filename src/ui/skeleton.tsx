/*
 * Draws grey placeholders for content that is still loading, from a single bar up to a whole
 * panel. The larger pieces are built from `Skeleton` bars: `times` repeats a row by its index, and
 * `cycle` takes the widths for that index from fixed tables. Rows therefore differ from each other
 * but look the same at every drawing, so nothing jumps when React renders again. The list and the
 * panel are `aria-hidden`, so they announce no loading by themselves.
 */
import type { CSSProperties, ReactNode } from "react";
import { cx } from "./className.ts";

export interface SkeletonProps {
  /**
   * A number means pixels, as React adds the unit; a text such as "46%" is used as it stands.
   */
  width?: number | string;
  height?: number | string;
  /** Whether the bar's ends are those of a text line or a circle. */
  round?: boolean;
  className?: string;
  /**
   * Spread after `width` and `height`, so it wins over both.
   */
  style?: CSSProperties;
}

/** One grey bar of a placeholder. */
export function Skeleton({ width, height = 12, round = false, className, style }: SkeletonProps) {
  return (
    <div
      style={{ width, height, ...style }}
      className={cx("shrink-0 animate-pulse bg-selected", round ? "rounded-full" : "rounded", className)}
    />
  );
}

export interface ListRowsSkeletonProps {
  count?: number;
  /** Whether each row has a third line. */
  showPreview?: boolean;
  leadingShape?: "icon" | "avatar";
  compact?: boolean;
}

/** Stands for a list while its data loads. */
export function ListRowsSkeleton({
  count = 6,
  showPreview = true,
  leadingShape = "icon",
  compact = false,
}: ListRowsSkeletonProps) {
  return (
    <div aria-hidden className="flex w-full flex-col">
      {times(count, (row) => (
        <div key={row} className={cx("flex items-start gap-2.5 px-2", compact ? "py-1.5" : "py-2.5")}>
          {leadingShape === "avatar" ? (
            <Skeleton width={30} height={30} round />
          ) : (
            <Skeleton width={16} height={16} />
          )}
          <div className={cx("flex min-w-0 flex-1 flex-col", compact ? "gap-1.5" : "gap-2")}>
            <div className="flex items-center justify-between gap-3">
              <Skeleton width={cycle(TITLES, row)} height={12} />
              <Skeleton width={cycle(ASIDES, row)} height={10} round className="opacity-60" />
            </div>
            <Skeleton width={cycle(SECOND_LINES, row)} height={11} />
            {showPreview && <Skeleton width={cycle(PREVIEWS, row)} height={10} round />}
          </div>
          <Skeleton width={18} height={18} round />
        </div>
      ))}
    </div>
  );
}

/**
 * All four tables have four entries, so the pattern of a row returns every four rows: row 5 takes
 * index 1, which gives 58%, 16%, 64% and 68%.
 */
const TITLES = ["46%", "58%", "38%", "52%"];
const ASIDES = ["12%", "16%", "10%", "14%"];
const SECOND_LINES = ["78%", "64%", "86%", "70%"];
const PREVIEWS = ["52%", "68%", "44%", "60%"];

export interface PanelLoadingStateProps {
  variant?: "list" | "card" | "detail";
  /**
   * The number of rows or cards; "detail" counts its framed block as one of them and never draws
   * fewer than three rows below it.
   */
  rows?: number;
  showHeader?: boolean;
  className?: string;
}

/** Stands for a panel while it loads. */
export function PanelLoadingState({
  variant = "list",
  rows = 5,
  showHeader = true,
  className,
}: PanelLoadingStateProps) {
  return (
    <div aria-hidden className={cx("flex w-full flex-col gap-4 p-3", className)}>
      {showHeader && (
        <div className="flex items-center gap-3">
          <Skeleton width="28%" height={14} className="mr-auto" />
          <Skeleton width="16%" height={10} round />
          <Skeleton width="12%" height={10} round />
        </div>
      )}
      {variant === "list" && times(rows, (row) => <LoadingRow key={row} row={row} />)}
      {variant === "card" && times(rows, (row) => <LoadingCard key={row} row={row} />)}
      {variant === "detail" && <LoadingDetail rows={rows} />}
    </div>
  );
}

/**
 * Serves both the list and the detail view. Without `withEnd` only the bar at the right is left
 * out; the others keep their widths.
 */
function LoadingRow({ row, withEnd = true }: { row: number; withEnd?: boolean }) {
  return (
    <div className="flex gap-3">
      <Skeleton width={18} height={18} />
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <div className="flex items-center justify-between gap-3">
          <Skeleton width={cycle(FIRST, row)} height={12} />
          {withEnd && <Skeleton width={cycle(SECOND, row)} height={10} round />}
        </div>
        <Skeleton width={cycle(THIRD, row)} height={10} round />
      </div>
    </div>
  );
}

function LoadingCard({ row }: { row: number }) {
  return (
    <Frame className="flex items-center gap-3">
      <div className="flex min-w-0 flex-1 flex-col gap-2">
        <Skeleton width={cycle(FIRST, row)} height={13} />
        <Skeleton width={cycle(THIRD, row)} height={11} round />
      </div>
      <Skeleton width={22} height={22} />
    </Frame>
  );
}

/**
 * The frame stands for one row, so `rows - 1` follow, but at least three: 5 gives four rows, while
 * 2 gives Math.max(1, 3), so three. The widths inside the frame are also the keys of its bars and
 * must differ from each other.
 */
function LoadingDetail({ rows }: { rows: number }) {
  return (
    <>
      <Frame className="flex flex-col gap-2.5">
        <Skeleton width="42%" height={16} />
        {["100%", "86%", "72%"].map((width) => (
          <Skeleton key={width} width={width} height={11} round />
        ))}
      </Frame>
      {times(Math.max(rows - 1, 3), (row) => (
        <LoadingRow key={row} row={row} withEnd={false} />
      ))}
    </>
  );
}

function Frame({ className, children }: { className: string; children: ReactNode }) {
  return <div className={cx("rounded-card border border-line p-3", className)}>{children}</div>;
}

/**
 * Six entries in each table, so rows repeat after six: row 7 takes index 1, which gives 54%, 26%
 * and 84%.
 */
const FIRST = ["38%", "54%", "46%", "62%", "50%", "42%"];
const SECOND = ["20%", "26%", "18%", "24%", "22%", "16%"];
const THIRD = ["72%", "84%", "68%", "76%", "80%", "70%"];

/**
 * The remainder keeps the index within the table for any whole row number from 0 up; the table
 * must not be empty.
 */
const cycle = (widths: readonly string[], row: number) => widths[row % widths.length];

/**
 * A count of zero or less draws nothing, and a fraction is cut off, so 2.5 draws two. What `draw`
 * returns lands in an array, so it has to carry a key.
 */
function times(count: number, draw: (index: number) => ReactNode): ReactNode[] {
  return Array.from({ length: count }, (_, index) => draw(index));
}
