/*
 * Shows which rows of a long list are in view and lets the reader change page or page size. It
 * keeps no state: each action reports a complete place, page and size together, and the caller
 * passes it back in.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Select } from "#src/ui/select.tsx";

/**
 * Strings, because the select works with string values; they are turned back into numbers on
 * change. Keep them in step with PageSize, as the casts below hide a mismatch from the compiler.
 */
const SIZES = ["20", "50", "100"] as const;
export type PageSize = 20 | 50 | 100;

interface PagerProps {
  total: number;
  /** The page's index, from 0. */
  page: number;
  size: PageSize;
  /**
   * A new size comes with page 0, since the old index would point at other rows.
   */
  onChange: (place: { page: number; size: PageSize }) => void;
}

/** Leads through a long list that the server gives page by page. */
export function Pager({ total, page, size, onChange }: PagerProps) {
  const { t } = useTranslation("settings");
  // Counted from 0, and shown plus one. With page 2, size 20 and 45 rows this is 40: the text says
  // 41–45, and as 40 + 20 reaches 45, there is no next page.
  const first = page * size;
  return (
    <nav
      aria-label={t("pager.label", "分页")}
      className="flex items-center justify-end gap-2 text-sm text-muted"
    >
      <Select
        quiet
        size="small"
        aria-label={t("pager.size", "每页行数")}
        value={String(size) as (typeof SIZES)[number]}
        onValueChange={(next) => onChange({ page: 0, size: Number(next) as PageSize })}
        options={SIZES.map((value) => ({ value, label: value }))}
      />
      <span className="tabular-nums">
        {t("pager.place", "第 {{first}}–{{last}} 条，共 {{total}} 条", {
          first: first + 1,
          last: Math.min(first + size, total),
          total,
        })}
      </span>
      <IconButton
        size="small"
        label={t("pager.previous", "上一页")}
        disabled={page === 0}
        onClick={() => onChange({ page: page - 1, size })}
      >
        <ChevronLeft size={16} />
      </IconButton>
      <IconButton
        size="small"
        label={t("pager.next", "下一页")}
        disabled={first + size >= total}
        onClick={() => onChange({ page: page + 1, size })}
      >
        <ChevronRight size={16} />
      </IconButton>
    </nav>
  );
}
