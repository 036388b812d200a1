/*
 * Shows what a member has used this month against their limit, with a smaller second line about
 * the day or the policy. The cell is a button if the budget can be edited, and plain text
 * otherwise. A used-up budget turns red, gets a triangle and changes the offered action from
 * editing to raising.
 */
import { TriangleAlert } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { MemberBudgetUse } from "#protocol/api/billing.ts";
import { formatCredits } from "#src/services/figures.ts";
import { labelled } from "#src/services/phrases.ts";
import { cx } from "#src/ui/className.ts";
import { Tooltip } from "#src/ui/tooltip.tsx";
import { isUsedUp } from "./budgets.ts";

interface BudgetCellProps {
  name: string;
  budget: MemberBudgetUse;
  /** Opens the budget; missing for those who can't change it. */
  onEdit?: (() => void) | undefined;
}

/** "12 / 300": what a member has used this month, and how much they may. A press changes that. */
export function BudgetCell({ name, budget, onEdit }: BudgetCellProps) {
  const { t } = useTranslation("settings");
  const { is_exempt, monthly_used, monthly_limit, daily_used, daily_limit, policy_source } = budget;
  const isReached = isUsedUp(budget);
  // An exemption wins over a stored limit: an exempt member with a limit of 300 still reads as
  // unlimited.
  const limit = monthly_limit && !is_exempt ? formatCredits(monthly_limit) : t("memberBudget.unlimited");
  const month = `${formatWhole(monthly_used)} / ${limit}`;
  // Said only if the default policy really limits something. Without a monthly limit the daily one
  // decides.
  const isDefault = policy_source === "default" && !is_exempt && Boolean(monthly_limit ?? daily_limit);
  // Today's use appears only when a daily limit holds. The filter drops a false second part, so no
  // dot is left dangling.
  const remark = [
    daily_limit && !is_exempt
      ? `${t("memberBudget.today")} ${formatWhole(daily_used)} / ${formatCredits(daily_limit)}`
      : t("memberBudget.memberList.colUsed"),
    isDefault && t("memberBudget.policyDefault"),
  ]
    .filter(Boolean)
    .join(" · ");
  const content = (
    <>
      <span
        className={cx(
          "flex items-center justify-end gap-1 tabular-nums",
          isReached && "font-semibold text-danger",
        )}
      >
        {month}
        {isReached && <TriangleAlert size={13} aria-hidden />}
      </span>
      <span
        title={remark}
        className="hidden max-w-56 truncate text-sm text-muted tabular-nums @min-[40rem]:block"
      >
        {remark}
      </span>
    </>
  );
  // Exempt members get no button even when onEdit is given.
  if (!onEdit || is_exempt) return <div className="px-2 text-right">{content}</div>;
  const action = isReached ? t("memberBudget.memberList.raise") : t("memberBudget.memberList.edit");
  return (
    <Tooltip content={action}>
      <button
        type="button"
        aria-label={labelled(name, `${action} (${month})`)}
        onClick={onEdit}
        className="rounded-control px-2 py-0.5 text-right hover:bg-selected focus-visible:outline-2 focus-visible:outline-ring"
      >
        {content}
      </button>
    </Tooltip>
  );
}

/**
 * Rounds what was used to whole credits: "12.4" becomes 12 and "12.5" becomes 13. Limits are
 * formatted without this rounding.
 */
const formatWhole = (credits: string) => formatCredits(Math.round(Number(credits)));
