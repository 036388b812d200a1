/*
 * Turns a pair of credit limits into one line of text, leaving out a limit that isn't set.
 */
import { useTranslation } from "react-i18next";
import { formatCredits } from "#src/services/figures.ts";
import type { Limits } from "./budgets.ts";

/** "300 credits a month · 50 credits a day" */
export function useLimitsText(): (limits: Limits) => string {
  const { t } = useTranslation("settings");
  return ({ monthly, daily }) => {
    const parts = [
      monthly && t("memberBudget.perMonth", "每月 {{credits}} credits", { credits: formatCredits(monthly) }),
      daily && t("memberBudget.perDay", "每天 {{credits}} credits", { credits: formatCredits(daily) }),
    ];
    // With neither limit set the join gives an empty text, which falls through to the wording for
    // unlimited.
    return parts.filter(Boolean).join(" · ") || t("memberBudget.unlimited");
  };
}
