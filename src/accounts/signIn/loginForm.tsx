/*
 * Renders the sign-in, by password or by a code, as one form in which the method decides the
 * second field, the links and the closing hint. useLoginForm keeps the values, the method, the
 * countdown and the errors, and sends its requests through the auth store. useFormActions wraps
 * both the submit and the request for a code. Switching to another form is left to the parent
 * through the two callbacks.
 */
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { useAuthStore } from "../authStore.ts";
import { CodeField } from "./codeField.tsx";
import { fieldOf } from "./fieldOf.ts";
import { FORM, FormLink, InlineError } from "./formParts.tsx";
import { MethodSwitch } from "./methodSwitch.tsx";
import { PasswordField } from "./passwordField.tsx";
import { TextField } from "./textField.tsx";
import { useFormActions } from "./useFormActions.ts";
import { useLoginForm } from "./useLoginForm.ts";

export interface LoginFormProps {
  onSwitchToRegister: () => void;
  onSwitchToForgotPassword: () => void;
}

/**
 * Both links belong to the password method. With a code there is no password to forget, and an
 * unknown address gets its account on signing in, as the hint below the button says.
 */
export function LoginForm({ onSwitchToRegister, onSwitchToForgotPassword }: LoginFormProps) {
  const { t } = useTranslation("auth");
  // The store is spread first, so the options written out after it win over store members of the
  // same name.
  const form = useLoginForm({
    ...useAuthStore(),
    translate: t,
    // Translates the fallback here, since the hook hands over its key and failureText takes the
    // text.
    extractError: (error, fallbackKey) => failureText(error, t(fallbackKey)),
    emailLoginEnabled: true,
  });
  // isSubmitting covers the login button alone. The code field follows form.codeSending, so asking
  // for a code does not make the button say that a sign-in is running.
  const { formRef, isSubmitting, submit, sendCode } = useFormActions();
  return (
    <form ref={formRef} noValidate onSubmit={(event) => submit(event, form.submit)} className={FORM}>
      <MethodSwitch method={form.method} onSwitch={form.switchMethod} />
      <TextField
        {...fieldOf(form, "username")}
        autoComplete="username"
        label={t("loginForm.labels.emailOrPhone", "邮箱或手机号")}
      />
      {form.isVerification ? (
        <CodeField
          {...fieldOf(form, "verificationCode")}
          countdown={form.countdown}
          sending={form.codeSending}
          sendLabel={t("loginForm.actions.sendCode", "发送验证码")}
          onSend={() => sendCode(form.sendCode)}
          hint={form.successMessage}
        />
      ) : (
        <PasswordField {...fieldOf(form, "password")} label={t("loginForm.labels.password", "密码")} />
      )}
      <div className="flex justify-between gap-3">
        <Checkbox checked={form.rememberMe} onCheckedChange={form.setRememberMe}>
          {/* one line: where the explanation does not fit, it is left out */}
          <span className="flex h-5 flex-wrap gap-x-1.5 overflow-hidden">
            <span>{t("loginForm.remember.label", "记住我")}</span>
            <span className="text-muted">{t("loginForm.remember.hint", "（30 天内免登录）")}</span>
          </span>
        </Checkbox>
        {!form.isVerification && (
          <FormLink onClick={onSwitchToForgotPassword}>
            {t("loginForm.actions.forgotPassword", "忘记密码？")}
          </FormLink>
        )}
      </div>
      {/* a failed request for a code stands under its field already */}
      <InlineError>{!form.firstFieldError && form.submitError}</InlineError>
      <Button type="submit" variant="primary" size="large" loading={isSubmitting}>
        {isSubmitting ? t("loginForm.actions.loggingIn", "登录中…") : t("loginForm.actions.login", "登录")}
      </Button>
      {form.isVerification ? (
        <p className="text-center text-sm text-balance text-muted">
          {t(
            "loginForm.hints.autoRegisterOnCodeLoginEmailOrPhone",
            "邮箱或手机号未注册时，验证码登录会自动创建账号并登录。",
          )}
        </p>
      ) : (
        <p className="text-center text-muted">
          {t("loginForm.noAccount", "还没有账号？")}{" "}
          <FormLink onClick={onSwitchToRegister}>{t("loginForm.actions.registerNow", "立即注册")}</FormLink>
        </p>
      )}
    </form>
  );
}
