/*
 * Renders one dropdown that holds two settings: the agent's way of working and how much it does
 * without approval. Both lists share a single select, whose handler tells a pick's kind by looking
 * it up among the agent modes. The approval mode on display is the chosen one after the
 * workspace's limits have been applied, so chosen and effective mode can differ. On a remote
 * viewer the approval group is cut from the options and the agent mode alone is shown. Picking
 * full access changes nothing yet; it opens a dialog, and confirming there applies it.
 */
import {
  ListChecks,
  MessageCircleQuestionMark,
  Play,
  Shield,
  ShieldAlert,
  ShieldOff,
  Users,
} from "lucide-react";
import { type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  AGENT_MODES,
  type AgentMode,
  APPROVAL_MODES,
  type ApprovalMode,
} from "#protocol/agent/operations.ts";
import { useIsFreedThere } from "#src/chat/runtime/agentMode.ts";
import { chooseApprovalMode, effectiveMode, useApprovalLimits } from "#src/chat/runtime/approvalLimits.ts";
import { chosenMode, useApprovalModeStore } from "#src/chat/runtime/useApprovalModeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { FullAccessDialog } from "#src/chat/view/fullAccessDialog.tsx";
import { labelled } from "#src/services/phrases.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { ComboboxSelect } from "#src/ui/combobox.tsx";
import { Spoken } from "#src/ui/spoken.tsx";
import { chooseAgentMode, offeredModes, useAgentMode, useAgentModeKey } from "./agentMode.tsx";

/**
 * A full Record, so an approval mode added to the protocol fails the type check here until it has
 * an icon.
 */
const ICONS: Record<ApprovalMode, ReactNode> = {
  always_ask: <Shield size={14} aria-hidden />,
  auto: <ShieldAlert size={14} aria-hidden className="text-warning" />,
  full_access: <ShieldOff size={14} aria-hidden className="text-danger" />,
};

/**
 * Partial, unlike the icons above: an agent mode without an entry still compiles and is listed
 * with no icon.
 */
const MODE_ICONS: Partial<Record<AgentMode, ReactNode>> = {
  ask: <MessageCircleQuestionMark size={14} aria-hidden />,
  plan: <ListChecks size={14} aria-hidden />,
  agent: <Play size={14} aria-hidden />,
  group: <Users size={14} aria-hidden />,
};

export interface PermissionModeMenuProps {
  scopeKey: string;
  /**
   * Used as the workspace as long as the session is absent, not loaded or has no workspace id of
   * its own.
   */
  spaceId: string;
  /** The conversation whose mode it is; null for a new task. */
  sessionId: string | null;
}

/**
 * What the agent may do here at all, and how much of it without asking. What it shows is what holds, not only what was
 * chosen: for who only asks or plans, that nothing is changed.
 */
export function PermissionModeMenu({ scopeKey, spaceId, sessionId }: PermissionModeMenuProps) {
  const { t } = useTranslation("chat");
  // `||` rather than `??`, because a null session id, an unknown session and an empty workspace id
  // should all end at spaceId.
  const workspaceId = useChatStore(
    (state) => (sessionId && state.getSessionById(sessionId)?.workspace_id) || spaceId,
  );
  const limits = useApprovalLimits(workspaceId);
  // Kept beside the effective mode for the select handler. If full_access is chosen but always_ask
  // is in force, pressing always_ask equals `mode` but not `chosen`, so it is still applied.
  const chosen = useApprovalModeStore((state) => chosenMode(state, sessionId));
  const mode = effectiveMode(chosen, limits);
  // how much an agent does without asking is chosen on the device on which it works
  const { isRemoteViewer: isElsewhere } = useRemoteViewerState(workspaceId);
  const place = { scopeKey, sessionId };
  const agentMode = useAgentMode(place);
  useAgentModeKey(place);
  const agents = useAgentStore((state) => state.agents);
  // Whether the full access dialog is open. The mode stays as it is while the question stands.
  const [isAsking, setIsAsking] = useState(false);

  const apply = (next: ApprovalMode) => chooseApprovalMode(next, { workspaceId, sessionId }, mode);
  const nameOf = (one: ApprovalMode) => t(`permissionMode.${one}.name`);
  // A test for one agent mode. It disables options in the first group, and on a remote viewer a
  // single hit is enough to show the footer's hint.
  const isFreedThere = useIsFreedThere(sessionId);
  // Approval matters just for modes that act. With agent mode `ask` and approval `full_access`
  // this is false, so the select's value and its label come from `ask`.
  const isFreeToAct = (agentMode === "agent" || agentMode === "group") && !isElsewhere;
  const shown = isFreeToAct ? nameOf(mode) : t(`agentMode.${agentMode}.name`);

  return (
    <>
      <Spoken words={t(`agentMode.${agentMode}.name`)} />
      <ComboboxSelect
        variant="quiet"
        size="small"
        value={isFreeToAct ? mode : agentMode}
        options={[
          {
            heading: t("agentMode.heading", "模式"),
            options: offeredModes(agents).map((one) => ({
              value: one,
              label: t(`agentMode.${one}.name`),
              icon: MODE_ICONS[one],
              description: t(`agentMode.${one}.description`),
              disabled: isFreedThere(one),
              isChosen: one === agentMode,
            })),
          },
          {
            heading: t("permissionMode.heading", "权限"),
            options: APPROVAL_MODES.map((one) => ({
              value: one,
              label: nameOf(one),
              icon: ICONS[one],
              description: t(`permissionMode.${one}.description`),
              disabled: !limits.isFree && one !== "always_ask",
              isChosen: one === mode,
            })),
          },
        ].slice(0, isElsewhere ? 1 : undefined)}
        onSelect={(next: AgentMode | ApprovalMode) => {
          // Agent modes leave here, so what follows deals with approval modes alone. This needs
          // the two lists to share no value: a shared one would be taken for an agent mode.
          if (isAgentMode(next)) return void chooseAgentMode(place, next);
          // a freer choice that a limit holds back is taken back by the same press
          if (next === mode && next === chosen) return;
          if (next === "full_access") setIsAsking(true);
          else void apply(next);
        }}
        className="@max-[360px]/composer:[&>span]:hidden"
        aria-label={labelled(t("input.permissionSettings", "管理 Agent 权限"), shown)}
        searchPlaceholder={t("input.permissionSettings", "管理 Agent 权限")}
        searchFrom={Infinity}
        popoverWidth={380}
        popoverSide="top"
        footer={
          isElsewhere
            ? AGENT_MODES.some(isFreedThere) && (
                <Hint>{t("agentMode.freedThere", "更宽松的模式只能在 Agent 工作的设备上选择")}</Hint>
              )
            : !limits.isFree && (
                <Hint>{t("permissionMode.lockedByOrganization", "你的组织要求 Agent 每次都先询问")}</Hint>
              )
        }
      />
      <FullAccessDialog
        limit={limits.grant}
        open={isAsking}
        onOpenChange={setIsAsking}
        onConfirm={() => apply("full_access")}
      />
    </>
  );
}

const Hint = ({ children }: { children: string }) => (
  <p className="px-2 py-1 text-sm text-muted">{children}</p>
);

/**
 * Narrows both ways: where it answers false, the type checker knows the choice as an ApprovalMode,
 * which `apply` needs.
 */
const isAgentMode = (choice: AgentMode | ApprovalMode): choice is AgentMode =>
  AGENT_MODES.some((mode) => mode === choice);
