/*
 * Draws two buttons for choosing between password and code. It keeps no state: the pressed button
 * follows the method passed in, and a click only reports an id, so the look changes once the
 * parent passes the new method back.
 */
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { SEGMENT, SEGMENTS } from "#src/ui/tabLooks.ts";
import type { LoginMethod } from "./useLoginForm.ts";

interface MethodSwitchProps {
  method: LoginMethod;
  onSwitch: (method: LoginMethod) => void;
}

export function MethodSwitch({ method, onSwitch }: MethodSwitchProps) {
  const { t } = useTranslation("auth");
  // The const assertion keeps the ids as literals; as plain strings they would not fit onSwitch.
  const methods = [
    { id: "password", label: t("loginForm.method.password", "密码登录") },
    { id: "verification", label: t("loginForm.method.code", "验证码登录") },
  ] as const;
  return (
    <div
      role="group"
      aria-label={t("loginForm.method.label", "登录方式")}
      className={cx(SEGMENTS, "mb-2.5 w-full")}
    >
      {methods.map(({ id, label }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === method}
          data-state={id === method ? "active" : "inactive"}
          onClick={() => onSwitch(id)}
          className={cx(SEGMENT, "h-7 flex-1 justify-center")}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
