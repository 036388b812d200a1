import { Check } from "lucide-react";
import { useEffect, useId, useRef } from "react";
import { useTranslation } from "react-i18next";
import type { OnboardingStep } from "#src/accounts/onboardingStore.ts";
import { Button } from "#src/ui/button.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";

/** The steps that the card counts. */
const NUMBERED: readonly OnboardingStep[] = [
  "intro",
  "me_entry",
  "team_entry",
  "organization_choice",
  "members_entry",
  "invite_hint",
  "agent_chat",
];

export interface OnboardingStepCardProps {
  /** While the invitation's own dialog is open, there is no card. */
  step: Exclude<OnboardingStep, "invite_dialog">;
  onContinue: () => void;
  onSkip: () => void;
}

export function OnboardingStepCard({ step, onContinue, onSkip }: OnboardingStepCardProps) {
  const { t } = useTranslation("organization");
  const titleId = useId();
  useShortcut({ id: "tour.skip", keys: "Escape", run: onSkip, evenInDialogs: true });
  const number = NUMBERED.indexOf(step) + 1;
  return (
    <section
      role="dialog"
      aria-labelledby={titleId}
      className="flex flex-col gap-3 rounded-dialog border border-line bg-raised p-4 shadow-floating"
    >
      <div className="flex items-baseline justify-between gap-3 text-sm">
        <span className="text-muted">{t(`onboarding.${step}.eyebrow`)}</span>
        {number > 0 && (
          <span className="text-faint tabular-nums">
            {number}/{NUMBERED.length}
          </span>
        )}
      </div>
      <div aria-live="polite" className="flex flex-col gap-1">
        <h2 id={titleId} className="text-lg font-semibold text-balance">
          {t(`onboarding.${step}.title`)}
        </h2>
        <p className="text-muted text-pretty">{t(`onboarding.${step}.body`)}</p>
      </div>
      <footer className="flex justify-end gap-2">
        <Button variant="ghost" onClick={onSkip}>
          {t("onboarding.skip", "跳过")}
        </Button>
        <ContinueButton key={step} isLast={step === "agent_chat"} onClick={onContinue} />
      </footer>
    </section>
  );
}

/** Where the focus stays: somebody types there, or is choosing. */
const IN_USE = "input, textarea, [role=menu], [role=dialog]";

/** A new one with each step, so that the keyboard finds the way on. */
function ContinueButton({ isLast, onClick }: { isLast: boolean; onClick: () => void }) {
  const { t } = useTranslation("organization");
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (!document.activeElement?.closest(IN_USE)) button.current?.focus();
  }, []);
  return (
    <Button ref={button} variant="primary" icon={isLast ? <Check size={14} /> : undefined} onClick={onClick}>
      {t("onboarding.continue", "继续")}
    </Button>
  );
}
