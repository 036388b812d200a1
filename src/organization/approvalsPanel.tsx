/*
 * Shows one switch for the selected organization and saves it through the organization store. The
 * displayed state comes from the store and not from local state, so the switch moves when the
 * store's organization changes. Local state only tracks the open confirmation and a save under
 * way.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type Organization, useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { invalidateAgentConfigCache } from "#src/bridge/agentEngine.ts";
import { failureText } from "#src/services/failureText.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Card, Page } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { toast } from "#src/ui/toast.tsx";
import { mayManageMembers } from "./members/rights.ts";

/** The settings section that says how far members may let their agents go without asking. */
export default function OrganizationApprovalsPanel() {
  const { t } = useTranslation("settings");
  // May be empty, and then the page has no card. The card is keyed by the organization's id, so a
  // confirmation left open for one organization doesn't carry over to the next.
  const organization = useOrganizationStore((state) => state.selectedOrganization);
  return (
    <Page
      title={t("sections.approvals", "审批")}
      subtitle={t("approvals.subtitle", "Agent 在执行操作前何时需要询问。")}
    >
      {organization && <OrganizationMemberYoloSetting key={organization.id} organization={organization} />}
    </Page>
  );
}

function OrganizationMemberYoloSetting({ organization }: { organization: Organization }) {
  const { t } = useTranslation(["organization", "settings"]);
  const mayChange = useOrganizationStore((state) => mayManageMembers(state.currentUserRole));
  const [isAsking, setIsAsking] = useState(false);
  const [isSaving, setIsSaving] = useState(false);
  const title = t("yolo.allowMemberLabel");
  // Only a stored true counts as on; missing settings or a missing entry read as off.
  const isOn = organization.settings?.["allow_member_yolo"] === true;

  const save = async (allow_member_yolo: boolean) => {
    setIsSaving(true);
    try {
      await useOrganizationStore
        .getState()
        .updateOrganization(organization.id, { settings: { allow_member_yolo } });
      // Reached only once the update has gone through, so a refused change leaves the cached agent
      // configuration as it was.
      await invalidateAgentConfigCache();
      toast.success(t("settings:settings.actions.saved", "设置已保存"));
    } catch (error) {
      toast.error(failureText(error, t("settings:settings.errors.updateFailed", "设置保存失败")));
    }
    // The catch above swallows the error, so this line runs after success and failure alike and
    // unlocks the switch.
    setIsSaving(false);
  };
  // Turning on goes through the confirmation first, while turning off saves at once. Cancelling
  // needs no undoing, as nothing has been changed by then.
  return (
    <Card className="flex items-center gap-6 px-4 py-3">
      <div className="min-w-0 flex-1">
        <div className="font-semibold">{title}</div>
        <div className="text-sm text-muted">
          <p>{t("yolo.allowMemberHint")}</p>
          {!mayChange && <p>{t("yolo.ownerOnlyHint")}</p>}
        </div>
      </div>
      <span className="shrink-0 text-sm text-muted">
        {isOn
          ? t("settings:organizationServices.yolo.enabled", "已开放")
          : t("settings:organizationServices.yolo.disabled", "未开放")}
      </span>
      <Switch
        aria-label={title}
        checked={isOn}
        disabled={!mayChange || isSaving}
        onCheckedChange={(next) => (next ? setIsAsking(true) : void save(false))}
      />
      <ConfirmDialog
        open={isAsking}
        onOpenChange={setIsAsking}
        variant="destructive"
        restoreFocusOnClose
        title={t("yolo.confirmTitle")}
        description={t("yolo.confirmBody")}
        confirmText={t("yolo.confirm", "开放")}
        onConfirm={() => save(true)}
      />
    </Card>
  );
}
