/*
 * Lets a person pick one of the preset signs as an agent's avatar. The choice stays in the
 * dialog's state until it is confirmed; save then writes it through useAgentStore. The parent
 * mounts the dialog to open it and unmounts it in onClose.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { AGENT_SIGNS, type AgentSign, AgentAvatar, avatarOfSign, signOf } from "#src/spaces/agentAvatar.tsx";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { toastFailure } from "#src/ui/failureToast.ts";
import { cx } from "#src/ui/className.ts";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toast } from "#src/ui/toast.tsx";

/**
 * Object.keys is typed as string[], hence the cast. The key order of AGENT_SIGNS is the order in
 * the grid, six to a row.
 */
const SIGNS = Object.keys(AGENT_SIGNS) as AgentSign[];

export function AvatarDialog({ agent, onClose }: { agent: Agent; onClose: () => void }) {
  const { t } = useTranslation(["settings", "common"]);
  // Worked out on the first render alone, so an avatar changed elsewhere doesn't move the
  // selection while the dialog is open.
  const [sign, setSign] = useState(() => signOf(agent.avatar));
  const save = async () => {
    try {
      await useAgentStore.getState().updateAgent(agent.id, { avatar: avatarOfSign(sign) });
      toast.success(t("myAgents.avatarSaveSuccess", "头像已保存"));
    } catch (error) {
      toastFailure(error, t("myAgents.avatarSaveFailed", "头像保存失败，请重试"));
      // The toast tells the person; the rethrow lets ConfirmDialog see that the save failed.
      throw error;
    }
  };
  return (
    <ConfirmDialog
      open
      onOpenChange={onClose}
      title={t("myAgents.editAvatarTitle", "更换头像")}
      confirmText={t("myAgents.avatarSaveAction", "保存头像")}
      onConfirm={save}
    >
      <div
        role="group"
        aria-label={t("myAgents.avatarLabel", "选择头像")}
        className="grid grid-cols-6 justify-items-center gap-2"
      >
        {SIGNS.map((one) => (
          <button
            key={one}
            type="button"
            aria-pressed={one === sign}
            aria-label={t(`common:agentAvatarPresets.${one}`)}
            title={t(`common:agentAvatarPresets.${one}`)}
            onClick={() => setSign(one)}
            className={cx(
              "rounded-full border-2 p-0.5 focus-visible:outline-2 focus-visible:outline-ring",
              one === sign ? "border-foreground" : "border-transparent hover:border-line-strong",
            )}
          >
            <AgentAvatar avatar={avatarOfSign(one)} size={40} />
          </button>
        ))}
      </div>
    </ConfirmDialog>
  );
}
