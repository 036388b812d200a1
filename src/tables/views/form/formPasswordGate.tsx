/*
 * Shows a password field in front of a form and passes the form on once verify accepts what was
 * typed. The caller supplies verify and gets the password back together with the form's meta
 * through onVerified. A wrong password and a failed request both end as text at the field, and
 * another try is possible.
 */
import { Lock } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { FormMeta, PasswordCheck } from "#protocol/api/form.ts";
import { Button } from "#src/ui/button.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { formFailureText } from "./formSource.ts";

interface FormPasswordGateProps {
  title: string;
  verify: (password: string) => Promise<PasswordCheck>;
  onVerified: (password: string, meta: FormMeta) => void;
}

/** Asks for the password of a form that only some may fill in. */
export function FormPasswordGate({ title, verify, onVerified }: FormPasswordGateProps) {
  const { t } = useTranslation("view");
  const [typed, setTyped] = useState("");
  const [error, setError] = useState("");
  const [isBusy, setIsBusy] = useState(false);
  const submit = async () => {
    // Enter can submit the form again while a check is running; a second request is stopped here.
    if (isBusy) return;
    // Trimming serves only this test for emptiness. The password is sent as typed, with any spaces
    // around it.
    if (!typed.trim()) return setError(t("form.passwordRequired", "请输入密码"));
    setIsBusy(true);
    setError("");
    try {
      const answer = await verify(typed);
      // Both parts are needed: an ok without a meta counts as a failure, since there would be no
      // form to show.
      if (answer.ok && answer.form_meta) onVerified(typed, answer.form_meta);
      else setError(answer.error || t("form.passwordIncorrect", "密码错误，请重试"));
    } catch (failure) {
      setError(formFailureText(failure));
    }
    // Reached after a thrown error too, because the catch above doesn't pass it on.
    setIsBusy(false);
  };
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault();
        void submit();
      }}
      className="m-auto flex w-full max-w-80 flex-col gap-4 py-16"
    >
      <header className="flex flex-col items-center gap-2 text-center">
        <Lock size={28} strokeWidth={1.5} aria-hidden className="text-faint" />
        <h1 className="text-xl font-semibold break-words">{title}</h1>
      </header>
      <Field label={t("form.passwordProtectedHint", "此表单需要密码才能访问")} error={error}>
        <Input
          type="password"
          size="large"
          autoComplete="off"
          placeholder={t("form.passwordPlaceholder", "密码")}
          value={typed}
          onChange={({ target }) => {
            setTyped(target.value);
            setError("");
          }}
        />
      </Field>
      <Button type="submit" variant="primary" size="large" loading={isBusy}>
        {t("form.verifyPassword", "验证密码")}
      </Button>
    </form>
  );
}
