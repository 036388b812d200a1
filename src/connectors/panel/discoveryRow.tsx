/*
 * Draws one row for a server found in another program's setup, with a button to bring it in. The
 * badges, the transport text and the last line all derive from the candidate, set against the
 * agent in view or the agents the person manages. The import itself is the caller's onImport; the
 * row only follows the shared busy key to show that it runs.
 */
import { useTranslation } from "react-i18next";
import type { McpDiscoveryCandidate } from "#protocol/connectors/records.ts";
import { describeTransport } from "#protocol/connectors/transport.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { useBusyConnector } from "../flow/actions.ts";

interface DiscoveryRowProps {
  candidate: McpDiscoveryCandidate;
  agent: Agent | null;
  /**
   * Narrows the count in the hint to agents the person manages.
   */
  manageableAgentIds: ReadonlySet<string>;
  canManage: boolean;
  onImport: () => void;
}

/** A server that another program on this computer is set up for. */
export function DiscoveryRow({
  candidate,
  agent,
  manageableAgentIds,
  canManage,
  onImport,
}: DiscoveryRowProps) {
  const { t } = useTranslation("space");
  const busyKey = useBusyConnector((state) => state.busyKey);
  const {
    id,
    name,
    source,
    transportKind,
    importedConnectionId,
    attachedAgentIds = [],
    envKeys,
    headerKeys,
  } = candidate;
  // An imported candidate keeps its row and its button, but the button is disabled and says so.
  const isImported = importedConnectionId !== undefined;
  // Attached ids "a", "b" and "x" with "a" and "b" manageable give 2; "x" is left out of the
  // number.
  const count = attachedAgentIds.filter((each) => manageableAgentIds.has(each)).length;
  // Environment keys come first, then header keys, as one list.
  const wanted = [...envKeys, ...headerKeys];
  // With an agent in view, the hint tells whether the imported connector is attached to that
  // agent; without one, it tells how many managed agents have it. It is false when the candidate
  // is not imported, or when the count is 0, and then falls out of the line below.
  const hint = agent
    ? isImported &&
      (attachedAgentIds.includes(agent.id)
        ? t("mcpConnections.discovery.mountedHint", "已挂到当前 Agent，可在上方列表开关携带。")
        : t("mcpConnections.discovery.importMountedHint", "已接入本机，可在上方列表打开「携带」。"))
    : count > 0 && t("mcpConnections.discovery.enabledAgents", "已启用到 {{count}} 个 Agent", { count });
  // filter(Boolean) drops empty parts before joining, so a candidate without wanted keys or hint
  // shows its path alone, with no stray separator. The spinner needs the exact key "import:" plus
  // this id; any other key merely disables the button.
  return (
    <li className="flex items-center gap-3 px-4 py-2">
      <div className="min-w-0 flex-1">
        <div className="flex min-w-0 items-center gap-1.5">
          <span className="truncate font-semibold">{name}</span>
          <Badge>{source.label}</Badge>
          <Badge>{transportKind.toUpperCase()}</Badge>
          {isImported && <Badge>{t("mcpConnections.discovery.imported", "已接入")}</Badge>}
        </div>
        <OverflowTooltipText text={describeTransport(candidate)} className="font-mono text-sm text-muted" />
        <div className="truncate text-xs text-faint" title={source.path}>
          {[source.path, wanted.join(", "), hint].filter(Boolean).join(" · ")}
        </div>
      </div>
      {canManage && (
        <Button
          size="small"
          disabled={isImported || busyKey !== null}
          loading={busyKey === `import:${id}`}
          onClick={onImport}
        >
          {isImported
            ? t("mcpConnections.discovery.importedButton", "已接入")
            : agent
              ? t("mcpConnections.discovery.importButtonAgentScope", "接入并携带")
              : t("mcpConnections.discovery.importButtonDevice", "接入到本机")}
        </Button>
      )}
    </li>
  );
}
