import { ChevronDown, ChevronUp } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { Input } from "#src/ui/input.tsx";

export interface PageStepsProps {
  /** The page's number, from 1. */
  page: number;
  count: number;
  onPage: (page: number) => void;
}

/** Where somebody is among the pages, and the ways to others. */
export function PageSteps({ page, count, onPage }: PageStepsProps) {
  const { t } = useTranslation("context");
  const [typed, setTyped] = useState<string>();
  const go = () => {
    const wanted = Number.parseInt(typed ?? "", 10);
    if (wanted > 0) onPage(Math.min(wanted, count));
    setTyped(undefined);
  };
  return (
    <span className="flex items-center gap-1 text-sm text-muted tabular-nums">
      <IconButton
        size="small"
        disabled={page <= 1}
        label={t("pages.previous", "上一页")}
        onClick={() => onPage(page - 1)}
      >
        <ChevronUp size={14} />
      </IconButton>
      <IconButton
        size="small"
        disabled={page >= count}
        label={t("pages.next", "下一页")}
        onClick={() => onPage(page + 1)}
      >
        <ChevronDown size={14} />
      </IconButton>
      <Input
        size="small"
        inputMode="numeric"
        aria-label={t("pages.number", "页码")}
        value={typed ?? String(page)}
        onChange={({ target }) => setTyped(target.value)}
        onFocus={({ target }) => target.select()}
        onBlur={go}
        onEnter={go}
        onEscape={() => setTyped(undefined)}
        className="text-center"
        boxClassName="w-11 px-1"
      />
      <span>/ {count}</span>
    </span>
  );
}
