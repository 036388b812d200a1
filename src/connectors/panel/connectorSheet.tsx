/*
 * Draws three side sheets about a connector: one for a connection the person has, one for a
 * connector shared in the organisation, one for a catalogue entry. All three put their content
 * into the same Frame, which draws the head and reports closing through onClose. The sheets keep
 * no state of their own: records come in as props and the buttons hand the whole record to flow,
 * so a change shows only when the caller renders them again with newer records. The sheet of one's
 * own connection also reads the shared busy key and locks its controls by it.
 */
import { ExternalLink, Zap } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { McpCatalogEntry } from "#protocol/connectors/catalog.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { norvane } from "#src/bridge/host.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { setEnabled, useBusyConnector } from "../flow/actions.ts";
import { needIn } from "../flow/probe.ts";
import type { ConnectorFlow } from "../flow/useConnectorFlow.tsx";
import type { ConnectorIconQuery } from "../icons/brands.ts";
import { ConnectorBrandIcon } from "../icons/connectorBrandIcon.tsx";
import { McpConnectionDetailPane } from "./mcpConnectionDetailPane.tsx";
import { McpProbeSummary } from "./mcpProbeSummary.tsx";
import { ReachSection } from "./reachSection.tsx";
import { ToolList } from "./toolList.tsx";
import { serviceName, sourceText } from "../data/serviceName.ts";

interface ConnectionSheetProps {
  connection: McpConnection;
  /** What the organisation's members see of the connector. */
  shared: OrgMcpConnection | undefined;
  /**
   * Starts testing, editing, agent configuration, sharing and deletion. The enabled switch goes
   * past it and calls setEnabled directly.
   */
  flow: ConnectorFlow;
  /**
   * Needed by ToolList alone; null when the caller has no single agent in view.
   */
  agent: Agent | null;
  /**
   * When false, the switch, the reach section and most of the detail pane are held. The test
   * button looks only at the busy key, so a person without this right can still probe.
   */
  canManage: boolean;
  /** What the agent may do with each tool. */
  mayLimit?: boolean;
  /**
   * Counts only together with a shared record: with none there is nothing to take back, and the
   * menu entry stays out.
   */
  canUnshare: boolean;
  onClose: () => void;
}

/** All about one of the person's connectors. */
export function ConnectionSheet({
  connection,
  shared,
  flow,
  agent,
  canManage,
  mayLimit = false,
  canUnshare,
  onClose,
}: ConnectionSheetProps) {
  const { t } = useTranslation("space");
  // One key serves all connectors, and it names both the action and its target, such as "probe:"
  // plus the id.
  const busyKey = useBusyConnector((state) => state.busyKey);
  const { id, name, url, args, enabled, lastProbe, source, transportKind } = connection;
  // The last probe failed for want of authorization. This changes only the button's label: the
  // click runs flow.test in both cases.
  const isSignIn = needIn(lastProbe?.error)?.kind === "authorization";
  // Any running action holds the controls, also one on another connector. With busyKey "probe:a"
  // while the sheet shows "b", the test button is disabled but does not spin, since its own key
  // would be "probe:b".
  const isHeld = busyKey !== null;
  // Sharing is offered only for an http connection that did not come from the organisation and is
  // not shared yet. ReachSection is keyed by id because it copies the ports into its state when it
  // mounts: without the key, switching to another connection would keep the first one's port text
  // and could save it under the second.
  return (
    <Frame
      name={name}
      label={sourceText(source)}
      icon={{ name, endpointUrl: url, commandArgs: args }}
      onClose={onClose}
      aside={
        <Switch
          aria-label={t("mcpConnections.enabled", "启用")}
          checked={enabled}
          disabled={!canManage || isHeld}
          onCheckedChange={(isOn) => void setEnabled(connection, isOn)}
        />
      }
    >
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <McpProbeSummary probe={lastProbe} />
        </div>
        <Button
          size="small"
          icon={<Zap size={14} />}
          loading={busyKey === `probe:${id}`}
          disabled={isHeld}
          onClick={() => void flow.test(connection)}
        >
          {isSignIn ? t("mcpConnections.signIn", "登录") : t("mcpConnections.probe", "测试")}
        </Button>
      </div>
      <McpConnectionDetailPane
        connection={connection}
        canManage={canManage}
        canShareToOrg={source.kind !== "organization" && transportKind === "http" && !shared}
        canRemoveFromOrg={shared !== undefined && canUnshare}
        busyKey={busyKey}
        onEdit={() => void flow.edit(connection)}
        onConfigureAgents={() => flow.configureAgents(connection)}
        onShareToOrg={() => flow.share(connection)}
        onRemoveFromOrg={() => shared && flow.unshare(shared)}
        onDelete={() => flow.remove(connection)}
      />
      <ToolList tools={lastProbe?.tools ?? []} agent={agent} mayChange={mayLimit} />
      {transportKind === "stdio" && (
        <ReachSection key={id} connection={connection} disabled={!canManage || isHeld} />
      )}
    </Frame>
  );
}

