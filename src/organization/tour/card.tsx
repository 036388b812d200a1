import { Check } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";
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
  /** The step that the card is about. While the invitation's own dialog is open, there is no card. */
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
        <ContinueButton
          key={step}
          title={t(`onboarding.${step}.title`)}
          isLast={step === "agent_chat"}
          onClick={onContinue}
        />
      </footer>
    </section>
  );
}

const TEXT_FIELDS = "input, textarea, [contenteditable=true]";
const CHOICES = "[role=menu], [role=dialog]";

/** A new one with each step, so that the keyboard finds the way on. */
function ContinueButton({ title, isLast, onClick }: { title: string; isLast: boolean; onClick: () => void }) {
  const { t } = useTranslation("organization");
  const button = useRef<HTMLButtonElement>(null);
  const [isAnnounced, setAnnounced] = useState(false);
  useEffect(() => {
    const focused = document.activeElement;
    if (focused?.closest(CHOICES)) return;
    if (!focused?.closest(TEXT_FIELDS)) return button.current?.focus();
    // whoever is typing goes on, and hears of the card: a screen reader tells what changes in a status
    const timer = setTimeout(() => setAnnounced(true));
    const endListening = onNextTab(() => button.current?.focus());
    return () => {
      clearTimeout(timer);
      endListening();
    };
  }, []);
  return (
    <>
      <span role="status" className="sr-only">
        {isAnnounced && t("onboarding.reachable", "{{title}}。按 Tab 键前往", { title })}
      </span>
      <Button
        ref={button}
        variant="primary"
        icon={isLast ? <Check size={14} /> : undefined}
        onClick={onClick}
      >
        {t("onboarding.continue", "继续")}
      </Button>
    </>
  );
}

/** Goes on with the next tab key, unless the field needs that itself, to take a suggestion for example. */
function onNextTab(go: () => void): () => void {
  const listening = new AbortController();
  const take = (event: KeyboardEvent) => {
    if (event.key !== "Tab" || event.defaultPrevented) return;
    event.preventDefault();
    listening.abort();
    go();
  };
  window.addEventListener("keydown", take, { signal: listening.signal });
  return () => listening.abort();
}
