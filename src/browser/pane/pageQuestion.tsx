import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import type { WebPageAction, WebPageQuestion } from "#protocol/host/browserView.ts";
import { norvane } from "#src/bridge/host.ts";
import { Button } from "#src/ui/button.tsx";
import { ContextMenu } from "#src/ui/contextMenu.tsx";
import { Input } from "#src/ui/input.tsx";
import { opensUnasked } from "#src/ui/lastInput.ts";
import { ContextMenuEntries, type MenuEntry } from "#src/ui/menuEntries.tsx";

type Answer = Omit<Extract<WebPageAction, { kind: "answer" }>, "kind">;

export interface PageQuestionProps {
  question: WebPageQuestion;
  /** Who asks, as a person knows the site. */
  site: string;
  /** Where somebody pressed, in the window. */
  at: { x: number; y: number };
  onAnswer: (answer: Answer) => void;
}

/** What a browser shows outside of its pages: their dialogs, the lists of their fields, and the choice of a file. */
export function PageQuestion(props: PageQuestionProps) {
  const { question, at, onAnswer } = props;
  if (question.kind === "files") return <FileQuestion isMultiple={question.isMultiple} onAnswer={onAnswer} />;
  if (question.kind !== "choice") return <DialogOfPage key={question.text} {...props} question={question} />;
  return (
    <ContextMenu open anchorPosition={at} onClose={() => onAnswer({ accept: false })}>
      <ContextMenuEntries
        entries={question.options.flatMap(({ label, isChosen, isDisabled, group }, choice): MenuEntry[] => [
          group !== undefined && group !== question.options[choice - 1]?.group && { heading: group },
          {
            label,
            checked: isChosen,
            exclusive: true,
            disabled: isDisabled,
            onSelect: () => onAnswer({ accept: true, choice }),
          },
        ])}
      />
    </ContextMenu>
  );
}

function FileQuestion({ isMultiple, onAnswer }: { isMultiple: boolean; onAnswer: (answer: Answer) => void }) {
  const choose = useEffectEvent(async () => {
    const properties = ["openFile" as const, ...(isMultiple ? ["multiSelections" as const] : [])];
    const files = (await norvane()?.showOpenDialog?.({ properties })) ?? [];
    onAnswer({ accept: files.length > 0, files });
  });
  useEffect(() => void choose(), []);
  return null;
}

type DialogQuestion = Extract<WebPageQuestion, { text: string }>;

/** A dialog of a page. It covers its own page alone: one that asks for ever keeps nobody from closing it. */
function DialogOfPage({ question, site, onAnswer }: PageQuestionProps & { question: DialogQuestion }) {
  const { t } = useTranslation("crawl");
  const [value, setValue] = useState(question.kind === "prompt" ? question.value : "");
  const isPrompt = question.kind === "prompt";
  // a page may ask at any time, and whoever writes beside it would answer by their next blank
  const [takesFocus] = useState(() => !opensUnasked());
  const accept = () => onAnswer({ accept: true, ...(isPrompt && { text: value }) });
  return (
    <div className="absolute inset-0 z-(--layer-panel) flex justify-center bg-foreground/10 p-4">
      <div
        role="alertdialog"
        aria-label={site}
        className="flex h-fit max-h-full w-96 max-w-full flex-col gap-3 rounded-card bg-raised p-4 shadow-floating"
      >
        <p className="font-semibold">{t("page.says", { site, defaultValue: "{{site}} 显示" })}</p>
        <p className="min-h-0 overflow-y-auto [overflow-wrap:anywhere] whitespace-pre-wrap">
          {question.kind === "leave"
            ? t("page.leave", "离开此网页？未保存的更改可能会丢失。")
            : question.text}
        </p>
        {isPrompt && (
          <Input
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page waits for it
            autoFocus={takesFocus}
            aria-label={question.text}
            value={value}
            onChange={({ target }) => setValue(target.value)}
            onEnter={accept}
          />
        )}
        <div className="flex justify-end gap-2">
          {question.kind !== "alert" && (
            <Button onClick={() => onAnswer({ accept: false })}>{t("page.cancel", "取消")}</Button>
          )}
          <Button
            variant="primary"
            // oxlint-disable-next-line jsx-a11y/no-autofocus -- the page waits for it
            autoFocus={takesFocus && !isPrompt}
            onClick={accept}
          >
            {question.kind === "leave" ? t("page.leaveNow", "离开") : t("page.accept", "确定")}
          </Button>
        </div>
      </div>
    </div>
  );
}
