/*
 * Shows the credits of the plan and those of the wallet as two tiles side by side. Each part is
 * drawn only if the overview has it, and each formats its own figures before handing them to the
 * shared tile. The action belongs to the wallet, so it disappears along with it.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { MembershipOverview } from "#protocol/api/payment.ts";
import { formatCredits } from "#src/services/figures.ts";
import { cx } from "#src/ui/className.ts";
import { MeterBar } from "#src/ui/meter.tsx";
import { usagePercent } from "./amounts.ts";

interface CreditsSummaryCardProps extends Pick<MembershipOverview, "credits" | "wallet"> {
  /** The button that buys more. */
  action?: ReactNode;
}

/** What the plan includes in this period, beside what was bought. */
export function CreditsSummaryCard({ credits, wallet, action }: CreditsSummaryCardProps) {
  // Columns are at least 14rem wide and share the space: two tiles stand side by side where there
  // is room and wrap where there isn't, and a single one takes the full width.
  return (
    <div className="grid grid-cols-[repeat(auto-fit,minmax(14rem,1fr))] gap-x-8 gap-y-4">
      {credits && <PlanCreditsCard credits={credits} />}
      {wallet && <WalletCreditsCard wallet={wallet} action={action} />}
    </div>
  );
}

/**
 * Required takes the undefined out of the type, so the caller has to check for credits first.
 */
function PlanCreditsCard({ credits }: Required<Pick<MembershipOverview, "credits">>) {
  const { t } = useTranslation("settings");
  const { included, consumed, remaining, are_elsewhere } = credits;
  // Only the bar uses this: 250 of 1000 gives 25, 1200 of 1000 stays at 100, and nothing included
  // gives 0.
  const percent = usagePercent(consumed, included);
  // Credits already used in another organisation leave nothing to measure here, so the tile has an
  // explanation in place of the usage and the bar.
  if (are_elsewhere)
    return (
      <Tile
        label={t("membership.creditsSummary.planCredits")}
        value={formatCredits(included)}
        hint={t("membership.creditsSummary.elsewhere", "本月的免费 credits 已用于同一所有者的另一个组织")}
      />
    );
  return (
    <Tile
      label={t("membership.creditsSummary.planCredits")}
      value={formatCredits(included)}
      hint={[
        t("membership.creditsSummary.planUsage", {
          consumed: formatCredits(consumed),
          included: formatCredits(included),
        }),
        t("membership.overview.creditsSummary", { credits: formatCredits(remaining) }),
      ].join(" · ")}
    >
      <MeterBar
        variant="threshold"
        aria-label={t("membership.creditsSummary.planCredits")}
        value={percent}
        max={100}
      />
    </Tile>
  );
}

function WalletCreditsCard({
  wallet,
  action,
}: Required<Pick<MembershipOverview, "wallet">> & { action: ReactNode }) {
  const { t } = useTranslation("settings");
  // Turned into a number for the comparison below: "0.00" becomes 0 and hides the line about
  // reserved credits, and so does a text that isn't a number, since NaN > 0 is false.
  const reserved = Number(wallet.credits_frozen_precise);
  return (
    <Tile
      label={t("membership.creditsSummary.walletCredits")}
      value={formatCredits(wallet.available_credits_precise)}
      hint={
        reserved > 0 && t("membership.creditsSummary.walletReserved", { reserved: formatCredits(reserved) })
      }
    >
      {action}
    </Tile>
  );
}

interface TileProps {
  label: string;
  value: string;
  /**
   * Anything falsy leaves the line out, which lets callers write a condition in front of the text.
   */
  hint?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** One figure with its name, and what can be done about it. */
export function Tile({ label, value, hint, className, children }: TileProps) {
  // items-start keeps children at their own width, so a button isn't stretched across the tile.
  return (
    <div className={cx("flex flex-col items-start gap-1.5", className)}>
      <div className="text-sm text-muted">{label}</div>
      <div className="text-xl font-semibold tabular-nums">{value}</div>
      {hint && <div className="text-sm text-muted tabular-nums">{hint}</div>}
      {children}
    </div>
  );
}
