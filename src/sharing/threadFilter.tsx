/*
 * Draws the switch between open, resolved and all comment threads. It keeps no state and filters
 * nothing: the caller passes the chosen value in and learns of another choice through onChange.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { ThreadStatus } from "#protocol/api/comment.ts";
import { SegmentedControl } from "#src/ui/segmented.tsx";

export interface ThreadFilterProps {
  value: ThreadStatus | "all";
  onChange: (value: ThreadStatus | "all") => void;
  /**
   * Shown beside the label for open threads. Both 0 and undefined show no number.
   */
  openCount?: number | undefined;
}

/** Which threads a list shows. */
export function ThreadFilter({ value, onChange, openCount }: ThreadFilterProps) {
  const { t } = useTranslation("record");
  const open: ReactNode = (
    <>
      {t("comments.filterOpen", "未解决")}
      {openCount ? <span className="text-muted tabular-nums">{openCount}</span> : null}
    </>
  );
  return (
    <SegmentedControl
      aria-label={t("comments.title", "评论")}
      value={value}
      onValueChange={onChange}
      options={[
        { value: "open", label: open },
        { value: "resolved", label: t("comments.filterResolved", "已解决") },
        { value: "all", label: t("comments.filterAll", "全部") },
      ]}
      className="self-start"
    />
  );
}
