/*
 * Shows a warning with the moment from which work can go on, when the billing store holds a limit
 * and the model of the next turn counts against it.
 */
import { useTranslation } from "react-i18next";
import { useBillingStore } from "#src/chat/runtime/useBillingStore.ts";
import { useSettingsPage } from "#src/chat/view/settingsPages.ts";
import { getCurrentLanguage } from "#src/services/i18n.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { formatMoment } from "#src/ui/times.ts";
import { useTurnModel, type WritingPlace } from "./turnModel.ts";

/**
 * Tells of a used-up budget before anybody types for nothing. Their own keys, and models on this computer, have none.
 */
export function BudgetNotice(place: WritingPlace) {
  const { t } = useTranslation("chat");
  const limit = useBillingStore((state) => state.memberLimit);
  const { model } = useTurnModel(place);
  const openUsage = useSettingsPage("usage");
  // Stands below all hooks, so their order holds when it returns early. Without a limit or a known
  // model there is nothing to tell.
  if (!limit || !model || model.provider_scope === "user") return null;
  // Both halves count: an organisation's model that is not local still brings up the notice.
  if (model.provider_scope === "organization" && model.is_local) return null;
  return (
    <StatusNotice
      tone="warning"
      title={t("budget.usedUp", "你的预算已用完，{{time}} 起可以继续", {
        time: formatMoment(limit.until, getCurrentLanguage()),
      })}
      description={t(
        "budget.whatHelps",
        "管理员可以提高上限。用你自己的 API Key 或这台电脑上的模型，现在就能继续。",
      )}
      actions={
        openUsage && (
          <Button size="small" onClick={openUsage}>
            {t("common:billing.viewUsage")}
          </Button>
        )
      }
    />
  );
}
