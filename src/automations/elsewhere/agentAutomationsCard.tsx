/*
 * Lists the automations of one agent on its card, with a button that begins a new one for that
 * agent. The list comes from the organization's whole task list and is narrowed down here.
 */
import { Plus } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { Button } from "#src/ui/button.tsx";
import { ListCard } from "#src/ui/page.tsx";
import { TrackerRow } from "../views/trackerRow.tsx";
import { useTrackerTaskList } from "../trackers.ts";
import { createAutomation } from "../model/useTrackerStore.ts";

/** What this agent does by itself for the person who looks. */
export default function AgentAutomationsCard({ agent }: AgentCardProps) {
  const { t } = useTranslation("kivtracker");
  // Until the list has arrived it counts as empty, so the example text stands there meanwhile too.
  const { data = [] } = useTrackerTaskList(agent.organization_id);
  // The query knows only the organization, so the agent's own automations are picked out here by
  // agent_id.
  const own = data.filter(({ agent_id }) => agent_id === agent.id);
  return (
    <ListCard
      title={t("panel.header", "自动化")}
      action={
        <Button
          size="small"
          icon={<Plus size={14} aria-hidden />}
          onClick={() => createAutomation({ agentId: agent.id })}
        >
          {t("panel.add", "添加")}
        </Button>
      }
    >
      {own.map((tracker) => (
        <TrackerRow key={tracker.id} tracker={tracker} />
      ))}
      {own.length === 0 && (
        <li className="px-4 py-3 text-muted">
          {t("panel.agentEmpty", "例如：每个工作日 7:30 检查所有链接")}
        </li>
      )}
    </ListCard>
  );
}
