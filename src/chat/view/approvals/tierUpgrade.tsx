import { ShieldAlert, ShieldOff } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ApprovalMode } from "#protocol/agent/operations.ts";
import { chooseApprovalMode, effectiveMode, useApprovalLimits } from "#src/chat/runtime/approvalLimits.ts";
import { chosenMode, stricter, useApprovalModeStore } from "#src/chat/runtime/useApprovalModeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { FullAccessDialog } from "../fullAccessDialog.tsx";

/** The next mode that asks less. */
const TARGETS: Partial<Record<ApprovalMode, "auto" | "full_access">> = {
  always_ask: "auto",
  auto: "full_access",
};

export interface ApprovalTierUpgradeButtonProps {
  sessionId: string;
  /** “Allow all” stands beside it, which some languages say in the same words as full access. */
  isBesideAllowAll: boolean;
  disabled: boolean;
  /** Whether a press can be meant; false right after the question came up. */
  isMeant: () => boolean;
  /** Allows what waits. */
  onAllow: () => void;
}

/** Lets the agent do what waits, and ask less from now on; for whoever has been asked often enough. */
export function ApprovalTierUpgradeButton({
  sessionId,
  isBesideAllowAll,
  disabled,
  isMeant,
  onAllow,
}: ApprovalTierUpgradeButtonProps) {
  const { t } = useTranslation(["chat", "space"]);
  const workspaceId = useChatStore((state) => state.getSessionById(sessionId)?.workspace_id);
  const limits = useApprovalLimits(workspaceId);
  const mode = useApprovalModeStore((state) => effectiveMode(chosenMode(state, sessionId), limits));
  const [isAsking, setAsking] = useState(false);
  const target = TARGETS[mode];
  // where the organization wants to be asked, nobody can change that here
  if (!workspaceId || !target || !limits.isFree || (target === "full_access" && isBesideAllowAll))
    return null;
  const isFull = target === "full_access";
  // the workspace allows as much from then on
  const isLimited = stricter(target, limits.grant) !== target;
  const Icon = isFull ? ShieldOff : ShieldAlert;
  const upgrade = () => {
    // first: what the new mode lets through by itself would else be answered twice
    onAllow();
    return chooseApprovalMode(target, { workspaceId, sessionId }, mode);
  };
  return (
    <>
      <Button
        variant="ghost"
        className="first:-ml-3"
        title={t("approval.upgradeHint", "升级本对话的审批策略并允许这批操作")}
        icon={<Icon size={14} aria-hidden className={isFull ? "text-danger" : "text-warning"} />}
        disabled={disabled}
        onClick={() => isMeant() && (isFull || isLimited ? setAsking(true) : void upgrade())}
      >
        {isFull ? t("approval.upgradeToFullAccess", "全部允许") : t("approval.upgradeToAuto", "自动通过")}
      </Button>
      {isFull ? (
        <FullAccessDialog limit={limits.grant} open={isAsking} onOpenChange={setAsking} onConfirm={upgrade} />
      ) : (
        <ConfirmDialog
          variant="destructive"
          title={t("space:security.approvalGrantConfirmTitle", {
            tier: t(`space:security.approvalGrant.${target}.name`),
          })}
          description={t("space:security.approvalGrantConfirmBodyAuto")}
          confirmText={t("permissionMode.auto.name")}
          restoreFocusOnClose
          open={isAsking}
          onOpenChange={setAsking}
          onConfirm={upgrade}
        />
      )}
    </>
  );
}
