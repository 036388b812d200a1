import { FileText } from "lucide-react";
import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { useTranslation } from "react-i18next";
import { createStore, useStore } from "zustand";
import { registerResetAction } from "#src/services/resets.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import type { CloseChoice } from "./closing.ts";

interface Question {
  name: string;
  answer(choice: CloseChoice): void;
}

/** The first one is on the screen. */
const questions = createStore<readonly Question[]>()(() => []);
let isDrawn = false;

/**
 * Asks what to do with unsaved words before a document closes. One question comes after the other, in the order in
 * which documents were to close.
 */
export function requestKivdocCloseConfirm(name: string): Promise<CloseChoice> {
  // few windows ever ask
  if (!isDrawn)
    createRoot(document.body.appendChild(document.createElement("div"))).render(
      <LateParts>
        <KivdocCloseConfirmHost />
      </LateParts>,
    );
  isDrawn = true;
  return new Promise((answer) => questions.setState([...questions.getState(), { name, answer }], true));
}

function answerFirst(choice: CloseChoice): void {
  const [first, ...others] = questions.getState();
  questions.setState(others, true);
  first?.answer(choice);
}

registerResetAction("document-close-questions", "reset", () => {
  while (questions.getState().length > 0) answerFirst("cancel");
});

/** Asks what becomes of unsaved words in a document that is to close. */
function KivdocCloseConfirmHost() {
  const { t } = useTranslation("kivdoc");
  const waiting = useStore(questions);
  const cancel = useRef<HTMLButtonElement>(null);
  const name = waiting[0]?.name || t("untitledDocument", "未命名文档");
  const count = waiting.length - 1;
  return (
    <Dialog open={waiting.length > 0} onOpenChange={() => answerFirst("cancel")}>
      <DialogContent
        className="flex flex-col"
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          cancel.current?.focus();
        }}
      >
        <DialogHeader icon={<FileText />}>
          <DialogTitle>{t("closeConfirm.title", "关闭文档")}</DialogTitle>
          <DialogDescription>
            {t("closeConfirm.message", '"{{name}}" 有未保存的改动，确认关闭吗？', { name })}
          </DialogDescription>
        </DialogHeader>
        {count > 0 && <p>{t("closeConfirm.queueHint", "还有 {{count}} 个文档待确认", { count })}</p>}
        <p className="text-muted">
          {t("closeConfirm.chooseHint", '"放弃修改"会丢弃本地未提交的内容，"保存并关闭"会先尝试保存。')}
        </p>
        <DialogFooter>
          <Button ref={cancel} onClick={() => answerFirst("cancel")}>
            {t("closeConfirm.cancel", "取消")}
          </Button>
          <Button variant="danger" onClick={() => answerFirst("discard")}>
            {t("closeConfirm.discard", "放弃修改")}
          </Button>
          <Button variant="primary" onClick={() => answerFirst("save")}>
            {t("closeConfirm.saveAndClose", "保存并关闭")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
