/*
 * Takes a hint for the agent's portrait and sends it by button or by Ctrl or Cmd with Enter. What
 * is typed is kept by useTyped under the agent's id and dropped only after onSubmit has succeeded.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { HINT_LENGTH } from "#protocol/api/memory.ts";
import { useTyped } from "#src/shell/useTyped.ts";
import { Button } from "#src/ui/button.tsx";
import { Field, Textarea } from "#src/ui/input.tsx";

interface PortraitHintInputProps {
  agentId: string;
  agentName: string;
  /** Sends the hint. Fails when nothing was taken: what was typed stays then. */
  onSubmit: (text: string) => Promise<void>;
  disabled: boolean;
}

/** The person says what the agent shall remember or forget about them. */
export function PortraitHintInput({ agentId, agentName, onSubmit, disabled }: PortraitHintInputProps) {
  const { t } = useTranslation("space");
  const { values, change, forget } = useTyped(`portrait-hint:${agentId}`, { text: "" });
  const { text } = values;
  const [isSending, setIsSending] = useState(false);
  // The trimmed text is what is measured and sent, so spaces at the ends neither count towards the
  // limit nor make an empty hint sendable.
  const hint = text.trim();
  const isTooLong = hint.length > HINT_LENGTH.most;
  const canSend = hint !== "" && !isTooLong && !isSending && !disabled;
  const send = async () => {
    // The keyboard reaches this without passing the button, so the button's disabled state alone
    // would not hold back an empty, overlong or second hint.
    if (!canSend) return;
    setIsSending(true);
    try {
      await onSubmit(hint);
      // Stands after the await on purpose: a rejected onSubmit jumps past it, and the text stays
      // for another try.
      forget();
    } catch {
      // a notice has said why
    } finally {
      setIsSending(false);
    }
  };
  // The hard limit blocks sending, the advised one just warns. A hint of exactly either length
  // does not yet cross it. With nothing to warn of the value is false, which React draws as
  // nothing.
  const warning = isTooLong
    ? t("userPortrait.hintInput.hardLimit", { limit: HINT_LENGTH.most })
    : hint.length > HINT_LENGTH.advised &&
      t("userPortrait.hintInput.softLimit", { limit: HINT_LENGTH.advised });
  return (
    <Field label={t("userPortrait.hintInput.label", { name: agentName })}>
      <Textarea
        rows={2}
        autoGrow
        value={text}
        invalid={isTooLong}
        disabled={isSending || disabled}
        placeholder={t("userPortrait.hintInput.placeholder")}
        onChange={({ target }) => change({ text: target.value })}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          void send();
        }}
      />
      <div className="mt-2 flex items-center gap-2">
        <span role="status" className="flex-1 text-sm text-warning">
          {warning}
        </span>
        <Button size="small" loading={isSending} disabled={!canSend} onClick={() => void send()}>
          {t("userPortrait.hintInput.send", "发送")}
        </Button>
      </div>
    </Field>
  );
}
