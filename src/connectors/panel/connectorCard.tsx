/*
 * Shows one connector or available service as a card with its sign, name, description, state and
 * actions. The lifecycle state decides what the lower line says and how the main button looks,
 * while the other props override single parts of that. The card keeps no state of its own: clicks
 * go to the callbacks, and the caller passes busy while work is under way.
 */
import { Trash2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import { Button, IconButton } from "#src/ui/button.tsx";
import { CardName } from "#src/ui/cardName.tsx";
import { cx } from "#src/ui/className.ts";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import type { McpLifecycleState } from "../data/lifecycle.ts";
import type { ConnectorIconQuery } from "../icons/brands.ts";
import { ConnectorBrandIcon } from "../icons/connectorBrandIcon.tsx";

interface ConnectorCardProps {
  name: string;
  description?: string | undefined;
  iconQuery: ConnectorIconQuery;
  /** The page where the service gives out the keys that it wants. */
  credentialUrl?: string | undefined;
  /**
   * Stands in for the description when that is missing or empty.
   */
  sourceLabel: string;
  state: McpLifecycleState;
  /**
   * Turns the main button to its loading look and text, and disables the uninstall button
   * meanwhile.
   */
  busy?: boolean;
  /** Whether the connector is one's own, which one manages whatever its state is. */
  forceManageAction?: boolean;
  relationLabel?: string | undefined;
  /**
   * Hides the line about agents too, not just the button; a broken or switched-off state is still
   * shown.
   */
  hideAction?: boolean;
  /**
   * Replaces the connect or manage text, but gives way to the connecting text while the card is
   * busy.
   */
  actionLabel?: string | undefined;
  actionDisabled?: boolean;
  /**
   * Gives the button the quiet look even where the state asks to connect. Without an actionLabel
   * its text then becomes the manage one as well.
   */
  preferGhostAction?: boolean;
  onOpen?: () => void;
  onAction?: () => void;
  /**
   * The uninstall button exists only when this is given. It appears on hover or keyboard focus.
   */
  onUninstall?: (() => void) | undefined;
  /** What stands in place of the line about the connector's agents. */
  children?: React.ReactNode;
}

/** A connector, or a service that one could connect. */
export function ConnectorCard({
  name,
  description,
  iconQuery,
  credentialUrl,
  sourceLabel,
  state,
  busy = false,
  forceManageAction = false,
  relationLabel,
  hideAction = false,
  actionLabel,
  actionDisabled = false,
  preferGhostAction = false,
  onOpen,
  onAction,
  onUninstall,
  children,
}: ConnectorCardProps) {
  const { t, i18n } = useTranslation("space");
  // Decides both the button's look and its default text. A state that asks to connect still gets
  // the quiet manage button when the connector is one's own.
  const isPrimary = state.action === "connect" && !forceManageAction && !preferGhostAction;
  // An available service that isn't one's own has no agents to speak of, so its line stays empty,
  // children included.
  const hasAgents = !hideAction && (state.lifecycle !== "available" || forceManageAction);
  // Looked at before anything else in the lower line: a connector that needs repair shows its
  // status there, and neither the agent count nor the children appear. One that is off does the
  // same in a muted colour.
  const isBroken = state.lifecycle === "needs_repair";
  return (
    <article className="group/card relative flex h-full min-h-26 w-full min-w-0 flex-col gap-2 rounded-card border border-line p-3 hover:bg-hover">
      <div className="flex min-w-0 gap-3">
        <ConnectorBrandIcon query={iconQuery} />
        <div className="min-w-0 flex-1">
          <CardName onOpen={onOpen}>{name}</CardName>
          <OverflowTooltipText
            text={description || sourceLabel}
            lines={credentialUrl ? 1 : 2}
            className="text-sm text-muted"
          />
        </div>
      </div>
      {credentialUrl && (
        <OverflowTooltipText
          text={t(
            "mcpConnections.marketplace.credentialGuide",
            "此连接器需完成官方验证后可使用，密钥获取地址 {{url}}",
            { url: credentialUrl },
          )}
          className="text-xs text-faint"
        />
      )}
      {/* above the surface that opens the card */}
      <div className="pointer-events-none relative mt-auto flex min-h-7 min-w-0 items-center gap-2 *:pointer-events-auto">
        {relationLabel && <span className="shrink-0 text-sm text-muted">{relationLabel}</span>}
        <span className="pointer-events-none min-w-0 flex-1 truncate text-sm">
          {isBroken ? (
            <span className="text-danger">{i18n.t(state.statusLabel)}</span>
          ) : state.lifecycle === "off" ? (
            <span className="text-muted">{i18n.t(state.statusLabel)}</span>
          ) : (
            hasAgents &&
            (children ?? (
              <span className={cx(state.assignedAgentCount === 0 && "text-muted")}>
                {state.assignedAgentCount > 0
                  ? t("mcpConnections.marketplace.assignedAgents", "已配置给 {{count}} 个 Agent", {
                      count: state.assignedAgentCount,
                    })
                  : t("mcpConnections.marketplace.unassignedAgent", "尚未配置 Agent")}
              </span>
            ))
          )}
        </span>
        {onUninstall && (
          <IconButton
            size="small"
            label={t("mcpConnections.marketplace.uninstallAction", "卸载")}
            disabled={busy}
            onClick={onUninstall}
            className="opacity-0 group-hover/card:opacity-100 focus-visible:opacity-100"
          >
            <Trash2 size={14} />
          </IconButton>
        )}
        {!hideAction && (
          <Button
            size="small"
            variant={isPrimary ? "secondary" : "quiet"}
            loading={busy}
            disabled={actionDisabled}
            onClick={onAction}
          >
            {busy
              ? t("mcpConnections.marketplace.connectingAction", "接入中…")
              : (actionLabel ??
                (isPrimary
                  ? t("mcpConnections.marketplace.connectAction", "接入")
                  : t("mcpConnections.marketplace.manageAction", "管理")))}
          </Button>
        )}
      </div>
    </article>
  );
}
