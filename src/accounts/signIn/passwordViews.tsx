/*
 * Shows feedback on a password: the rules it meets, its strength with advice, and a hint about
 * caps lock. These views keep no state. The rules are worked out from the password on each render,
 * whereas the strength is handed in ready or as still being checked. Levels and suggestions may
 * come as keys or as texts; password.ts maps them to catalog keys, and what it does not know is
 * shown as it came.
 */
import { Check, TriangleAlert, X } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { ProgressBar, Spinner } from "#src/ui/progress.tsx";
import {
  meetsPasswordComplexity,
  normalizeStrengthLevel,
  normalizeStrengthSuggestion,
  PASSWORD_MIN_LENGTH,
  type PasswordStrength,
} from "./password.ts";

/** The rules for a new password, each ticked once it is met. */
export function PasswordRuleHints({ password, className }: { password: string; className?: string }) {
  const { t } = useTranslation("auth");
  // Built on the same minimum and the same complexity check as findPasswordProblem, so a tick and
  // an error cannot disagree. "abcdefg1" has 8 characters but two kinds, so only the first rule is
  // ticked.
  const rules = [
    {
      isMet: password.length >= PASSWORD_MIN_LENGTH,
      text: t("registerForm.rules.minLength", "密码至少 {{count}} 位", { count: PASSWORD_MIN_LENGTH }),
    },
    {
      isMet: meetsPasswordComplexity(password),
      text: t("registerForm.rules.charClasses", "至少含 3 种字符（大写/小写/数字/特殊字符）"),
    },
  ];
  return (
    <ul aria-live="polite" className={cx("flex flex-col gap-1 text-sm", className)}>
      {rules.map(({ isMet, text }) => (
        <li key={text} className={cx("flex gap-1.5", isMet ? "text-success" : "text-muted")}>
          <LineMark>
            {isMet ? (
              <Check size={12} strokeWidth={3} />
            ) : (
              <span className="size-1 rounded-full bg-current" />
            )}
          </LineMark>
          {text}
        </li>
      ))}
    </ul>
  );
}

export interface PasswordStrengthIndicatorProps {
  strength: PasswordStrength | null;
  /** Whether the strength is not known yet. */
  checking: boolean;
}

/** How hard the password is to guess, and what would make it harder. */
export function PasswordStrengthIndicator({ strength, checking }: PasswordStrengthIndicatorProps) {
  const { t } = useTranslation("auth");
  // Asked before the strength, so a result that is still at hand does not show while a new one is
  // being worked out.
  if (checking)
    return (
      <div role="status" className="flex items-center gap-1.5 text-sm text-muted">
        <Spinner size={12} />
        {t("registerForm.passwordStrength.checking", "检查密码强度...")}
      </div>
    );
  if (!strength) return null;

  const { score, level, suggestions } = strength;
  const levelKey = normalizeStrengthLevel(level);
  // "very_weak" becomes the key veryWeak and is translated; a level without a key is shown as its
  // own text.
  const levelText = levelKey ? t(`registerForm.passwordStrength.levels.${levelKey}`) : level;
  return (
    <div className="flex flex-col gap-1 text-sm">
      <div className="flex items-center gap-2">
        <ProgressBar value={score} tone={toneOf(score)} label={levelText} />
        <span className="shrink-0 font-semibold">{levelText}</span>
      </div>
      <ul className="flex flex-col gap-1">
        {suggestions.map((suggestion) => {
          // The raw suggestion is the React key below, so the list must not hold the same one
          // twice.
          const key = normalizeStrengthSuggestion(suggestion);
          return (
            <li key={suggestion} className="flex gap-1.5 text-muted">
              <LineMark>{score >= STRONG ? <Check size={12} strokeWidth={3} /> : <X size={12} />}</LineMark>
              {key ? t(`registerForm.passwordStrength.suggestions.${key}`) : suggestion}
            </li>
          );
        })}
      </ul>
    </div>
  );
}

export interface CapsLockHintProps {
  show: boolean;
  label: string;
  className?: string;
}

/** Lies just under an input without taking any space; its parent must be positioned. */
export function CapsLockHint({ show, label, className }: CapsLockHintProps) {
  // The box stays in the page while hidden and only its content comes and goes, since a live
  // region announces changes within it.
  return (
    <div
      aria-live="polite"
      aria-hidden={!show}
      className={cx(
        "pointer-events-none absolute top-full left-0 mt-1 flex items-center gap-1 text-sm text-warning",
        !show && "invisible",
        className,
      )}
    >
      {show && (
        <>
          <TriangleAlert size={12} aria-hidden />
          {label}
        </>
      )}
    </div>
  );
}

/** A mark as high as a line of the text beside it. */
function LineMark({ children }: { children: ReactNode }) {
  return (
    <span aria-hidden className="flex h-4.5 w-3 shrink-0 items-center justify-center">
      {children}
    </span>
  );
}

/**
 * Of the scores that describePasswordStrength gives, only 100 reaches this, so its praise gets a
 * tick. A score of 70 is still called strong, but its advice is marked with a cross.
 */
const STRONG = 80;
const FAIR = 60;

/**
 * On that scale 0, 20 and 40 give danger, 70 gives warning and 100 success.
 */
function toneOf(score: number) {
  if (score >= STRONG) return "success";
  return score >= FAIR ? "warning" : "danger";
}
