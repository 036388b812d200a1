/*
 * Holds the words to look for and whether the last search found nothing. Typing only changes the
 * words; a search starts with Enter, with Shift for backwards, or with the step buttons. The owner
 * does the searching and answers whether there was a match.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { FindSteps } from "#src/ui/findSteps.tsx";
import { Input } from "#src/ui/input.tsx";

interface FindBarProps {
  onFind: (text: string, isBackwards: boolean) => Promise<boolean>;
  onClose: () => void;
}

/** Looks for words in the page, and goes from one place to the next. */
export function FindBar({ onFind, onClose }: FindBarProps) {
  const { t } = useTranslation("crawl");
  const [words, setWords] = useState("");
  const [isMissing, setMissing] = useState(false);
  // Empty text never reaches onFind and simply clears the notice. Otherwise the notice follows the
  // answer: false shows it, true removes it.
  const find = async (isBackwards = false, text = words) =>
    setMissing(text !== "" && !(await onFind(text, isBackwards)));
  return (
    <div
      role="search"
      className="absolute top-2 right-3 z-(--layer-panel) flex w-72 max-w-[calc(100%-24px)] items-center gap-0.5 rounded-card bg-raised p-1 shadow-floating"
    >
      <Input
        size="small"
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked for it
        autoFocus
        value={words}
        placeholder={t("find.placeholder", "在网页中查找")}
        aria-label={t("find.placeholder", "在网页中查找")}
        onChange={({ target }) => {
          setWords(target.value);
          // The notice belonged to the former words, and the new ones have not been looked for
          // yet.
          setMissing(false);
        }}
        onEnter={(event) => void find(event.shiftKey)}
        onEscape={(event) => {
          event.preventDefault();
          // Keeps this Escape from handlers further up in the tree, so that it closes the bar and
          // does nothing else there.
          event.stopPropagation();
          onClose();
        }}
        trailing={
          <span role="status" className="text-xs whitespace-nowrap text-faint">
            {isMissing && t("find.nothing", "无匹配")}
          </span>
        }
      />
      <FindSteps
        labels={{
          previous: t("find.previous", "上一处"),
          next: t("find.next", "下一处"),
          close: t("find.close", "关闭查找"),
        }}
        isEmpty={!words}
        onStep={(by) => void find(by < 0)}
        onClose={onClose}
      />
    </div>
  );
}
