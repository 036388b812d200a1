/*
 * A small button opens a popover with short points about using own keys. The texts come from
 * translations, and hasCredits alone decides how many points are listed.
 */
import { CircleCheck, Info, KeyRound, Unplug } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

interface ByokDisclaimerProps {
  /** Whether there are models that cost credits, too: then it matters what own keys cost. */
  hasCredits: boolean;
}

/** When own keys are used, and who bills what. */
export function ByokDisclaimer({ hasCredits }: ByokDisclaimerProps) {
  const { t } = useTranslation("organization");
  // The order matters: without credits only the first entry is kept, so the point on when own keys
  // apply has to stay in front. A new point added before it would take its place.
  const points = [
    {
      Icon: KeyRound,
      label: t("modelSettings.byokDisclaimer.appliesLabel"),
      text: t("modelSettings.byokDisclaimer.appliesText"),
    },
    {
      Icon: CircleCheck,
      label: t("modelSettings.byokDisclaimer.complimentaryLabel"),
      text: t("modelSettings.byokDisclaimer.complimentaryText"),
    },
    {
      Icon: Unplug,
      label: t("modelSettings.byokDisclaimer.noFallbackLabel"),
      text: t("modelSettings.byokDisclaimer.noFallbackText"),
    },
  ];
  // With hasCredits true all three points are listed, otherwise one. Each label also serves as the
  // React key, so the labels have to differ from each other in each language.
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="quiet" size="small" icon={<Info size={14} />}>
          {t("modelSettings.byokDisclaimer.scenarioLabel")}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="flex w-80 flex-col gap-3">
        <h4 className="font-semibold">{t("modelSettings.byokDisclaimer.title")}</h4>
        <ul className="flex flex-col gap-2.5">
          {(hasCredits ? points : points.slice(0, 1)).map(({ Icon, label, text }) => (
            <li key={label} className="flex gap-2 text-sm">
              <Icon size={14} aria-hidden className="mt-0.5 shrink-0 text-muted" />
              <div>
                <div className="font-semibold">{label}</div>
                <p className="text-muted">{text}</p>
              </div>
            </li>
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}
