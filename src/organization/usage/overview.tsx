/*
 * Loads one dashboard for the chosen period and spreads it over cards: totals with a bar for each
 * day, shares by model and by purpose, and a ranking of members. The choice is the state that
 * drives it all: it is part of the query key and is passed on to the ranking, which runs a query
 * of its own. Cards about models and purposes appear once there has been at least one event.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { ChartColumn } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_ORGANIZATION, type UsageDashboard, type UsageFigures } from "#protocol/api/billing.ts";
import type { Organization } from "#src/accounts/organizationStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { formatCredits } from "#src/services/figures.ts";
import { cx } from "#src/ui/className.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { MeterBar } from "#src/ui/meter.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, TitledCard } from "#src/ui/page.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { DayBars } from "./dayBars.tsx";
import { SCENE_LABELS } from "./labels.ts";
import { MemberRanking } from "./memberRanking.tsx";
import { type PeriodChoice, periodQuery } from "./period.ts";
import { formatUsageQuantity } from "./quantity.ts";

/** What was used in a month or the last days: in all, by day, by model, by purpose and by person. */
export function Overview({ organization }: { organization: Organization }) {
  const { t } = useTranslation("settings");
  const [choice, setChoice] = useState<PeriodChoice>("thisMonth");
  // While another period loads, the former figures are kept as placeholder data. They are dimmed
  // and marked busy below, so they don't pass for those of the new period.
  const { data, error, refetch, isPlaceholderData } = useQuery({
    queryKey: ["usage", organization.id, "dashboard", choice],
    queryFn: () =>
      apiService.call(BILLING_ORGANIZATION.USAGE_DASHBOARD(organization.id), { query: periodQuery(choice) }),
    refetchOnMount: "always",
    placeholderData: keepPreviousData,
  });
  // The answer itself says how far it reaches, so this is false until data is there. The ranking's
  // query isn't sent before that, and not at all for somebody who sees less than the whole
  // organisation.
  const seesAll = organization.type === "team" && data?.scope === "organization";
  // Failure and skeleton appear just while there is no data. A refetch that fails after figures
  // were loaded leaves them standing. A model without a display name falls back to its plain name,
  // then to the words for an unknown model.
  return (
    <>
      <SegmentedControl
        look="flat"
        aria-label={t("usage.summary.periodDays")}
        value={choice}
        onValueChange={setChoice}
        options={[
          { value: "thisMonth", label: t("usage.export.thisMonth") },
          { value: "lastMonth", label: t("usage.export.lastMonth") },
          { value: "30days", label: t("usage.memberUsage.periodLabel", { days: 30 }) },
        ]}
      />
      {error && !data && (
        <LoadFailure description={failureText(error, t("usage.errors.loadFailed"))} onRetry={refetch} />
      )}
      {!data && !error && <PanelLoadingState variant="card" rows={3} showHeader={false} />}
      {data && (
        <div
          aria-busy={isPlaceholderData}
          className={cx("flex flex-col gap-5 transition-opacity", isPlaceholderData && "opacity-60")}
        >
          <Totals usage={data} />
          {data.event_count > 0 && (
            <>
              <Shares
                title={t("usage.byModel", "按模型")}
                rows={data.by_model.map(({ model_name, model_display_name, ...figures }) => ({
                  key: model_name,
                  label: model_display_name || model_name || t("usage.modelBreakdown.unknownModel"),
                  figures,
                }))}
              />
              <Shares
                title={t("usage.byPurpose", "按用途")}
                rows={data.by_scene.map(({ scene_key, ...figures }) => ({
                  key: scene_key,
                  label: t(SCENE_LABELS[scene_key]),
                  figures,
                }))}
              />
            </>
          )}
          {seesAll && <MemberRanking organizationId={organization.id} choice={choice} />}
        </div>
      )}
    </>
  );
}

/**
 * The number of events, not the credits, decides between bars and the empty state: a period of
 * free requests still has its chart.
 */
function Totals({ usage }: { usage: UsageDashboard }) {
  // The first namespace is the default; keys from the second need the prefix "organization:".
  const { t } = useTranslation(["settings", "organization"]);
  const { total_credits, total_tokens, event_count } = usage;
  return (
    <Card className="flex flex-col gap-4 p-4">
      <dl className="flex gap-10">
        <Figure name={t("usage.summary.credits")} value={formatCredits(total_credits)} />
        <Figure
          name={t("organization:llm.models.contextUnit")}
          value={total_tokens.toLocaleString(getCurrentLanguage())}
        />
      </dl>
      {event_count > 0 ? (
        <DayBars days={usage.by_day} />
      ) : (
        <EmptyState
          className="py-4"
          icon={<ChartColumn size={28} strokeWidth={1.5} aria-hidden />}
          title={t("usage.nothing", "这段时间还没有用量")}
          description={t("usage.nothingHint", "Agent 开始工作后，用量会显示在这里。")}
        />
      )}
    </Card>
  );
}

/**
 * The name comes first in the markup, as a dl needs it, and the reversed column puts the value
 * above it on screen.
 */
function Figure({ name, value }: { name: string; value: string }) {
  return (
    <div className="flex flex-col-reverse">
      <dt className="text-sm text-muted">{name}</dt>
      <dd className="text-xl font-semibold tabular-nums">{value}</dd>
    </div>
  );
}

/**
 * Models and purposes are both brought into this shape: key and label are split off and the rest
 * is passed as figures, so one card serves both.
 */
interface SharesProps {
  title: string;
  rows: { key: string; label: string; figures: UsageFigures }[];
}

/** What was used most stands first. Models that cost nothing are compared by their tokens. */
function Shares({ title, rows }: SharesProps) {
  // Decided for the whole card, since credits and tokens can't share a scale. As soon as one row
  // has cost credits, free rows get an empty bar and show their tokens just as text.
  const isFree = rows.every(({ figures }) => Number(figures.total_credits) === 0);
  const sizeOf = ({ total_credits, total_tokens }: UsageFigures) =>
    isFree ? total_tokens : Number(total_credits);
  // The longest bar belongs to the biggest row, not to the sum: free models with 300 and 100
  // tokens fill the whole bar and a third of it. Rows stay in the order in which they were passed.
  const most = Math.max(...rows.map(({ figures }) => sizeOf(figures)));
  return (
    <TitledCard title={title}>
      <div className="flex flex-col gap-2.5 px-4 py-3">
        {rows.map(({ key, label, figures }) => (
          <MeterBar
            key={key}
            label={label}
            labelClassName="w-44"
            value={sizeOf(figures)}
            max={most}
            valueLabel={
              <span className="grid grid-cols-2 gap-3">
                <span className="text-foreground">{formatCredits(figures.total_credits)}</span>
                <span>{formatUsageQuantity("llm.tokens", figures.total_tokens)}</span>
              </span>
            }
            valueClassName="w-56"
          />
        ))}
      </div>
    </TitledCard>
  );
}
