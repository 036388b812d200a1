/*
 * Lets a person write a prompt and hands it over as trimmed text together with the card made from
 * it. The text lives here while the dialog is open; trimmed, it decides whether sending is allowed
 * and whether WritingDialog is told that something is written. Cancelling, dismissing and sending
 * all end in close, which empties the text before telling the caller.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { MessageCard } from "#protocol/api/im.ts";
import { WritingDialog } from "#src/shell/writingDialog.tsx";
import { Button } from "#src/ui/button.tsx";
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Textarea } from "#src/ui/input.tsx";
import { promptCard } from "../model/cards.ts";
import { PROMPT_LENGTH } from "../model/constants.ts";

export interface PromptComposeDialogProps {
  isOpen: boolean;
  onClose: () => void;
  onSend: (text: string, card: MessageCard) => void;
  /** The other person's name, in a conversation with one alone. */
  recipientName?: string;
}

/** What somebody else's agent shall do: they read it first, and send it themselves. */
export function PromptComposeDialog({
  isOpen,
  onClose,
  onSend,
  recipientName = "",
}: PromptComposeDialogProps) {
  const { t } = useTranslation("kivchat");
  const [text, setText] = useState("");
  // Checked and sent in this form, while the counter shows the raw text: two spaces, "hi" and a
  // line break count as 5 but send 2 characters. Spaces alone count as nothing written.
  const prompt = text.trim();
  const isValid = prompt.length > 0 && prompt.length <= PROMPT_LENGTH;
  // The component can stay mounted while isOpen is false, so without the reset the next opening
  // would show the old text.
  const close = () => {
    setText("");
    onClose();
  };
  const submit = () => {
    if (!isValid) return;
    // The call isn't awaited, so the text is cleared without waiting for delivery. Should onSend
    // throw at once, close isn't reached and the text stays.
    onSend(prompt, promptCard(prompt));
    close();
  };
  // A name of spaces alone counts as none, and the button then shows the plain label.
  const name = recipientName.trim();
  return (
    <WritingDialog open={isOpen} onClose={close} isWritten={prompt !== ""} className="w-110">
      <DialogHeader>
        <DialogTitle>{t("promptComposeTitle", "发送指令")}</DialogTitle>
        <DialogDescription>
          {t("promptComposeApplyHint", "对方可一键预填到新任务，发送仍由其确认")}
        </DialogDescription>
      </DialogHeader>
      <div>
        <Textarea
          rows={9}
          maxLength={PROMPT_LENGTH}
          aria-label={t("promptComposeBodyField", "指令内容")}
          placeholder={t(
            "promptComposeTextPlaceholder",
            "写下希望对方 Agent 执行的步骤与要求…\n第一行会作为卡片标题",
          )}
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <p className="mt-1 text-right text-xs text-faint tabular-nums">
          {text.length} / {PROMPT_LENGTH}
        </p>
      </div>
      <DialogFooter>
        <Button onClick={close}>{t("promptComposeCancel", "取消")}</Button>
        <Button variant="primary" disabled={!isValid} onClick={submit}>
          {name ? t("promptComposeSubmitTo", "发给 {{name}}", { name }) : t("promptComposeSend", "发送")}
        </Button>
      </DialogFooter>
    </WritingDialog>
  );
}
