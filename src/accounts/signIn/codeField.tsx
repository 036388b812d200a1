import type { ClipboardEvent } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { TextField, type TextFieldProps } from "./textField.tsx";

export interface CodeFieldProps extends Omit<TextFieldProps, "label" | "trailing"> {
  sendLabel: string;
  onSend: () => void;
  sending: boolean;
  /** Seconds until another code may be asked for. */
  countdown: number;
}

/** The field for a verification code, with the button that sends one. */
export function CodeField({ sendLabel, onSend, sending, countdown, ...field }: CodeFieldProps) {
  const { t } = useTranslation("auth");
  /** People copy the whole message that brought the code. */
  const pasteCode = (event: ClipboardEvent) => {
    const code = findCode(event.clipboardData.getData("text"));
    if (!code) return;
    event.preventDefault();
    field.onValueChange(code);
  };
  return (
    <TextField
      {...field}
      label={t("loginForm.labels.verificationCode", "验证码")}
      placeholder={t("sidebar.forgot.placeholders.verificationCode", "6位验证码")}
      inputMode="numeric"
      autoComplete="one-time-code"
      onPaste={pasteCode}
      trailing={
        <Button
          variant="link"
          size="small"
          loading={sending}
          disabled={countdown > 0}
          onClick={onSend}
          className="-mr-2 tabular-nums"
        >
          {countdown > 0 ? t("codeField.resendIn", "{{count}} 秒后可重发", { count: countdown }) : sendLabel}
        </Button>
      }
    />
  );
}

function findCode(text: string): string | undefined {
  return /(?<!\d)(\d{3})[\s-]?(\d{3})(?!\d)/.exec(text)?.slice(1).join("");
}
