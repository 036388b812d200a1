/*
 * Shows the limits that hold for everybody in a card and lets the owner open the dialog that
 * changes them.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#src/ui/button.tsx";
import { Card } from "#src/ui/page.tsx";
import { CommonBudgetDialog } from "./budgetDialogs.tsx";
import type { CommonBudget } from "./budgets.ts";
import { useLimitsText } from "./limitsText.ts";

interface CommonBudgetCardProps {
  organizationId: string;
  common: CommonBudget;
  /**
   * Decides only whether the edit button is there; the limits are shown either way.
   */
  isOwner: boolean;
}

/**
 * Says above the members how much each of them may use. It holds for admins, too, so that only the owner changes it.
 */
export function CommonBudgetCard({ organizationId, common, isOwner }: CommonBudgetCardProps) {
  const { t } = useTranslation("settings");
  const limitsText = useLimitsText();
  // The dialog is mounted only while this is true. Each opening therefore starts from the current
  // common budget and not from edits that were given up earlier.
  const [isEditing, setIsEditing] = useState(false);
  return (
    <Card className="flex items-center gap-4 px-4 py-2.5">
      <div className="min-w-0 flex-1">
        <h3 className="font-semibold">{t("memberBudget.everybody")}</h3>
        <p className="text-sm text-muted tabular-nums">{limitsText(common.limits)}</p>
      </div>
      {isOwner && <Button onClick={() => setIsEditing(true)}>{t("memberBudget.memberList.edit")}</Button>}
      {isEditing && (
        <CommonBudgetDialog
          organizationId={organizationId}
          common={common}
          onClose={() => setIsEditing(false)}
        />
      )}
    </Card>
  );
}
