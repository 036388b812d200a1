/*
 * Shows one form for two jobs: with an account it edits that account, without one it connects a
 * new Telegram bot. The agents and workspaces to choose from come out of shared stores, narrowed
 * to the organisation, while what is typed stays in local state until the form is submitted.
 * Submitting goes through the channel store, which also updates the list of accounts. Success
 * closes the dialog, and failure leaves it open with the reason and the typed values.
 */
import { type FormEvent, useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import type { ChannelAccount } from "#protocol/api/channel.ts";
import { failureText } from "#src/services/failureText.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { entryWorkspace } from "#src/spaces/useSpaceListStore.ts";
import { useSpaceStore, workspacesOf } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Select } from "#src/ui/select.tsx";
import { useChannelStore } from "./useChannelStore.ts";

interface ChannelAccountDialogProps {
  organizationId: string;
  /** The account to change; without one, a new one is connected. */
  account?: ChannelAccount;
  onClose: () => void;
}

/** Connects a bot, or changes who answers there. */
export function ChannelAccountDialog({ organizationId, account, onClose }: ChannelAccountDialogProps) {
  const { t } = useTranslation("channel");
  const agents = agentsOf(
    organizationId,
    useAgentStore((state) => state.agents),
  );
  const spaces = useSpaceStore((state) => state.spaces);
  const workspaces = workspacesOf(spaces, organizationId);
  useEffect(() => {
    // those that the window knows already can be chosen in any case
    void useAgentStore
      .getState()
      .loadAgents(organizationId)
      .catch(() => undefined);
  }, [organizationId]);
  // The account is read only when the dialog mounts; a later change to it doesn't reach the
  // fields.
  const [name, setName] = useState(account?.name ?? "");
  // Starts empty for an existing account too, where empty means that the token isn't changed.
  const [token, setToken] = useState("");
  // The default holds while nothing is chosen. If the agent list is empty at first and then loads
  // with `a1` in front, agentId goes from undefined to `a1` without any call to setAgentId.
  const [agentId = agents[0]?.id, setAgentId] = useState(account?.agent_id);
  const [workspaceId = entryWorkspace(spaces, organizationId)?.id, setWorkspaceId] = useState(
    account?.workspace_id,
  );
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState("");
  // A new account needs a token, and an existing one a name; blanks don't count. Editing with the
  // name `Help` and no token is complete, connecting with no token isn't.
  const isComplete = Boolean(agentId && workspaceId && (account ? name.trim() : token.trim()));

  const save = async (event: FormEvent) => {
    event.preventDefault();
    // Checking both ids again narrows them to strings for the request, and isBusy drops a second
    // submit during the first.
    if (!agentId || !workspaceId || !isComplete || isBusy) return;
    setBusy(true);
    setError("");
    const place = { agent_id: agentId, workspace_id: workspaceId };
    const given = token.trim();
    const { createAccount, updateAccount } = useChannelStore.getState();
    try {
      // An empty token is left out of the changes altogether: spreading an empty string adds no
      // key, so the request doesn't carry a blank token.
      if (account)
        await updateAccount(account.id, { ...place, name: name.trim(), ...(given && { token: given }) });
      else
        await createAccount({ ...place, organization_id: organizationId, channel: "telegram", token: given });
      onClose();
    } catch (failure) {
      setError(failureText(failure, t("addChannelFailed", "添加账号失败，请稍后重试")));
      // Only a failure frees the form. After a success it stays busy, since onClose is what takes
      // it away.
      setBusy(false);
    }
  };
  // Open for as long as it is mounted. Requests to close are ignored while saving, so that a
  // failure still has a place to show.
  return (
    <Dialog open onOpenChange={() => !isBusy && onClose()}>
      <DialogContent className="max-w-[440px]" aria-describedby={undefined}>
        <form onSubmit={(event) => void save(event)} className="flex flex-col gap-4">
          <DialogHeader>
            <DialogTitle>
              {account ? t("editChannel", "编辑账号") : t("telegramBotDesc", "连接 Telegram 机器人")}
            </DialogTitle>
          </DialogHeader>
          {account && (
            <Field label={t("displayName", "名称")}>
              <Input value={name} maxLength={100} onChange={({ target }) => setName(target.value)} />
            </Field>
          )}
          <Field
            label={t("botTokenLabel", "Bot Token")}
            hint={
              account
                ? t("botTokenKept", "留空则继续使用当前的 Token")
                : t("botTokenHelp", "在聊天平台的机器人设置中可以找到")
            }
          >
            <Input
              type="password"
              autoComplete="off"
              value={token}
              placeholder={t("botTokenPlaceholder", "粘贴 Bot Token")}
              onChange={({ target }) => setToken(target.value)}
            />
          </Field>
          <Field label={t("answeringAgent", "由哪个 Agent 回复")}>
            <Select
              value={agentId}
              onValueChange={setAgentId}
              options={agents.map(({ id, name: label }) => ({ value: id, label }))}
            />
          </Field>
          <Field
            label={t("linkedSpace", "由哪个工作空间回复")}
            hint={t("linkedSpaceAsks", "Agent 在这里工作。读取文件或执行其他操作前，都会先征求你的同意。")}
          >
            <Select
              value={workspaceId}
              onValueChange={setWorkspaceId}
              placeholder={t("selectSpace", "选择工作空间")}
              options={workspaces.map(({ id, name: label }) => ({ value: id, label }))}
            />
          </Field>
          {error && <StatusNotice tone="danger" description={error} />}
          <DialogFooter>
            <Button disabled={isBusy} onClick={onClose}>
              {t("cancel", "取消")}
            </Button>
            <Button type="submit" variant="primary" disabled={!isComplete} loading={isBusy}>
              {account ? t("save", "保存") : t("add", "添加")}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
