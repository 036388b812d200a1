/*
 * Shows, in a card, the connectors attached to one agent, each with a switch, and offers the
 * remaining ones in a picker. Rows and picker items are worked out on each render from the queried
 * lists, while local state holds just ids and a flag for the open picker. A switch or a pick of an
 * existing connection goes to carry; other picks go to the connector flow, whose dialogs are
 * rendered here too. Pressing a row's name opens its sheet.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { isVendorPending, MCP_CATALOG } from "#protocol/connectors/catalog.ts";
import { matchCatalogConnection } from "#protocol/connectors/matching.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { describeTransport, endpointUrlOf } from "#protocol/connectors/transport.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import { openCapabilities } from "#src/skills/marketTabs.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { useRemoteViewerState } from "#src/spaces/useRemoteViewerState.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { TitledCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { deriveMcpLifecycleState } from "../data/lifecycle.ts";
import { refreshConnectors, useConnections, useOrganizationConnections } from "../data/queries.ts";
import { mirrorOf, sharedFrom } from "../data/relations.ts";
import { carry, useBusyConnector } from "../flow/actions.ts";
import { useConnectorFlow } from "../flow/useConnectorFlow.tsx";
import { ConnectorBrandIcon } from "../icons/connectorBrandIcon.tsx";
import { ConnectionSheet } from "../panel/connectorSheet.tsx";
import { type McpPickerItem, McpToolPickerDialog } from "./mcpToolPickerDialog.tsx";
import { serviceName } from "../data/serviceName.ts";

/**
 * Fixed empty lists stand in while a query has no data, so that useConnectorFlow gets the same
 * reference on each render and not a new array every time.
 */
const NONE: readonly McpConnection[] = [];
const NONE_SHARED: readonly OrgMcpConnection[] = [];

/** The connectors that an agent carries, and a press away those that it could. */
export default function AgentToolsCarrySet({ agent, mayChange }: AgentCardProps) {
  const { t, i18n } = useTranslation(["space", "settings"]);
  const { organization_id: organizationId } = agent;
  const { data, isLoading, isError, refetch } = useConnections();
  const connections = data ?? NONE;
  // For an agent without an organization the query is disabled, and shared stays the empty list.
  const { data: shared = NONE_SHARED } = useOrganizationConnections(organizationId);
  const { flow, dialogs } = useConnectorFlow({ organizationId, agent, agents: [agent], connections, shared });
  const workspaceId = useSpaceStore(({ selectedSpace }) => selectedSpace?.id);
  const { isRemoteViewer, controlDeviceName } = useRemoteViewerState(workspaceId);
  // One busy connector blocks every switch here and the picker's add buttons, not just its own
  // row. Selecting a boolean spares a render when the key changes from one connector to another.
  const isBusy = useBusyConnector((state) => state.busyKey !== null);
  const [isPicking, setIsPicking] = useState(false);
  // An id is kept and not the record, so the sheet gets the current connection after each reading,
  // and disappears if that connection is no longer in the list.
  const [openId, setOpenId] = useState<string | null>(null);
  /** Switched off here, it stays in sight until the person leaves. */
  const [dropped, setDropped] = useState<ReadonlySet<string>>(new Set());
  // The editor role gates adding and switching; the admin role decides just whether the sheet may
  // unshare.
  const canManage = useHasRole("editor");
  const leads = useHasRole("admin");
  const isCarried = ({ attachedAgentIds }: McpConnection) => attachedAgentIds.includes(agent.id);
  // Filtering the whole list keeps its order, so a row stays in place when it is switched off.
  // With x attached and y in dropped, both are shown; an id in dropped whose connection is gone
  // yields no row.
  const rows = connections.filter((each) => isCarried(each) || dropped.has(each.id));
  const open = connections.find(({ id }) => id === openId);

  const toggle = (connection: McpConnection, isOn: boolean) => {
    // The id is added whichever way the switch goes, and before the call, because a detached
    // connection would otherwise vanish from the rows with the next reading. It has to be a new
    // Set, since React compares state by reference.
    setDropped(new Set([...dropped, connection.id]));
    void carry(connection, agent.id, isOn);
  };
  const pick = (item: McpPickerItem) => {
    // Attaching a connection that already exists needs no further dialog, so the picker stays open
    // for more picks. The other two kinds close it first and then hand over to the flow.
    if (item.kind === "connection") return void carry(item.connection, agent.id, true);
    setIsPicking(false);
    if (item.kind === "recommended") void flow.install(item.entry);
    else void flow.openOrganization(item.shared);
  };
  // Three groups in a fixed order: own connections, then those of the organization, then the
  // catalog. What already has a counterpart among the connections is left out of the later groups:
  // a shared "s1" is skipped when some connection has orgConnectionId "s1", as that one is either
  // carried or in the first group. The first filter goes by isCarried and not by rows, so a
  // connector just switched off can be in the card and in the picker at once. An empty description
  // is kept for an own connection, but replaced by the endpoint for a shared one.
  const items: McpPickerItem[] = [
    ...connections
      .filter((each) => !isCarried(each))
      .map((connection) => ({
        kind: "connection" as const,
        connection,
        id: connection.id,
        name: connection.name,
        description: connection.description ?? describeTransport(connection),
        sourceLabel: t("mcpConnections.groups.mine", "我的"),
        icon: { name: connection.name, endpointUrl: endpointUrlOf(connection), commandArgs: connection.args },
      })),
    ...shared
      .filter((each) => !mirrorOf(each, connections))
      .map((each) => ({
        kind: "organization" as const,
        shared: each,
        id: each.id,
        name: each.name,
        description: each.description || each.endpoint,
        sourceLabel: t("mcpConnections.marketplace.source.organization", "组织精选"),
        icon: { name: each.name, endpointUrl: each.endpoint },
      })),
    ...MCP_CATALOG.filter(
      (entry) => !isVendorPending(entry) && !matchCatalogConnection(entry, connections),
    ).map((entry) => ({
      kind: "recommended" as const,
      entry,
      id: entry.id,
      name: serviceName(entry),
      description: i18n.t(`space:mcpConnections.catalog.${entry.descriptionKey}`),
      sourceLabel: t("mcpConnections.marketplace.source.recommended", "推荐"),
      icon: { catalogId: entry.id },
    })),
  ];

  // Rows come first, so an error while earlier data is still held doesn't hide them. Without rows,
  // an error wins over loading, and the text for none appears once neither holds.
  return (
    <TitledCard
      title={t("mcpConnections.tools.title", "工具")}
      action={
        <Button
          size="small"
          icon={<Plus size={14} />}
          disabled={!canManage}
          onClick={() => setIsPicking(true)}
        >
          {t("mcpConnections.agentScope.pickAction", "添加")}
        </Button>
      }
    >
      {rows.length > 0 ? (
        <ul className="max-h-96 overflow-y-auto py-1">
          {rows.map((connection) => (
            <ToolRow
              key={connection.id}
              connection={connection}
              agentId={agent.id}
              disabled={isBusy || !canManage}
              onOpen={() => setOpenId(connection.id)}
              onToggle={(isOn) => toggle(connection, isOn)}
            />
          ))}
        </ul>
      ) : (
        <div className="flex items-center gap-2 px-4 py-3 text-muted">
          {isError ? (
            <>
              {t("mcpConnections.loadFailed", "MCP 信息加载失败，请稍后重试。")}
              <Button variant="link" size="small" onClick={() => void refetch()}>
                {t("mcp.refresh", "Refresh")}
              </Button>
            </>
          ) : isLoading ? (
            <Spinner late size={14} />
          ) : (
            t("mcpConnections.agentScope.none", "在这台电脑上，它还不能使用其他程序和服务")
          )}
        </div>
      )}
      {isRemoteViewer && (
        <p className="border-t border-line px-4 py-3 text-muted">
          {t("mcpConnections.agentScope.elsewhere", {
            device: controlDeviceName ?? "",
            defaultValue: "在当前工作空间里，它在「{{device}}」上工作，用的是那里连接的程序和服务。",
          })}
        </p>
      )}
      <McpToolPickerDialog
        open={isPicking}
        onOpenChange={setIsPicking}
        items={items}
        pending={isBusy}
        loading={isLoading}
        onRetry={() => void refreshConnectors()}
        onPick={pick}
        onMore={() => {
          // The picker is closed before moving on, or isPicking would remain true behind the
          // connectors view.
          setIsPicking(false);
          openCapabilities("connectors", agent);
        }}
      />
      {open && (
        <ConnectionSheet
          connection={open}
          shared={sharedFrom(open, shared)}
          flow={flow}
          agent={agent}
          canManage={canManage}
          mayLimit={mayChange}
          canUnshare={leads}
          onClose={() => setOpenId(null)}
        />
      )}
      {dialogs}
    </TitledCard>
  );
}

