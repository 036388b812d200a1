/*
 * Shows how freely agents may work in a space at most, and the approval answers that the desktop
 * host keeps for it. A pick in the radio group goes through choose: a mode at least as strict as
 * the grant is stored at once, a freer one waits in asked until the dialog is confirmed. Both ways
 * end in persistGrant, which writes the workspace's grant before the conversation's mode. The kept
 * answers are a query of their own, fetched again after one is taken back.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { APPROVAL_MODES, type ApprovalMode } from "#protocol/agent/operations.ts";
import type { KeptAnswer } from "#protocol/host/desktop.ts";
import { norvane } from "#src/bridge/host.ts";
import { setWorkspaceGrant, useApprovalLimits } from "#src/chat/runtime/approvalLimits.ts";
import { setConversationApprovalMode, stricter } from "#src/chat/runtime/useApprovalModeStore.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { formatDay } from "#src/ui/times.ts";
import type { SectionProps } from "./agentSettingsSheet.tsx";

/** How freely agents may work here at most, and what the person has allowed for good. */
export function SecuritySection(props: SectionProps) {
  const { isRemoteViewer } = useRemoteViewerState(props.space.id);
  return (
    <>
      <ApprovalGrantSection {...props} />
      {/* they lie on the device on which agents work */}
      {!isRemoteViewer && <KeptAnswers workspaceId={props.space.id} />}
    </>
  );
}

/**
 * While isFree is false, the group shows always_ask whatever grant is stored, and the other modes
 * can't be picked.
 */
function ApprovalGrantSection({ space, canEdit }: SectionProps) {
  const { t } = useTranslation(["space", "chat"]);
  const sessionId = useAgentSettingsSheetStore((state) => state.sessionId);
  const { grant, isFree } = useApprovalLimits(space.id);
  // The freer mode that waits for a yes; undefined keeps the dialog closed.
  const [asked, setAsked] = useState<ApprovalMode>();
  const nameOf = (mode: ApprovalMode) => t(`security.approvalGrant.${mode}.name`);

  // Tells of a failure itself and then throws it again, so that a caller awaiting the promise
  // doesn't take it for success.
  const persistGrant = async (next: ApprovalMode) => {
    try {
      // Awaited first: if the workspace refuses the grant, the conversation keeps its mode.
      await setWorkspaceGrant(space.id, next);
      // the conversation from which the person came shall do as much from now on
      if (sessionId && stricter(next, grant) === grant) await setConversationApprovalMode(sessionId, next);
    } catch (error) {
      toastFailure(error, t("errors.updateFailed", "更新失败"));
      throw error;
    }
  };
  const choose = (next: ApprovalMode) => {
    // From full_access to always_ask the stricter one is next, so it is saved without asking; the
    // other way round it is grant, so the dialog opens. The empty catch is enough because
    // persistGrant has already shown the toast.
    if (stricter(next, grant) === next) void persistGrant(next).catch(() => undefined);
    else setAsked(next);
  };
  // The dialog's text depends on sessionId because confirming then also changes that
  // conversation's mode, not just the ceiling.
  return (
    <section className="flex flex-col gap-2">
      <p className="text-sm text-muted">
        {t("security.ceilingHint", "Agent 在这里最多可以自主到什么程度。每个对话可以更严格。")}
      </p>
      <RadioGroup
        look="rows"
        aria-label={t("tabs.agentSecurity", "授权策略")}
        value={isFree ? grant : "always_ask"}
        disabled={!canEdit}
        onValueChange={choose}
        options={APPROVAL_MODES.map((mode) => ({
          value: mode,
          label: nameOf(mode),
          description: t(`chat:permissionMode.${mode}.description`),
          disabled: !isFree && mode !== "always_ask",
        }))}
      />
      {!isFree && (
        <p className="text-sm text-muted">
          {t("security.approvalGrantOrgLocked", "组织未开放宽松审批，请联系组织所有者在组织设置中开启")}
        </p>
      )}
      <ConfirmDialog
        open={asked !== undefined}
        onOpenChange={() => setAsked(undefined)}
        variant={asked === "full_access" ? "destructive" : "default"}
        title={t("security.approvalGrantConfirmTitle", { tier: asked && nameOf(asked) })}
        description={
          !sessionId
            ? t("security.ceilingConfirm", "这里的对话之后可以选择到这个程度。你可以随时在此处收回。")
            : asked === "full_access"
              ? t("security.approvalGrantConfirmBodyFullAccess")
              : t("security.approvalGrantConfirmBodyAuto")
        }
        confirmText={t("security.allow", "允许")}
        onConfirm={() => asked && persistGrant(asked)}
      />
    </section>
  );
}

function KeptAnswers({ workspaceId }: { workspaceId: string }) {
  const { t, i18n } = useTranslation("space");
  const { data: answers = [], refetch } = useQuery({
    queryKey: ["kept-answers", workspaceId],
    // Without the host or this method of it the chain gives undefined, which React Query doesn't
    // accept as data; hence the empty list.
    queryFn: async () => (await norvane()?.agentSecurity?.listAnswers?.(workspaceId)) ?? [],
    staleTime: 0,
  });
  const forget = async ({ key }: KeptAnswer) => {
    try {
      await norvane()?.agentSecurity?.forgetAnswer?.(workspaceId, key);
    } catch (error) {
      toastFailure(error, t("errors.updateFailed", "更新失败"));
    }
    // Runs after a failure too, so that the list shows what the host really holds.
    await refetch();
  };
  // Parts that don't apply are falsy and drop out before joining: an allowed answer without a date
  // shows just its kind, with no stray dot.
  return (
    <ListCard title={t("security.answersTitle", "始终允许或拒绝的操作")}>
      {answers.length === 0 && (
        <li className="px-4 py-3 text-muted">
          {t("security.answersEmpty", "你在审批时选择“始终”的内容会显示在这里。")}
        </li>
      )}
      {answers.map((answer) => (
        <li key={answer.key} className="flex items-center gap-3 py-2 pr-3 pl-4">
          <div className="min-w-0 flex-1">
            <OverflowTooltipText text={answer.subject} className="font-mono text-sm" />
            <div className="truncate text-sm text-muted">
              {[
                t(`security.answerKind.${answer.kind}`),
                !answer.isAllowed && t("security.answerRefused", "已拒绝"),
                answer.createdAt && formatDay(answer.createdAt, i18n.language),
              ]
                .filter(Boolean)
                .join(" · ")}
            </div>
          </div>
          <Button size="small" onClick={() => void forget(answer)}>
            {t("security.takeBack", "收回")}
          </Button>
        </li>
      ))}
    </ListCard>
  );
}
