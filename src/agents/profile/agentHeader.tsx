/*
 * Renders an agent's header line: avatar, name, source badge, a button that starts a task and, for
 * those who may change the agent, renaming, a new avatar and deactivation. AgentHeader puts
 * NameEditor in the name's place while isRenaming is set, and one dialog state picks the open
 * dialog. NameEditor writes through useAgentStore, while deactivating goes to AgentApiService
 * first and then refreshes the store. Nothing here alters the agent prop, so new values appear
 * when the parent passes a new agent.
 */
import { Check, Moon, Pencil, SquarePen, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { NICKNAME_TOKEN } from "#protocol/api/agent.ts";
import { openTaskWith } from "#src/chat/sessions/openTaskWith.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import { AGENT_NAME_LENGTH, AgentApiService } from "#src/spaces/agentApi.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { toast } from "#src/ui/toast.tsx";
import { SourceBadge } from "../agentsSidebarList.tsx";
import { AvatarDialog } from "./avatarDialog.tsx";

/** Who the agent is, with what people do with it as a whole. */
export function AgentHeader({ agent, mayChange }: AgentCardProps) {
  const { t } = useTranslation("settings");
  const [isRenaming, setIsRenaming] = useState(false);
  // One value for both dialogs, so they can't be open together; undefined means that neither is.
  const [dialog, setDialog] = useState<"avatar" | "deactivate">();
  // ConfirmDialog calls this through onOpenChange, and whatever it passes is ignored: each
  // reported change closes. Opening happens through the menu entries alone.
  const close = () => setDialog(undefined);
  return (
    <header className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-2 pl-4">
      <AgentAvatar avatar={agent.avatar} size={28} />
      {isRenaming ? (
        <NameEditor agent={agent} onClose={() => setIsRenaming(false)} />
      ) : (
        <>
          <h2 className="min-w-0 text-lg font-semibold">
            <OverflowTooltipText text={agent.name} />
          </h2>
          {mayChange && (
            <IconButton
              size="small"
              label={t("myAgents.renameAction", "改名")}
              onClick={() => setIsRenaming(true)}
            >
              <Pencil size={14} />
            </IconButton>
          )}
          <Badge>
            <SourceBadge agent={agent} />
          </Badge>
        </>
      )}
      <span className="flex-1" />
      <Button
        variant="primary"
        size="small"
        icon={<SquarePen size={14} aria-hidden />}
        onClick={() => openTaskWith({ agent })}
      >
        {t("sidebar:primaryNav.newTask", "新建任务")}
      </Button>
      {mayChange && (
        <MoreMenu
          label={t("myAgents.workbench.moreActions", "更多操作")}
          entries={[
            {
              label: t("myAgents.editAvatarAction", "更换头像"),
              icon: <AgentAvatar avatar={agent.avatar} size={16} className="bg-transparent text-current" />,
              onSelect: () => setDialog("avatar"),
            },
            "separator",
            {
              label: t("myAgents.deactivateAction", "停用 AI 分身"),
              icon: <Moon />,
              danger: true,
              // each organisation keeps its own
              disabled: agent.is_default,
              onSelect: () => setDialog("deactivate"),
            },
          ]}
        />
      )}
      {dialog === "avatar" && <AvatarDialog agent={agent} onClose={close} />}
      <ConfirmDialog
        open={dialog === "deactivate"}
        onOpenChange={close}
        variant="destructive"
        title={t("myAgents.deactivateConfirmTitle", "停用这个 AI 分身？")}
        description={t("myAgents.deactivateConfirmDesc", { name: agent.name })}
        confirmText={t("myAgents.confirmDeactivate", "停用")}
        onConfirm={() => deactivate(agent)}
      >
        <p className="text-muted">{t("myAgents.deactivatePauses", "它的自动化会暂停，恢复后可重新开启。")}</p>
      </ConfirmDialog>
    </header>
  );

  // A function declaration is hoisted, so the JSX above can use it, and it still reads t from the
  // component.
  async function deactivate({ id, name, organization_id }: Agent) {
    try {
      await AgentApiService.deactivate(id);
      // The refresh has to follow the service call, or the store could read the agent as it was
      // before. The success toast waits for both.
      await useAgentStore.getState().refreshAgent(id, organization_id);
      toast.success(t("myAgents.deactivateSuccess", { name }));
    } catch (error) {
      toastFailure(error, t("myAgents.deactivateFailed", "停用失败，请重试"));
      // Thrown again after the toast so that the promise handed to ConfirmDialog rejects;
      // swallowed here, a failure would look to the dialog like a finished deactivation.
      throw error;
    }
  }
}

/** Says beside the name why it can't be taken, and keeps what was typed. */
function NameEditor({ agent, onClose }: { agent: Agent; onClose: () => void }) {
  const { t } = useTranslation("settings");
  // Read once, when the editor mounts. If the agent changes while somebody types, the typed text
  // stays; the next renaming mounts a new editor, which starts from the name of that moment.
  const [name, setName] = useState(agent.name);
  const [error, setError] = useState("");
  const [isSaving, setIsSaving] = useState(false);

  // Runs on Enter and on the check button. It ends in one of three ways: an error beside the
  // field, a close without a request, or a request that closes the editor when it succeeds.
  const saveAgentName = async () => {
    const next = name.trim();
    // The test comes after trimming, so a name of spaces alone counts as empty. The editor stays
    // open, and no request is sent.
    if (!next) return setError(t("myAgents.nameEmptyError", "名字不能为空"));
    // An unchanged name needs no request: with "Nova" stored, typing " Nova " trims to the same
    // text and just closes the editor.
    if (next === agent.name) return onClose();
    setIsSaving(true);
    // Clears the message of an earlier attempt, so that it doesn't stand beside the field while
    // the new one runs.
    setError("");
    try {
      // If this rejects, onClose is skipped, and the editor keeps the typed name for another try.
      await useAgentStore.getState().updateAgent(agent.id, { name: next });
      toast.success(t("myAgents.renameSuccess", "名字已更新"));
      onClose();
    } catch (failure) {
      // The reserved token gets a message of its own that names it. React escapes text already, so
      // i18next must not do it a second time, and skipOnVariables keeps i18next from reading
      // placeholder syntax inside the token's value. Other failures go through failureText with
      // the general text as fallback.
      setError(
        errorCodeOf(failure) === "AGENT_NAME_RESERVED_TOKEN"
          ? t("myAgents.nameReservedTokenError", {
              token: NICKNAME_TOKEN,
              interpolation: { escapeValue: false, skipOnVariables: true },
            })
          : failureText(failure, t("myAgents.renameFailed", "改名失败，请重试")),
      );
    } finally {
      // Runs after success and failure alike; without it a failed save would leave the input
      // disabled and the name could not be corrected.
      setIsSaving(false);
    }
  };
  return (
    <>
      <Input
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
        autoFocus
        aria-label={t("myAgents.nameInputLabel", "名字")}
        value={name}
        maxLength={AGENT_NAME_LENGTH}
        disabled={isSaving}
        invalid={Boolean(error)}
        boxClassName="max-w-80"
        onChange={({ target }) => setName(target.value)}
        onFocus={({ target }) => target.select()}
        onEnter={() => void saveAgentName()}
        onEscape={onClose}
      />
      <IconButton
        size="small"
        label={t("myAgents.confirmRename", "保存名字")}
        loading={isSaving}
        onClick={() => void saveAgentName()}
      >
        <Check size={14} />
      </IconButton>
      <IconButton size="small" label={t("myAgents.cancelRename", "取消改名")} onClick={onClose}>
        <X size={14} />
      </IconButton>
      <span role="alert" className="truncate text-sm text-danger">
        {error}
      </span>
    </>
  );
}
