/*
 * Renders one account with its state, its switch, its menu and the people who may write through
 * it, and opens the dialogs for editing, deleting and inviting. What is shown comes from the
 * account passed in and from the runtime statuses in the channel store, so an action changes the
 * row by going through that store and not by local state. Pairing and removing a person call the
 * server directly, and the accounts are read again afterwards. Two rights decide what is offered:
 * owning the account, and being allowed to end it, which admins are as well.
 */
import { Pencil, Trash2, UserPlus, X } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import {
  CHANNEL,
  type ChannelAccount,
  type ChannelPairing,
  type ChannelPerson,
} from "#protocol/api/channel.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { apiService } from "#src/services/api.ts";
import { Badge, type BadgeProps } from "#src/ui/badge.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { toastFailure } from "#src/ui/failureToast.ts";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { ChannelAccountDialog } from "./accountDialog.tsx";
import { PairingDialog } from "./pairingDialog.tsx";
import { useChannelStore } from "./useChannelStore.ts";

/** One account: whether it works, who answers there, and who may write. */
export function ChannelAccountRow({ account }: { account: ChannelAccount }) {
  const { t } = useTranslation("channel");
  const { id, name, handle, enabled, people, organization_id: organizationId } = account;
  const isOwn = useAuthStore((state) => state.user?.id) === account.owner_user_id;
  // The hook has to stand first: behind `isOwn ||` it would be skipped for owners, and React needs
  // the same hooks on each render.
  const mayEnd = useHasRole("admin") || isOwn;
  const [asks, setAsks] = useState<"edit" | "delete" | null>(null);
  // Holds the server's answer to an invitation; the pairing dialog is open as long as this isn't
  // null.
  const [pairing, setPairing] = useState<ChannelPairing | null>(null);
  const failed = t("changeFailed", "更改失败，请稍后重试");

  const turn = async (isOn: boolean) => {
    try {
      await useChannelStore.getState().updateAccount(id, { enabled: isOn });
      // Asks at once instead of leaving the badge to the next regular look. This call handles its
      // own failure, so a toast here means that the change itself failed.
      await useChannelStore.getState().fetchRuntimeStatuses(organizationId);
    } catch (error) {
      toastFailure(error, failed);
    }
  };
  const invite = async () => {
    try {
      setPairing(await apiService.call(CHANNEL.PAIR(id), { method: "POST" }));
    } catch (error) {
      toastFailure(error, failed);
    }
  };
  const putOut = async (person: ChannelPerson) => {
    try {
      await apiService.call(CHANNEL.REMOVE_PERSON(id, person.id), { method: "DELETE" });
      // The people are part of the account, so the accounts must be read again for the name to go.
      await useChannelStore.getState().fetchAccounts(organizationId);
    } catch (error) {
      toastFailure(error, failed);
    }
  };
  // The owner can switch both ways, an admin who isn't the owner only off. For such an admin and
  // an enabled account, `!(false || (true && true))` leaves the switch usable; once the account is
  // off it gives true and locks it.
  return (
    <li className="flex flex-col gap-2 px-4 py-3">
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2">
            <span className="truncate font-semibold">{name}</span>
            <Status account={account} />
          </div>
          <p className="truncate text-sm text-muted">
            @{handle} · {account.agent_name} · {account.workspace_name}
          </p>
        </div>
        <Switch
          aria-label={enabled ? t("disable", "停用") : t("enable", "启用")}
          checked={enabled}
          disabled={!(isOwn || (mayEnd && enabled))}
          onCheckedChange={(isOn) => void turn(isOn)}
        />
        {mayEnd && (
          <MoreMenu
            label={t("configureChannel", "设置 {{name}}", { name })}
            entries={[
              isOwn && { label: t("edit", "编辑"), icon: <Pencil />, onSelect: () => setAsks("edit") },
              "separator",
              {
                label: t("confirmDelete", "删除"),
                icon: <Trash2 />,
                danger: true,
                onSelect: () => setAsks("delete"),
              },
            ]}
          />
        )}
      </div>
      <div className="flex flex-wrap items-center gap-1.5">
        {people.map((person) => (
          <span
            key={person.id}
            className="flex h-6 items-center gap-1 rounded-control border border-line pr-0.5 pl-2 text-sm"
          >
            {person.name}
            {mayEnd && (
              <IconButton
                size="small"
                label={t("removePerson", "移除 {{name}}", { name: person.name })}
                onClick={() => void putOut(person)}
                className="size-5"
              >
                <X size={12} />
              </IconButton>
            )}
          </span>
        ))}
        {isOwn && (
          <Button size="small" icon={<UserPlus size={14} />} onClick={() => void invite()}>
            {t("invitePerson", "邀请")}
          </Button>
        )}
      </div>
      {pairing && (
        <PairingDialog
          pairing={pairing}
          onClose={() => {
            setPairing(null);
            // they may have come in meanwhile
            void useChannelStore.getState().fetchAccounts(organizationId);
          }}
        />
      )}
      {asks === "edit" && (
        <ChannelAccountDialog
          organizationId={organizationId}
          account={account}
          onClose={() => setAsks(null)}
        />
      )}
      {asks === "delete" && (
        <ConfirmDialog
          open
          onOpenChange={() => setAsks(null)}
          title={t("confirmDeleteTitle", "删除此账号？")}
          description={t("confirmDeleteMessage", "「{{name}}」将不再接收那里的消息。", { name })}
          confirmText={t("confirmDelete", "删除")}
          variant="destructive"
          onConfirm={async () => {
            try {
              await useChannelStore.getState().deleteAccount(id);
            } catch (error) {
              toastFailure(error, failed);
              // Passed on after the toast, so that ConfirmDialog gets a rejected promise and can
              // tell this from a finished deletion.
              throw error;
            }
          }}
        />
      )}
    </li>
  );
}

/**
 * Errors that have words of their own. The undefined in the type makes lookups allow for a code
 * that isn't listed here.
 */
const PROBLEMS: Record<string, TextKey | undefined> = {
  token_refused: "channel:problemTokenRefused",
  used_elsewhere: "channel:problemUsedElsewhere",
  unreachable: "channel:problemUnreachable",
};

function Status({ account: { channel, id, enabled } }: { account: ChannelAccount }) {
  const { t } = useTranslation("channel");
  const status = useChannelStore((state) => state.getStatusForAccount(channel, id));
  const problem = status?.last_error && PROBLEMS[status.last_error];
  // The first match wins. A disabled account shows as such whatever its last status says, and a
  // listed problem comes before `running`. An unlisted error falls through: with status `running`
  // the badge says running, and with no status yet it says connecting.
  const [tone, words]: [BadgeProps["tone"], string] = !enabled
    ? ["muted", t("disabled", "已停用")]
    : problem
      ? ["danger", t(problem)]
      : status?.status === "running"
        ? ["success", t("running", "运行中")]
        : ["muted", t("connecting", "正在连接…")];
  return <Badge tone={tone}>{words}</Badge>;
}
