/*
 * Lists the effective organisation's accounts and lets people connect another. Mounting reads
 * accounts and statuses into the channel store, and a timer keeps reading the statuses for as long
 * as the panel is shown; the rows take their status from that store. The timer leaves the accounts
 * themselves alone.
 */
import { MessageCircle, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card, ListCard, Page } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { ChannelAccountDialog } from "./accountDialog.tsx";
import { ChannelAccountRow } from "./accountRow.tsx";
import { useChannelStore } from "./useChannelStore.ts";

/** How long somebody who has just switched one on waits for the next look at it. */
const LOOK_MS = 3_000;

/** The settings with the organisation's accounts on chat platforms. */
export default function ChannelsPanel() {
  const organizationId = useOrganizationStore((state) => state.getEffectiveOrganizationId());
  // The key mounts a fresh panel for another organisation, which closes an open dialog and starts
  // the reading anew. Without an organisation nothing is rendered.
  return organizationId && <Channels key={organizationId} organizationId={organizationId} />;
}

function Channels({ organizationId }: { organizationId: string }) {
  const { t } = useTranslation("channel");
  const { accounts: known, loading, error, fetchAccounts } = useChannelStore();
  const [isAdding, setAdding] = useState(false);
  useEffect(() => {
    const { fetchRuntimeStatuses } = useChannelStore.getState();
    void fetchAccounts(organizationId);
    void fetchRuntimeStatuses(organizationId);
    // If an answer takes longer than the interval, the next look makes it outdated, and the store
    // drops it.
    const timer = setInterval(() => void fetchRuntimeStatuses(organizationId), LOOK_MS);
    // Without this the looks would go on after the settings are closed.
    return () => clearInterval(timer);
  }, [organizationId, fetchAccounts]);
  // those of another one stay until these have come
  const accounts = known.filter((account) => account.organization_id === organizationId);
  const add = (
    <Button variant="primary" icon={<Plus size={14} />} onClick={() => setAdding(true)}>
      {t("addChannel", "连接聊天平台")}
    </Button>
  );
  // Accounts that are there come before an error or a running load, so a failed refresh doesn't
  // take the rows away. The empty state comes last, when there is neither an error nor a load.
  return (
    <Page
      title={t("connectedChannels", "已连接的聊天平台")}
      subtitle={t("scopeHint", "这些账号属于整个组织")}
      actions={accounts.length > 0 && add}
    >
      {accounts.length > 0 ? (
        <ListCard title="Telegram">
          {accounts.map((account) => (
            <ChannelAccountRow key={account.id} account={account} />
          ))}
        </ListCard>
      ) : error ? (
        <LoadFailure
          title={t("errors.loadAccountsFailed", "加载已连接的账号失败，请稍后重试")}
          isRetrying={loading}
          onRetry={() => fetchAccounts(organizationId)}
        />
      ) : loading ? (
        <Spinner size={20} late className="mx-auto text-muted" />
      ) : (
        <Card>
          <EmptyState
            className="py-8"
            icon={<MessageCircle size={28} strokeWidth={1.5} aria-hidden />}
            title={t("noChannelsYet", "还没有连接聊天平台")}
            description={t("noChannelsHint", "连接后，大家可以在聊天平台上给 Agent 发消息")}
            action={add}
          />
        </Card>
      )}
      <p className="text-sm text-muted">{t("otherPlatforms", "其他平台无法从当前安装连接。")}</p>
      {isAdding && <ChannelAccountDialog organizationId={organizationId} onClose={() => setAdding(false)} />}
    </Page>
  );
}
