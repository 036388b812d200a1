/*
 * Extends TextField for passwords with a button that reveals the text, a caps lock hint and, for a
 * new password, the refusal of ideographs. Whether a word was refused is kept here and goes before
 * the error passed in; the value itself stays with the parent.
 */
import { Eye, EyeOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { IconButton } from "#src/ui/button.tsx";
import { containsCjkIdeograph } from "./password.ts";
import { CapsLockHint } from "./passwordViews.tsx";
import { TextField, type TextFieldProps } from "./textField.tsx";
import { useCapsLock } from "./useCapsLock.ts";

/**
 * The omitted props are the ones that this component sets itself.
 */
export interface PasswordFieldProps extends Omit<TextFieldProps, "acceptsWord" | "trailing" | "type"> {
  /** Whether the password is being chosen, not signed in with. */
  isNew?: boolean;
}

export function PasswordField({ isNew = false, error, invalid, onValueChange, ...rest }: PasswordFieldProps) {
  const { t } = useTranslation("auth");
  const [isShown, setIsShown] = useState(false);
  const [isWordRefused, setIsWordRefused] = useState(false);
  const { capsLockOn, inputHandlers } = useCapsLock();
  const problem = isWordRefused ? t("registerForm.errors.passwordNoCjk") : error;

  const change = (typed: string) => {
    // A change that gets through ends an earlier refusal, so the error from the parent can show
    // again.
    setIsWordRefused(false);
    onValueChange(typed);
  };
  /**
   * Whether a typed text can replace the password. While it is shown input methods work in it, and a word picked by
   * mistake must not cost the rest.
   */
  const acceptsWord = (typed: string) => {
    // Set in both directions, so an accepted word also clears an old refusal. Without isNew
    // nothing is refused here.
    const isRefused = isNew && containsCjkIdeograph(typed);
    setIsWordRefused(isRefused);
    return !isRefused;
  };
  // Positioned, because the caps lock hint is placed absolutely at its bottom edge. The hint gives
  // way to a problem, so the two are not shown at once.
  return (
    <div className="relative">
      <TextField
        {...rest}
        {...inputHandlers}
        type={isShown ? "text" : "password"}
        autoComplete={isNew ? "new-password" : "current-password"}
        error={problem}
        invalid={invalid || isWordRefused}
        onValueChange={change}
        acceptsWord={acceptsWord}
        trailing={
          <IconButton
            size="small"
            label={isShown ? t("passwordInput.hide", "隐藏密码") : t("passwordInput.show", "显示密码")}
            onClick={() => setIsShown(!isShown)}
          >
            {isShown ? <EyeOff size={14} /> : <Eye size={14} />}
          </IconButton>
        }
      />
      <CapsLockHint
        show={capsLockOn && !problem}
        label={t("passwordInput.capsLockOn", "大写锁定已开启")}
        className="top-auto bottom-0 mt-0"
      />
    </div>
  );
}
