/*
 * Lists a connector's tools, at first no more than six, with a button that shows the rest. The
 * displayed name is for reading; callName is the list key and the name under which AgentPermission
 * gets the tool. That control appears only while an agent is given, and mayChange goes through to
 * it unchanged.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { McpToolSummary } from "#protocol/connectors/records.ts";
import { AgentPermission } from "#src/spaces/agentPermission.tsx";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";

const FIRST = 6;

interface ToolListProps {
  tools: readonly McpToolSummary[];
  /** The agent whose rights for each tool show. */
  agent: Agent | null;
  mayChange: boolean;
}

/** The tools of a connector, in its own words. */
export function ToolList({ tools, agent, mayChange }: ToolListProps) {
  const { t } = useTranslation("space");
  // Only ever set to true: an opened list stays whole until the component is unmounted, even when
  // other tools come in.
  const [isWhole, setIsWhole] = useState(false);
  // Of 8 tools 6 are shown above a button that names 8; with 6 or fewer the slice has them all and
  // no button follows.
  const shown = isWhole ? tools : tools.slice(0, FIRST);
  // Stands behind the hooks, since React needs them called in the same order when an empty list
  // fills up.
  if (tools.length === 0) return null;
  return (
    <section aria-label={t("mcpConnections.tools.title", "工具")} className="border-t border-line pt-3">
      <h3 className="mb-1 font-semibold">{t("mcpConnections.tools.title", "工具")}</h3>
      <ul>
        {shown.map(({ name, callName, description, readsOnly }) => (
          <li key={callName} className="flex min-h-10 items-center gap-2 py-1">
            <div className="min-w-0 flex-1">
              <div className="flex min-w-0 items-center gap-1.5">
                <code className="truncate font-mono text-sm">{name}</code>
                {readsOnly && <Badge>{t("mcpConnections.tools.readsOnly", "只读")}</Badge>}
              </div>
              <OverflowTooltipText text={description} className="text-sm text-muted" />
            </div>
            {agent && <AgentPermission agent={agent} name={callName} label={name} mayChange={mayChange} />}
          </li>
        ))}
      </ul>
      {tools.length > FIRST && !isWhole && (
        <Button variant="link" size="small" onClick={() => setIsWhole(true)}>
          {t("mcpConnections.tools.showAll", "显示全部 {{count}} 个", { count: tools.length })}
        </Button>
      )}
    </section>
  );
}