/** A connector that a member shares, before one uses it. */
export function OrganizationSheet({
  shared,
  canUnshare,
  flow,
  onClose,
}: {
  shared: OrgMcpConnection;
  /**
   * Whether the button that takes the sharing back is drawn at all; it is left out, not disabled.
   */
  canUnshare: boolean;
  flow: ConnectorFlow;
  onClose: () => void;
}) {
  const { t } = useTranslation("space");
  const { name, description, endpoint, config } = shared;
  // Just the header names are shown, so that one knows which keys to have ready; the values are
  // not read. Headers "Authorization" and "X-Team" give "Authorization, X-Team", and an empty
  // object drops the line. The object itself must exist, as Object.keys throws on undefined.
  const headers = Object.keys(config.headers);
  // The fallback uses ||, so an empty description gets the placeholder too, not only a missing
  // one.
  return (
    <Frame
      name={name}
      label={t("mcpConnections.marketplace.source.organization", "组织精选")}
      icon={{ name, endpointUrl: endpoint }}
      onClose={onClose}
    >
      <p className="break-words">
        {description || t("mcpConnections.marketplace.detail.descriptionEmpty", "未填写描述")}
      </p>
      <code className="font-mono text-sm break-all text-muted">{endpoint}</code>
      {headers.length > 0 && (
        <p className="text-muted">
          {t("mcpConnections.marketplace.ownKeys", "需要你自己的密钥：{{names}}", {
            names: headers.join(", "),
          })}
        </p>
      )}
      <div className="flex gap-2">
        <Button variant="primary" onClick={() => void flow.openOrganization(shared)}>
          {t("mcpConnections.marketplace.connectAction", "接入")}
        </Button>
        {canUnshare && (
          <Button onClick={() => flow.unshare(shared)}>
            {t("mcpConnections.removeFromOrg.unshareAction", "取消分享")}
          </Button>
        )}
      </div>
    </Frame>
  );
}

/** A service that one could connect. */
export function RecommendedSheet({
  entry,
  flow,
  onClose,
}: {
  /**
   * Its id picks the icon and its descriptionKey the text; the description itself is not in the
   * entry's fields used here but in the translations.
   */
  entry: McpCatalogEntry;
  flow: ConnectorFlow;
  onClose: () => void;
}) {
  // The description's key is put together at run time and goes through i18n.t, which is not bound
  // to a namespace here, hence the "space:" in front of it.
  const { t, i18n } = useTranslation("space");
  // The documentation opens through the host bridge. Both steps are optional calls, so without a
  // host, or with one that lacks openExternal, the click does nothing.
  return (
    <Frame
      name={serviceName(entry)}
      label={t("mcpConnections.marketplace.source.recommended", "推荐")}
      icon={{ catalogId: entry.id }}
      onClose={onClose}
    >
      <p>{i18n.t(`space:mcpConnections.catalog.${entry.descriptionKey}`)}</p>
      <div className="flex gap-2">
        <Button variant="primary" onClick={() => void flow.install(entry)}>
          {t("mcpConnections.marketplace.connectAction", "接入")}
        </Button>
        <Button
          icon={<ExternalLink size={14} />}
          onClick={() => void norvane()?.openExternal?.(entry.docsUrl)}
        >
          {t("mcpConnections.marketplace.docs", "了解更多")}
        </Button>
      </div>
    </Frame>
  );
}

/**
 * The sheet is open for as long as it is mounted. Closing it only calls onClose, and the parent
 * must then stop rendering it; a parent that ignores the call leaves it on screen.
 */
function Frame({
  name,
  label,
  icon,
  aside,
  onClose,
  children,
}: {
  name: string;
  label: string;
  /**
   * Differs by sheet: a catalogue id for a known service, otherwise the name with the address and,
   * for one's own connection, the command arguments.
   */
  icon: ConnectorIconQuery;
  /**
   * Stands at the end of the head, beside the title; the sheet of one's own connection puts its
   * enabled switch here.
   */
  aside?: ReactNode;
  onClose: () => void;
  children: ReactNode;
}) {
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined} className="w-[min(520px,100%)] overflow-y-auto">
        <DialogHeader className="flex-row! items-center gap-3! pr-8">
          <ConnectorBrandIcon query={icon} />
          <div className="min-w-0 flex-1">
            <DialogTitle className="truncate pr-0!">{name}</DialogTitle>
            <p className="truncate text-sm text-muted">{label}</p>
          </div>
          {aside}
        </DialogHeader>
        {children}
      </SheetContent>
    </Sheet>
  );
}
