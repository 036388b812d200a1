/*
 * Splits a list into pages of cards and shows one page with buttons to move on. slicePage does the
 * arithmetic and corrects the page number, and the grid draws only from its result. The caller
 * supplies the card and a key for each item.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";

const MARKETPLACE_PAGE_SIZE = 12;

/** Counted from 1; a page that doesn't exist is the nearest one that does. */
export function slicePage<Item>(items: readonly Item[], page: number, size = MARKETPLACE_PAGE_SIZE) {
  // At least one page, even for an empty list, so the limits below stay valid. 25 items at 12 a
  // page make 3.
  const count = Math.max(1, Math.ceil(items.length / size));
  // With 3 pages, page 5 becomes 3 and page 0 becomes 1.
  const shown = Math.min(Math.max(1, page), count);
  // Page 3 of 25 items is slice(24, 36), which yields the one item that is left.
  return { shown, count, items: items.slice((shown - 1) * size, shown * size) };
}

interface PaginatedCardGridProps<Item> {
  items: readonly Item[];
  keyOf: (item: Item) => string;
  children: (item: Item) => ReactNode;
}

/** Cards beside each other, a page at a time. */
export function PaginatedCardGrid<Item>({ items, keyOf, children }: PaginatedCardGridProps<Item>) {
  const { t } = useTranslation("context");
  const [page, setPage] = useState(1);
  // The list can shrink while page keeps its old number. The buttons count from shown, so with
  // page 5 and only 2 pages left, going back leads to page 1, not 4.
  const { shown, count, items: cards } = slicePage(items, page);
  return (
    <div className="flex flex-col gap-4">
      <ul className="grid gap-3 sm:grid-cols-[repeat(auto-fill,minmax(20rem,1fr))]">
        {cards.map((item) => (
          <li key={keyOf(item)} className="flex">
            {children(item)}
          </li>
        ))}
      </ul>
      {count > 1 && (
        <nav
          aria-label={t("skills.marketplace.pagination.label", "分页")}
          className="flex items-center justify-center gap-2"
        >
          <IconButton
            label={t("skills.marketplace.pagination.previous", "上一页")}
            disabled={shown === 1}
            onClick={() => setPage(shown - 1)}
          >
            <ChevronLeft size={16} />
          </IconButton>
          <span aria-live="polite" className="text-sm text-muted tabular-nums">
            {t("skills.marketplace.pagination.pageInfo", { current: shown, total: count })}
          </span>
          <IconButton
            label={t("skills.marketplace.pagination.next", "下一页")}
            disabled={shown === count}
            onClick={() => setPage(shown + 1)}
          >
            <ChevronRight size={16} />
          </IconButton>
        </nav>
      )}
    </div>
  );
}