interface ToolRowProps {
  connection: McpConnection;
  agentId: string;
  /**
   * Blocks the switch alone; the name can still be pressed to open the sheet.
   */
  disabled: boolean;
  onOpen: () => void;
  /**
   * Gets the state that is asked for. The row keeps none itself: the switch follows
   * attachedAgentIds.
   */
  onToggle: (isOn: boolean) => void;
}

/**
 * The name button's after: layer spans the whole li, which is relative, so a press nearly anywhere
 * on the row opens the sheet. The Switch is relative as well and comes later, which puts it above
 * that layer; without this its presses would land on the button.
 */
function ToolRow({ connection, agentId, disabled, onOpen, onToggle }: ToolRowProps) {
  const { t, i18n } = useTranslation("space");
  const { name, args, lastProbe, attachedAgentIds } = connection;
  // With just this agent in the set, a connector attached solely to others counts as having no
  // agent.
  const { lifecycle, statusLabel } = deriveMcpLifecycleState(undefined, connection, new Set([agentId]));
  const isOn = attachedAgentIds.includes(agentId);
  // A status is shown for a connector that is on but not ready. If it is disabled and its last
  // probe found 3 tools, the line has the count, the dot and the off status; if the probe failed,
  // just the broken status.
  const isReady = lifecycle === "ready";
  return (
    <li className="relative flex min-h-11 items-center gap-3 pr-2 pl-4 hover:bg-hover">
      <ConnectorBrandIcon
        query={{ name, endpointUrl: endpointUrlOf(connection), commandArgs: args }}
        size={28}
      />
      <div className={cx("min-w-0 flex-1", !isOn && "text-muted")}>
        <button
          type="button"
          onClick={onOpen}
          className="block max-w-full truncate text-left outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
        >
          {name}
        </button>
        <div className="truncate text-sm text-muted">
          {lastProbe?.ok &&
            t("mcpConnections.agentScope.toolCount", "{{count}} 个工具", { count: lastProbe.tools.length })}
          {!isReady && isOn && (
            <span className="text-warning">
              {lastProbe?.ok && " · "}
              {i18n.t(statusLabel)}
            </span>
          )}
        </div>
      </div>
      <Switch
        aria-label={name}
        checked={isOn}
        disabled={disabled}
        onCheckedChange={onToggle}
        className="relative"
      />
    </li>
  );
}
