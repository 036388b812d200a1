/*
 * Brings together the person's connections, the organisation's shared ones, the catalogue and the
 * servers found on this computer, and filters all four by one search text. Shared connectors and
 * catalogue entries that the person already has are left out of their own groups. Opening a card
 * stores only a kind and an id; the record is looked up on each render, so an open sheet follows
 * the queries. Longer actions go through useConnectorFlow, whose dialogs are drawn at the end,
 * while attaching to agents calls the actions directly.
 */
import { Plug, Plus, Search } from "lucide-react";
import { type ReactNode, useDeferredValue, useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  isVendorPending,
  MCP_CATALOG,
  type McpCatalogEntry,
  needsCredentials,
} from "#protocol/connectors/catalog.ts";
import { matchCatalogConnection, resolveCredentialUrl } from "#protocol/connectors/matching.ts";
import type { McpConnection, OrgMcpConnection } from "#protocol/connectors/records.ts";
import { describeTransport, endpointUrlOf } from "#protocol/connectors/transport.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { createLogger } from "#src/services/log.ts";
import { type Agent, agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { deriveMcpLifecycleState } from "../data/lifecycle.ts";
import {
  refreshConnectors,
  useConnections,
  useDiscovery,
  useOrganizationConnections,
} from "../data/queries.ts";
import { isSharedBy, mirrorOf, personalFor, sharedFrom } from "../data/relations.ts";
import { attach, carry, useBusyConnector } from "../flow/actions.ts";
import { needIn } from "../flow/probe.ts";
import { useConnectorFlow, useIdsOf } from "../flow/useConnectorFlow.tsx";
import { ConnectorCard } from "./connectorCard.tsx";
import { ConnectionSheet, OrganizationSheet, RecommendedSheet } from "./connectorSheet.tsx";
import { DiscoveryRow } from "./discoveryRow.tsx";
import { McpAgentAttachPopover } from "./mcpAgentAttachPopover.tsx";
import { serviceName, sourceText } from "../data/serviceName.ts";

const log = createLogger("Connectors");

interface McpPanelProps {
  /** Whether the person may change connectors. */
  canManage: boolean;
  /** Whether the person leads the organisation. */
  leads: boolean;
  /**
   * When null, no agents are fetched.
   */
  organizationId: string | null;
  /** The agent for whom the person chooses; without one for all that they manage. */
  agent?: Agent | null;
}

/**
 * Holds ids, not records: a stored record would go stale after an edit or a probe, while an id
 * finds the present one.
 */
type Selection =
  | { kind: "mine"; connectionId: string }
  | { kind: "organization"; orgConnectionId: string }
  | { kind: "recommended"; catalogId: string };

/**
 * All connectors that there are for a person: their own, the organisation's, known services, and what others have set
 * up here.
 */
export function McpPanel({ canManage, leads, organizationId, agent = null }: McpPanelProps) {
  const { t, i18n } = useTranslation("space");
  const userId = useAuthStore((state) => state.user?.id);
  const agents = useAgentsOf(organizationId);
  // The ids of the same agents as a set, used for the cards' lifecycle state and for the count in
  // the discovery rows.
  const manageable = useIdsOf(agents);
  // Drives the spinners of the shared and recommended cards here; MineCard and DiscoveryRow read
  // the key for themselves.
  const busyKey = useBusyConnector((state) => state.busyKey);
  const ownQuery = useConnections();
  const foundQuery = useDiscovery();
  const sharedQuery = useOrganizationConnections(organizationId);
  const connections = ownQuery.data ?? NONE;
  const shared = sharedQuery.data ?? NONE_SHARED;
  // The flow opens its dialogs through the second value, which must stay in the rendered tree or
  // they would not appear.
  const { flow, dialogs } = useConnectorFlow({ organizationId, agent, agents, connections, shared });
  const [selection, setSelection] = useState<Selection | null>(null);
  const [query, setQuery] = useState("");
  // The input shows query at once, while the lists filter by this deferred copy and may lag behind
  // quick typing. "  GitHub " becomes "github". An empty search lets everything through, since
  // every string includes the empty one.
  const words = useDeferredValue(query).trim().toLowerCase();
  // Looks for the search text as one run, not word by word: "git hub" does not find "github". The
  // texts are joined with spaces, so a run may cross from one to the next: "mail reads" finds the
  // name "Mail" with the description "reads inbox". An undefined text joins as nothing.
  const isHit = (...texts: (string | undefined)[]) => texts.join(" ").toLowerCase().includes(words);

  // Gives the text in the current language, so the search matches what the card shows.
  const descriptionOf = (entry: McpCatalogEntry) =>
    i18n.t(`space:mcpConnections.catalog.${entry.descriptionKey}`);
  const mine = connections.filter((each) => isHit(each.name, each.description, sourceText(each.source)));
  // A shared connector leaves this group once the person has a mirror of it, even if that mirror
  // does not match the search.
  const picks = shared.filter((each) => !mirrorOf(each, connections) && isHit(each.name, each.description));
  // those that one has stand above
  const recommended = MCP_CATALOG.filter(
    (entry) =>
      !matchCatalogConnection(entry, connections) &&
      isHit(entry.name, serviceName(entry), descriptionOf(entry)),
  );
  // Empty until discovery has delivered data, which also hides the group's heading.
  const candidates = (foundQuery.data?.candidates ?? []).filter((each) =>
    isHit(each.name, each.source.label),
  );
  // Counts the person's own list and discovery: 1 gives the notice about partial data, 2 the one
  // that loading failed. The organisation's list is not part of the count.
  const failed = [ownQuery, foundQuery].filter(({ isError }) => isError).length;
  // A leader may take back any sharing, others only their own. Undefined gives false, so the
  // result of a lookup can be passed in unchecked.
  const mayUnshare = (each: OrgMcpConnection | undefined) =>
    each !== undefined && (leads || each.created_by === userId);

  // Shared and recommended cards derive their state without a connection, as the person has none
  // for them yet. The person who shared a connector gets no connect action on it while they still
  // have their own connection behind it. The notice about no results needs a search text: without
  // one, four empty groups show nothing.
  return (
    <div className="flex min-h-0 flex-col gap-5">
      <div className="flex flex-wrap items-center gap-2">
        <Input
          type="search"
          icon={<Search />}
          aria-label={t("mcpConnections.marketplace.searchLabel", "搜索连接器")}
          placeholder={t("mcpConnections.marketplace.searchPlaceholder", "搜索连接器")}
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          boxClassName="w-56!"
        />
        <span className="flex-1" />
        <Button variant="primary" icon={<Plus size={16} />} disabled={!canManage} onClick={flow.add}>
          {t("mcpConnections.manual.open", "按配置添加")}
        </Button>
      </div>
      {failed > 0 && (
        <StatusNotice
          tone="danger"
          title={
            failed === 1
              ? t("mcpConnections.partialError", "部分 MCP 信息加载失败，下面展示的是当前已读取成功的数据。")
              : t("mcpConnections.loadFailed", "MCP 信息加载失败，请稍后重试。")
          }
          actions={
            <Button size="small" onClick={() => void refreshConnectors()}>
              {t("mcp.refresh", "Refresh")}
            </Button>
          }
        />
      )}
      {ownQuery.isLoading && <ListRowsSkeleton />}
      <Cards title={t("mcpConnections.groups.mine", "我的")} items={mine}>
        {(connection) => (
          <MineCard
            connection={connection}
            agent={agent}
            agents={agents}
            manageable={manageable}
            isShared={isSharedBy(userId, connection, connections, shared)}
            canManage={canManage}
            onOpen={() => setSelection({ kind: "mine", connectionId: connection.id })}
            onSignIn={() => void flow.test(connection)}
            onUninstall={() => flow.remove(connection)}
          />
        )}
      </Cards>
      <Cards title={t("mcpConnections.marketplace.source.organization", "组织精选")} items={picks}>
        {(each) => (
          <ConnectorCard
            name={each.name}
            description={each.description || each.endpoint}
            sourceLabel={t("mcpConnections.marketplace.source.organization", "组织精选")}
            iconQuery={{ name: each.name, endpointUrl: each.endpoint }}
            credentialUrl={resolveCredentialUrl({ endpoint: each.endpoint, name: each.name })}
            state={deriveMcpLifecycleState(undefined, undefined, manageable)}
            busy={busyKey === `org-mirror:${each.id}`}
            relationLabel={
              each.created_by === userId ? t("mcpConnections.marketplace.sharedByMe", "我分享的") : undefined
            }
            hideAction={each.created_by === userId && personalFor(each, connections) !== undefined}
            actionDisabled={!canManage}
            onOpen={() => setSelection({ kind: "organization", orgConnectionId: each.id })}
            onAction={() => void flow.openOrganization(each)}
          />
        )}
      </Cards>
      <Cards title={t("mcpConnections.marketplace.source.recommended", "推荐")} items={recommended}>
        {(entry) => {
          // Changes the button's label and look, but not what it does: the click still reaches
          // flow.install, which therefore also gets entries that are pending.
          const isComing = isVendorPending(entry);
          return (
            <ConnectorCard
              name={serviceName(entry)}
              description={descriptionOf(entry)}
              sourceLabel={t("mcpConnections.marketplace.source.recommended", "推荐")}
              iconQuery={{ catalogId: entry.id }}
              credentialUrl={needsCredentials(entry) ? entry.credentialUrl : undefined}
              state={deriveMcpLifecycleState(undefined, undefined, manageable)}
              busy={busyKey === `import:${entry.id}`}
              preferGhostAction={isComing}
              actionLabel={
                isComing ? t("mcpConnections.marketplace.vendorGate.action", "即将开放") : undefined
              }
              actionDisabled={!canManage}
              onOpen={() => setSelection({ kind: "recommended", catalogId: entry.id })}
              onAction={() => void flow.install(entry)}
            />
          );
        }}
      </Cards>
      {candidates.length > 0 && (
        <ListCard title={t("mcpConnections.groups.found", "在这台电脑上找到")}>
          {candidates.map((candidate) => (
            <DiscoveryRow
              key={candidate.id}
              candidate={candidate}
              agent={agent}
              manageableAgentIds={manageable}
              canManage={canManage}
              onImport={() => void flow.importCandidate(candidate.id)}
            />
          ))}
        </ListCard>
      )}
      {words && [mine, picks, recommended, candidates].every(({ length }) => length === 0) && (
        <EmptyState
          className="py-8"
          icon={<Plug size={28} strokeWidth={1.5} aria-hidden />}
          title={t("mcpConnections.marketplace.noSearchResults", "没有匹配的连接器")}
        />
      )}
      {selection && sheetFor(selection)}
      {dialogs}
    </div>
  );

  // Searches the full lists, not the filtered ones, so typing in the search field does not close
  // an open sheet. If the record is gone, the result is undefined or false and React draws
  // nothing. The selection stays set in that case, so the sheet would return together with its
  // record; onClose is what clears it.
  function sheetFor(chosen: Selection): ReactNode {
    const onClose = () => setSelection(null);
    if (chosen.kind === "recommended") {
      const entry = MCP_CATALOG.find(({ id }) => id === chosen.catalogId);
      // Once a connection matches the entry, for instance after installing it, this sheet goes
      // away without a call to onClose.
      const isMine = entry && matchCatalogConnection(entry, connections);
      return entry && !isMine && <RecommendedSheet entry={entry} flow={flow} onClose={onClose} />;
    }
    if (chosen.kind === "organization") {
      // No check for a mirror here: the sheet stays for as long as the shared record is listed,
      // also after the person has connected it.
      const each = shared.find(({ id }) => id === chosen.orgConnectionId);
      return (
        each && (
          <OrganizationSheet shared={each} canUnshare={mayUnshare(each)} flow={flow} onClose={onClose} />
        )
      );
    }
    // The kind can only be "mine" here, as the two branches above return.
    const connection = connections.find(({ id }) => id === chosen.connectionId);
    // The organisation's record that belongs to this connection. Undefined means not shared, and
    // then the sheet may offer sharing but not taking it back.
    const known = connection && sharedFrom(connection, shared);
    // mayLimit is not passed, so it takes its default of false and ToolList gets no right to
    // change tools from this panel.
    return (
      connection && (
        <ConnectionSheet
          connection={connection}
          shared={known}
          flow={flow}
          agent={agent}
          canManage={canManage}
          canUnshare={mayUnshare(known)}
          onClose={onClose}
        />
      )
    );
  }
}

/**
 * Kept outside the component so that the fallback is the same array on each render. A literal []
 * at the point of use would be a new value each time and would upset hooks that compare their
 * inputs.
 */
const NONE: readonly McpConnection[] = [];
const NONE_SHARED: readonly OrgMcpConnection[] = [];

interface MineCardProps {
  connection: McpConnection;
  /**
   * Chooses the control in the card: one switch for this agent, or, when null, the list of all
   * agents.
   */
  agent: Agent | null;
  agents: readonly Agent[];
  manageable: ReadonlySet<string>;
  isShared: boolean;
  /**
   * Without it the switch and the list are disabled, and the card gets no onUninstall.
   */
  canManage: boolean;
  onOpen: () => void;
  /**
   * Called in place of onOpen when the connector needs a new sign-in; the panel answers it with
   * another probe.
   */
  onSignIn: () => void;
  onUninstall: () => void;
}

function MineCard({
  connection,
  agent,
  agents,
  manageable,
  isShared,
  canManage,
  onOpen,
  onSignIn,
  onUninstall,
}: MineCardProps) {
  const { t } = useTranslation("space");
  // The spinner wants a probe of this very connection, while the switch and the agent list are
  // held by any action at all.
  const busyKey = useBusyConnector((state) => state.busyKey);
  const { id, name, description, source, args, attachedAgentIds } = connection;
  const state = deriveMcpLifecycleState(undefined, connection, manageable);
  // Both must hold: the lifecycle asks for a repair, and the last probe's error is about
  // authorization. A connector that needs repair for another reason opens its sheet instead.
  const isSignIn = state.action === "repair" && needIn(connection.lastProbe?.error)?.kind === "authorization";
  // Uses ??, so the transport text steps in only for a missing description; an empty one stays
  // empty. The controls inside carry pointer-events-auto so that they take clicks even where the
  // card around them has pointer events turned off.
  return (
    <ConnectorCard
      forceManageAction
      name={name}
      description={description ?? describeTransport(connection)}
      sourceLabel={sourceText(source)}
      iconQuery={{ name, endpointUrl: endpointUrlOf(connection), commandArgs: args }}
      state={state}
      busy={busyKey === `probe:${id}`}
      relationLabel={isShared ? t("mcpConnections.marketplace.sharedByMe", "我分享的") : undefined}
      actionLabel={isSignIn ? t("mcpConnections.marketplace.reauthorizeAction", "重新授权") : undefined}
      onOpen={onOpen}
      onAction={isSignIn ? onSignIn : onOpen}
      onUninstall={canManage ? onUninstall : undefined}
    >
      {agent ? (
        <span className="pointer-events-auto flex items-center gap-2">
          <Switch
            aria-label={t("mcpConnections.agentScope.carries", "{{agent}} 使用「{{name}}」", {
              agent: agent.name,
              name,
            })}
            checked={attachedAgentIds.includes(agent.id)}
            disabled={!canManage || busyKey !== null}
            onCheckedChange={(isOn) => void carry(connection, agent.id, isOn)}
          />
          <span className="truncate text-muted">{agent.name}</span>
        </span>
      ) : (
        <span className="pointer-events-auto">
          <McpAgentAttachPopover
            connection={connection}
            agents={agents}
            disabled={!canManage || busyKey !== null}
            onToggle={(agentId, isOn) => void attach(connection, agentId, isOn)}
          />
        </span>
      )}
    </ConnectorCard>
  );
}

/**
 * A group of cards under a heading. The ids serve as React keys and must be unique within one
 * list.
 */
function Cards<Item extends { id: string }>({
  title,
  items,
  children,
}: {
  title: string;
  items: readonly Item[];
  children: (item: Item) => ReactNode;
}) {
  // Drops the heading along with the list, so a search leaves only groups with hits.
  if (items.length === 0) return null;
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h2 className="font-semibold">{title}</h2>
      <ul className="grid gap-3 sm:grid-cols-[repeat(auto-fill,minmax(max(15.5rem,30%),1fr))]">
        {items.map((item) => (
          <li key={item.id} className="flex min-w-0">
            {children(item)}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * Gives the agents of an organisation from the store and asks for newer ones when the organisation
 * changes.
 */
function useAgentsOf(organizationId: string | null): Agent[] {
  const known = useAgentStore((state) => state.agents);
  // The fetched result is not used here: agents arrive only through the store selector above. A
  // failure is merely logged, and the agents already in the store stay in use.
  useEffect(() => {
    if (!organizationId) return;
    // those that the window knows can still get it
    useAgentStore
      .getState()
      .loadAgents(organizationId)
      .catch((error) => log.warn("no newer agents:", error));
  }, [organizationId]);
  // Gives back the same array until the store's agents or the organisation change, so hooks that
  // take it as input do not run anew on every render.
  return useMemo(() => agentsOf(organizationId, known), [organizationId, known]);
}
