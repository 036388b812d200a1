/*
 * Shows on a button how many of the given agents have the connector, and opens a list with a
 * checkbox for each. It keeps no ticks of its own: a click calls onToggle, and the tick follows
 * once the caller passes a connection with changed attachedAgentIds.
 */
import { ChevronDown } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { McpConnection } from "#protocol/connectors/records.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "#src/ui/popover.tsx";

interface McpAgentAttachPopoverProps {
  connection: McpConnection;
  agents: readonly Pick<Agent, "id" | "name">[];
  /**
   * Holds the checkboxes as well as the trigger, so a list that is already open cannot start a
   * second change while the first one runs.
   */
  disabled?: boolean;
  /**
   * The second argument is the state wanted after the click, not the present one.
   */
  onToggle: (agentId: string, isAttached: boolean) => void;
}

/** Which agents have the connector, each changed at once. */
export function McpAgentAttachPopover({
  connection,
  agents,
  disabled,
  onToggle,
}: McpAgentAttachPopoverProps) {
  const { t } = useTranslation("space");
  const { attachedAgentIds } = connection;
  // Counts along the given agents, not along the attached ids. With "a" and "z" attached and "a"
  // and "b" given, the count is 1; with "z" alone it is 0, and the button asks to choose agents.
  const count = agents.filter(({ id }) => attachedAgentIds.includes(id)).length;
  return (
    <Popover>
      <PopoverTrigger>
        <Button variant="quiet" size="small" disabled={disabled} className="-ml-1.5 max-w-full">
          <span className="truncate">
            {count > 0
              ? t("mcpConnections.spaceAttach.countLabel", "已启用到 {{count}} 个 Agent", { count })
              : t("mcpConnections.spaceAttach.selectLabel", "选择启用的 Agent")}
          </span>
          <ChevronDown size={14} aria-hidden className="shrink-0" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end">
        <h3 className="font-semibold">{t("mcpConnections.spaceAttach.title", "启用到哪些 Agent")}</h3>
        <p className="mb-2 text-sm text-muted">
          {t("mcpConnections.spaceAttach.hint", "勾选后该 Agent 即可调用此 MCP 的工具。")}
        </p>
        {agents.map(({ id, name }) => (
          <Checkbox
            key={id}
            checked={attachedAgentIds.includes(id)}
            disabled={disabled}
            onCheckedChange={(isOn) => onToggle(id, isOn)}
            className="min-h-7 items-center"
          >
            {name}
          </Checkbox>
        ))}
        {agents.length === 0 && (
          <p className="text-muted">{t("mcpConnections.spaceAttach.empty", "没有可用的 Agent")}</p>
        )}
      </PopoverContent>
    </Popover>
  );
}
