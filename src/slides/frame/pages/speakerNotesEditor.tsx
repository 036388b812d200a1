import { useLayoutEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { BareTextarea, CONTROL_BOX } from "#src/ui/input.tsx";
import { useDeck } from "../../store/deckScope.tsx";

export interface SpeakerNotesEditorProps {
  value: string;
  pageIndex: number;
  /** Fills its box and scrolls, in place of growing with the text. */
  compact?: boolean;
  autoFocus?: boolean;
  readOnly?: boolean;
}

const [MIN_HEIGHT, MAX_HEIGHT] = [60, 300];

/** What the speaker reads on a page. All that is written until the field is left is one step to undo. */
export function SpeakerNotesEditor({
  value,
  pageIndex,
  compact = false,
  autoFocus = false,
  readOnly = false,
}: SpeakerNotesEditorProps) {
  const { t } = useTranslation("kivslide");
  const { store, history } = useDeck();
  const field = useRef<HTMLTextAreaElement>(null);
  const hasStep = useRef(false);
  useLayoutEffect(() => {
    if (compact || !field.current) return;
    field.current.style.height = "0";
    const height = Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, field.current.scrollHeight));
    field.current.style.height = `${height}px`;
  }, [value, compact]);
  useLayoutEffect(() => {
    if (!autoFocus) return;
    field.current?.focus();
    // whoever opens notes goes on with them
    field.current?.setSelectionRange(Infinity, Infinity);
  }, [autoFocus]);

  const write = (text: string) => {
    const { presentation, updatePageRemark } = store.getState();
    if (!presentation) return;
    if (!hasStep.current) history.getState().pushSnapshot(presentation.pages);
    hasStep.current = true;
    updatePageRemark(pageIndex, text);
  };
  return (
    <BareTextarea
      ref={field}
      value={value}
      readOnly={readOnly}
      aria-label={t("property.remark", "备注")}
      placeholder={readOnly ? undefined : t("property.remarkPlaceholder", "添加演讲备注…")}
      className={cx(
        "block w-full placeholder:text-faint",
        compact
          ? "h-full resize-none bg-transparent outline-none"
          : `${CONTROL_BOX} max-h-[300px] resize-y px-2 py-1`,
      )}
      onChange={(event) => write(event.target.value)}
      onFocus={() => (hasStep.current = false)}
    />
  );
}
