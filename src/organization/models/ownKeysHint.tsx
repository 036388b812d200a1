import { ArrowRightLeft, CircleCheck, Coins, Info, KeyRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { HoverCard } from "#src/ui/hoverCard.tsx";

/** When own keys are used, and who bills what. */
export function OwnKeysHint() {
  const { t } = useTranslation("organization");
  return (
    <HoverCard align="end" className="w-80" content={<Explanation />}>
      <Button variant="quiet" size="small" icon={<Info size={14} />}>
        {t("modelSettings.byokDisclaimer.scenarioLabel")}
      </Button>
    </HoverCard>
  );
}

function Explanation() {
  const { t } = useTranslation("organization");
  return (
    <div className="flex flex-col gap-3">
      <h4 className="font-semibold">{t("modelSettings.byokDisclaimer.title")}</h4>
      <dl className="flex flex-col gap-3">
        {ITEMS.map(({ name, Icon }) => (
          <div key={name} className="grid grid-cols-[16px_1fr] gap-x-2">
            <Icon size={14} className="mt-0.5 text-muted" aria-hidden />
            <dt className="font-semibold">{t(`modelSettings.byokDisclaimer.${name}Label`)}</dt>
            <dd className="col-start-2 text-sm text-muted">
              {t(`modelSettings.byokDisclaimer.${name}Text`)}
            </dd>
          </div>
        ))}
      </dl>
    </div>
  );
}

const ITEMS = [
  { name: "applies", Icon: KeyRound },
  { name: "complimentary", Icon: CircleCheck },
  { name: "platformPaid", Icon: Coins },
  { name: "noFallback", Icon: ArrowRightLeft },
] as const;
