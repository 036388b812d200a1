/*
 * Shows the reader's monthly and daily limits as bars, and a line saying when work can go on once
 * one is reached. The figures are fetched on mount and again whenever the gateway reports a member
 * limit event. What the subscription returns is handed to React as the effect's cleanup, so it
 * ends with the component.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_EVENT, MEMBER_BUDGET } from "#protocol/api/billing.ts";
import { limitReached } from "#src/chat/runtime/useBillingStore.ts";
import { getGateway } from "#src/realtime/gateway.ts";
import { apiService } from "#src/services/api.ts";
import { formatCredits } from "#src/services/figures.ts";
import { MeterBar } from "#src/ui/meter.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { formatMoment } from "#src/ui/times.ts";

/** How much of their own budget somebody has left, and until when. Nothing for those who have none. */
export function OwnBudget({ organizationId }: { organizationId: string }) {
  const { t, i18n } = useTranslation("settings");
  const { data, refetch } = useQuery({
    queryKey: ["usage", organizationId, "own-budget"],
    queryFn: () => apiService.call(MEMBER_BUDGET.MY_USAGE, { query: { organization_id: organizationId } }),
    refetchOnMount: "always",
  });
  // somebody has changed it, or it is used up
  useEffect(() => getGateway().on(BILLING_EVENT.MEMBER_LIMIT, () => void refetch()), [refetch]);
  // Also true while loading and after a failed first request, so the card stays away until a limit
  // is known. It must come after the hooks, which have to run on each render.
  if (!data?.monthly_limit && !data?.daily_limit) return null;
  // Falsy as long as there is budget left; otherwise its until is the moment named in the text
  // below.
  const reached = limitReached(data);
  return (
    <TitledCard title={t("memberBudget.own", "你的预算")}>
      <div className="flex flex-col gap-3 px-4 py-3">
        {data.monthly_limit && (
          <Limit
            label={t("memberBudget.thisMonth", "本月")}
            used={data.monthly_used}
            limit={data.monthly_limit}
          />
        )}
        {data.daily_limit && (
          <Limit label={t("memberBudget.today", "今天")} used={data.daily_used} limit={data.daily_limit} />
        )}
        {reached && (
          <p className="text-sm text-danger">
            {t("memberBudget.usedUpUntil", "已用完，{{time}} 起可以继续。管理员可以提高上限。", {
              time: formatMoment(reached.until, i18n.language),
            })}
          </p>
        )}
      </div>
    </TitledCard>
  );
}

/**
 * Amounts arrive as strings. They become numbers for the bar's length alone, while the text
 * formats them as they came: "30" of "120" fills a quarter.
 */
interface LimitProps {
  label: string;
  used: string;
  limit: string;
}

const Limit = ({ label, used, limit }: LimitProps) => (
  <MeterBar
    variant="threshold"
    label={label}
    value={Number(used)}
    max={Number(limit)}
    valueLabel={`${formatCredits(used)} / ${formatCredits(limit)}`}
    valueClassName="w-32"
  />
);
