/*
 * Loads the usage of each member for the chosen period and draws it as a ranking with bars, badges
 * for each meter and a CSV export. The period comes from the parent and goes into both the query
 * and the export. The longest bar is found once for the whole list and handed to each row, so that
 * the rows share one scale.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { BILLING_ORGANIZATION, type MemberUsageRecord } from "#protocol/api/billing.ts";
import { apiService } from "#src/services/api.ts";
import { formatCredits, inPercent } from "#src/services/figures.ts";
import { useSettingsSpaceStore } from "#src/shell/useSettingsSpaceStore.ts";
import { UserAvatar } from "#src/ui/avatar.tsx";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { MeterBar } from "#src/ui/meter.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { dateText } from "#src/ui/times.ts";
import { toast } from "#src/ui/toast.tsx";
import { downloadExport } from "./downloadExport.ts";
import { meterLabel } from "./labels.ts";
import { type PeriodChoice, periodQuery } from "./period.ts";
import { formatUsageQuantity } from "./quantity.ts";

interface MemberRankingProps {
  organizationId: string;
  choice: PeriodChoice;
}

/** Who used how much, for those who lead the organisation. */
export function MemberRanking({ organizationId, choice }: MemberRankingProps) {
  const { t } = useTranslation("settings");
  const setRoute = useSettingsSpaceStore((state) => state.setRoute);
  // The choice is part of the key, so each period has its own cache entry. While another period
  // loads, the former ranking stays in place instead of vanishing.
  const { data = [] } = useQuery({
    queryKey: ["usage", organizationId, "members", choice],
    queryFn: () =>
      apiService.call(BILLING_ORGANIZATION.MEMBER_USAGE(organizationId), { query: periodQuery(choice) }),
    refetchOnMount: "always",
    placeholderData: keepPreviousData,
  });
  // The empty default covers loading and failure too: in these cases the card is left out without
  // a message.
  if (data.length === 0) return null;
  // when nobody has used anything, all bars are empty
  const most = Math.max(0.01, ...data.map(({ total_credits }) => Number(total_credits)));
  return (
    <ListCard
      title={t("usage.byMember", "按成员")}
      action={
        <span className="flex items-center gap-1">
          <Button
            size="small"
            variant="ghost"
            onClick={() => setRoute({ category: "organization", section: "teamMembers" })}
          >
            {t("usage.costAnalysis.manageBudgets")}
          </Button>
          <ExportButton organizationId={organizationId} choice={choice} />
        </span>
      }
    >
      {data.map((member, index) => (
        <Member key={member.user_id} member={member} index={index} most={most} />
      ))}
    </ListCard>
  );
}

/**
 * Rank is the place in the server's answer; nothing is sorted here. The bar is measured against
 * the top member, while the percentage is the one the server sent: with most at 200, a member with
 * 50 credits fills a quarter of the bar. The percentage is divided by 100 first because inPercent
 * is given a fraction.
 */
function Member({ member, index, most }: { member: MemberUsageRecord; index: number; most: number }) {
  const { t } = useTranslation("settings");
  const { user_id, display_name, avatar, event_count, percentage, total_credits, by_meter } = member;
  return (
    <li className="flex flex-col gap-1.5 px-4 py-2.5">
      <div className="flex items-center gap-2">
        <span className="w-4 shrink-0 text-sm text-faint tabular-nums">{index + 1}</span>
        <UserAvatar name={display_name} avatarUrl={avatar} seed={user_id} decorative />
        <span className="min-w-0 flex-1 truncate font-semibold">{display_name}</span>
        <span className="shrink-0 text-sm text-muted tabular-nums">
          {t("usage.memberUsage.events", { count: event_count })} · {inPercent(percentage / 100)}
        </span>
        <span className="w-16 shrink-0 text-right tabular-nums">{formatCredits(total_credits)}</span>
      </div>
      <div className="flex items-center gap-2 pl-6">
        <MeterBar aria-label={display_name} value={Number(total_credits)} max={most} className="flex-1" />
        {by_meter.map(({ meter_key, quantity, credits }) => {
          // A meter without a label shows its key, and one whose quantity can't be put into words
          // shows its credits instead, so no badge is left with a name alone.
          const label = meterLabel(meter_key);
          return (
            <Badge key={meter_key}>
              {label ? t(label) : meter_key}{" "}
              {formatUsageQuantity(meter_key, quantity) || formatCredits(credits)}
            </Badge>
          );
        })}
      </div>
    </li>
  );
}

/**
 * Holds its own busy state, so a running export redraws the button and not the ranking.
 */
function ExportButton({ organizationId, choice }: MemberRankingProps) {
  const { t } = useTranslation("settings");
  const [isBusy, setIsBusy] = useState(false);
  // No try is needed around the download: downloadExport reports failures as a notice with the
  // tone "danger", so the line that ends the busy state is reached after those as well.
  const save = async () => {
    setIsBusy(true);
    // The same two dates go into the request and the file's name, so the name says what was asked
    // for.
    const { start_date, end_date } = datesOf(choice);
    const { tone, message } = await downloadExport(
      BILLING_ORGANIZATION.MEMBER_USAGE_EXPORT(organizationId),
      { start_date, end_date },
      `member-usage-${start_date}-${end_date}.csv`,
    );
    if (tone === "danger") toast.error(message);
    else toast.success(message);
    setIsBusy(false);
  };
  return (
    <Button size="small" loading={isBusy} onClick={() => void save()}>
      {t("usage.export.downloadCsv")}
    </Button>
  );
}

/** The dates in a file's name, which say from when to when it reaches. */
function datesOf(choice: PeriodChoice) {
  // For the months both dates are there and the default of 1 has no effect. "30days" comes without
  // dates, so they are worked out here.
  const { days = 1, start_date, end_date } = periodQuery(choice);
  const today = new Date();
  // Today counts as one of the days, hence the + 1: on 31 March with 30 days this is 2 March. A
  // result of 0 or less rolls back into the month before.
  const first = new Date(today.getFullYear(), today.getMonth(), today.getDate() + 1 - days);
  return { start_date: start_date ?? dateText(first), end_date: end_date ?? dateText(today) };
}
