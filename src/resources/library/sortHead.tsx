/*
 * Draws the head row above a library's list. It keeps no state: the order comes in, and a click
 * hands the next one to onChange.
 */
import { ArrowDown, ArrowUp } from "lucide-react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { COLUMNS } from "./libraryRow.tsx";
import type { Listing } from "./loadItems.ts";

export const HEAD_HEIGHT = 28;

type Order = Pick<Listing, "sort" | "direction">;

/** Names the columns, and sorts by them. At first the latest change stands at the top. */
export function SortHead({ order, onChange }: { order: Order; onChange: (order: Order) => void }) {
  const { t } = useTranslation("context");
  // No sort chosen counts as sorting by the time of change, so that column is marked from the
  // start.
  const { sort = "updated", direction } = { ...order, sort: order.sort ?? "updated" };
  const column = (own: "title" | "updated", label: string) => {
    const isOn = sort === own;
    // A null direction stands for the column's own: titles ascending, times descending.
    const shown = direction ?? (own === "title" ? "asc" : "desc");
    const Arrow = shown === "asc" ? ArrowUp : ArrowDown;
    return (
      <button
        type="button"
        aria-pressed={isOn}
        onClick={() => onChange({ sort: own, direction: isOn ? (shown === "asc" ? "desc" : "asc") : null })}
        className={cx("flex h-6 items-center gap-1 rounded-control text-left", isOn && "text-foreground")}
      >
        {label}
        {isOn && <Arrow size={12} aria-hidden />}
      </button>
    );
  };
  return (
    <div
      style={{ height: HEAD_HEIGHT }}
      className={cx(COLUMNS, "sticky top-0 z-1 bg-surface text-xs text-faint")}
    >
      <span />
      <span />
      {column("title", t("library.name", "名称"))}
      <span className="hidden @2xl/library:block">{t("library.place", "位置")}</span>
      {column("updated", t("library.changed", "修改时间"))}
    </div>
  );
}
