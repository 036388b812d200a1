import { useTranslation } from "react-i18next";

/** So many lines of a change are read at a glance; the others show on a press. */
export const FIRST_LINES = 14;

export interface MoreLinesProps {
  total: number;
  isWhole: boolean;
  /** Whether there are further lines that only the file has. */
  isCut?: boolean;
  onToggle: () => void;
}

/** Says below the first lines that there are others. */
export function MoreLines({ total, isWhole, isCut, onToggle }: MoreLinesProps) {
  const { t } = useTranslation("chat");
  return (
    <button
      type="button"
      aria-expanded={isWhole}
      onClick={onToggle}
      className="h-8 w-full border-t border-line text-sm text-muted -outline-offset-2 hover:bg-hover hover:text-foreground"
    >
      {isWhole
        ? t("card.collapse_diff", "收起")
        : isCut
          ? t("card.expand_first", "展开前 {{total}} 行，其余请打开文件查看", { total })
          : t("card.expand_diff", "展开全部 ({{total}} 行)", { total })}
    </button>
  );
}
