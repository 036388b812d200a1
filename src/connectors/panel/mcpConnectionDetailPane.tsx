/*
 * Draws the actions on a connector as a whole, then its description and transport text. It works
 * out no sharing rules: the caller passes the finished flags and a callback for each action, and
 * the pane turns them into buttons and menu entries that are held while an action runs.
 */
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import { describeTransport } from "#protocol/connectors/transport.ts";
import { Button } from "#src/ui/button.tsx";
import { CopyButton } from "#src/ui/copy.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";

interface McpConnectionDetailPaneProps {
  connection: McpConnection;
  canManage: boolean;
  /**
   * Decides whether the share button is drawn. That button is held by the busy key alone and does
   * not look at canManage, so a caller that wants this right to count must work it into the flag.
   */
  canShareToOrg: boolean;
  /**
   * Adds an entry to the menu, and the menu as a whole is held without canManage; both must be
   * true to take the sharing back.
   */
  canRemoveFromOrg: boolean;
  /**
   * Only whether it is null matters here, not which connector or action it names.
   */
  busyKey: string | null;
  /**
   * Without it no edit button is drawn; the same goes for onConfigureAgents.
   */
  onEdit?: (() => void) | undefined;
  onConfigureAgents?: () => void;
  onShareToOrg: () => void;
  onRemoveFromOrg: () => void;
  onDelete: () => void;
}

/** What a connector is, and what one does with it as a whole. */
export function McpConnectionDetailPane({
  connection,
  canManage,
  canShareToOrg,
  canRemoveFromOrg,
  busyKey,
  onEdit,
  onConfigureAgents,
  onShareToOrg,
  onRemoveFromOrg,
  onDelete,
}: McpConnectionDetailPaneProps) {
  const { t } = useTranslation("space");
  const isHeld = !canManage || busyKey !== null;
  // Stands in for an empty description and for an empty transport text alike.
  const empty = t("mcpConnections.marketplace.detail.descriptionEmpty", "未填写描述");
  // The same string is shown and copied. When it is empty, the placeholder is shown but the copy
  // button still gets the empty string, so the placeholder is never what is copied.
  const transport = describeTransport(connection);
  // The hint about credentials points to the JSON behind the edit button, and is shown just for
  // connectors added by hand.
  const isManual = connection.source.kind === "manual";
  // Without canRemoveFromOrg the first menu entry is false instead of an object, so MoreMenu has
  // to skip such entries.
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        {onConfigureAgents && (
          <Button disabled={isHeld} onClick={onConfigureAgents}>
            {t("mcpConnections.marketplace.detail.configureAgents", "配置给 Agent")}
          </Button>
        )}
        {onEdit && (
          <Button disabled={isHeld} onClick={onEdit}>
            {t("mcpConnections.connections.editButton", "编辑")}
          </Button>
        )}
        {canShareToOrg && (
          <Button disabled={busyKey !== null} onClick={onShareToOrg}>
            {t("mcpConnections.shareToOrg.action", "共享给组织")}
          </Button>
        )}
        <MoreMenu
          label={t("mcpConnections.marketplace.detail.moreActions", "更多操作")}
          disabled={isHeld}
          entries={[
            canRemoveFromOrg && {
              label: t("mcpConnections.removeFromOrg.unshareAction", "取消分享"),
              onSelect: onRemoveFromOrg,
            },
            {
              label: t("mcpConnections.deleteButton", "删除"),
              danger: true,
              onSelect: onDelete,
            },
          ]}
        />
      </div>
      <dl className="flex flex-col gap-3">
        <div>
          <dt className="text-sm text-muted">
            {t("mcpConnections.marketplace.detail.descriptionLabel", "描述")}
          </dt>
          <dd className="break-words">{connection.description || empty}</dd>
        </div>
        <div>
          <dt className="text-sm text-muted">
            {t("mcpConnections.marketplace.detail.transportLabel", "连接配置")}
          </dt>
          <dd className="flex items-start gap-1 rounded-card border border-line bg-sunken py-1.5 pr-1 pl-3">
            <code className="min-w-0 flex-1 py-0.5 font-mono text-sm break-all">{transport || empty}</code>
            <CopyButton text={transport} />
          </dd>
          {isManual && (
            <dd className="mt-1 text-sm text-muted">
              {t(
                "mcpConnections.marketplace.detail.editCredentialsHint",
                "需要 API Key 或应用凭证时，点「编辑」在 JSON 配置里填写后保存。",
              )}
            </dd>
          )}
        </div>
      </dl>
    </>
  );
}
