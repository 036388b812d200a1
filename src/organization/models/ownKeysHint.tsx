/*
 * Draws a quiet button with an info icon that opens a popover with a heading and one paragraph;
 * the texts are translations, there are no props, and opening and closing are left to Popover.
 */
import { Info } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

/** When own keys are used, and who bills what. */
export function OwnKeysHint() {
  const { t } = useTranslation("organization");
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="quiet" size="small" icon={<Info size={14} />}>
          {t("modelSettings.byokDisclaimer.scenarioLabel")}
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="flex w-80 flex-col gap-1">
        <h4 className="font-semibold">{t("modelSettings.byokDisclaimer.title")}</h4>
        <p className="text-sm text-muted">{t("modelSettings.byokDisclaimer.appliesText")}</p>
      </PopoverContent>
    </Popover>
  );
}
