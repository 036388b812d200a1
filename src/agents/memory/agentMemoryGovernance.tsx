/*
 * Builds the memory card of an agent, with an overview tab, a records tab, a switch for
 * note-taking and an export menu. The switch belongs to the organisation, while the records and
 * the export belong to the agent. useMemoryEnabled supplies one value to the switch, the notice,
 * the overview and the export's wording. The open tab is worked out on each render from the
 * person's last choice and from the note that the workbench store asks to show.
 */
import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { Button } from "#src/ui/button.tsx";
import { Menu, MenuContent, MenuItem, MenuTrigger } from "#src/ui/menu.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Switch } from "#src/ui/switch.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { toast } from "#src/ui/toast.tsx";
import { useAgentsWorkbenchStore } from "../useAgentsWorkbenchStore.ts";
import { AgentMemoryRecords } from "./agentMemoryRecords.tsx";
import { AgentMemoryApi, useMemoryEnabled } from "./agentMemoryShared.tsx";
import { reloadMemory } from "./memoryQueries.ts";
import { exportMemory, type MemoryFormat } from "./exportMemory.ts";
import { UserPortraitSection } from "./userPortraitSection.tsx";

const log = createLogger("AgentMemory");

type MemoryTab = "overview" | "records";

/** What an agent knows of its person: they alone see it, switch it on, mend it and have it forgotten. */
export function AgentMemoryGovernance({ agent }: AgentCardProps) {
  const { t } = useTranslation(["agentMemory", "settings", "space"]);
  const organizationId = agent.organization_id;
  const { focusMemoryId, focusNonce } = useAgentsWorkbenchStore();
  // A choice is stored with the focusNonce at which it was made. Choose "overview" at nonce 3 and
  // it holds while the nonce is 3. If the nonce becomes 4 with a focusMemoryId, the choice is
  // outdated and "records" opens. If it becomes 4 without one, "overview" stays.
  const [chosen, setChosen] = useState<{ tab: MemoryTab; focus: number }>();
  // whoever comes for one note sees it, until they choose something else
  const tab =
    chosen && chosen.focus === focusNonce
      ? chosen.tab
      : focusMemoryId
        ? "records"
        : (chosen?.tab ?? "overview");
  // Undefined until the answer is there, which is not the same as false: the notice stays away,
  // the overview shows the portrait, and the switch is disabled.
  const { data: isEnabled } = useMemoryEnabled(organizationId);
  const choose = (next: MemoryTab) => setChosen({ tab: next, focus: focusNonce });
  return (
    <Tabs look="segmented" value={tab} onValueChange={choose}>
      <TitledCard
        title={t("settings:myAgents.memoryTitle", "记忆")}
        aside={<MemorySwitch organizationId={organizationId} isEnabled={isEnabled} />}
        action={
          <div className="flex items-center gap-1">
            <TabList aria-label={t("settings:myAgents.memoryTitle", "记忆")}>
              <Tab value="overview">{t("governance.tabs.overview", "概览")}</Tab>
              <Tab value="records">{t("governance.tabs.records", "全部记录")}</Tab>
            </TabList>
            <ExportMenu agent={agent} isEnabled={isEnabled === true} />
          </div>
        }
      >
        {isEnabled === false && (
          <StatusNotice
            className="mx-4 mt-3"
            title={t("governance.disabledNotice")}
            description={t(
              "governance.enableHint",
              "打开后对这个组织里的所有 AI 分身生效。每次对话告一段落，会再向这次对话的模型提一个问题。",
            )}
          />
        )}
        <TabPanel value="overview">
          {isEnabled === false ? (
            <div className="h-3" />
          ) : (
            <UserPortraitSection agent={agent} onShowRecords={() => choose("records")} />
          )}
        </TabPanel>
        <TabPanel value="records">
          <AgentMemoryRecords agent={agent} highlightMemoryId={focusMemoryId} />
        </TabPanel>
      </TitledCard>
    </Tabs>
  );
}

function MemorySwitch({
  organizationId,
  isEnabled,
}: {
  organizationId: string;
  isEnabled: boolean | undefined;
}) {
  const { t } = useTranslation("agentMemory");
  // The value asked for while a change is under way, otherwise undefined. It takes precedence over
  // isEnabled, so the switch moves at once, and it also disables the switch, so two changes cannot
  // overlap.
  const [wanted, setWanted] = useState<boolean>();
  const change = async (next: boolean) => {
    setWanted(next);
    try {
      await AgentMemoryApi.setEnabled(organizationId, next);
      // Awaited before wanted is cleared, so the switch keeps showing the new value until the
      // reload has settled.
      await reloadMemory(organizationId);
    } catch (error) {
      // A failed save skips the reload. Once wanted is cleared, the switch falls back to
      // isEnabled, and the toast tells why it moved back.
      toast.error(failureText(error, t("errors.actionFailed", "操作失败")));
    } finally {
      setWanted(undefined);
    }
  };
  return (
    <Switch
      aria-label={t("governance.enableLabel", "让 AI 分身记笔记")}
      title={t("governance.enableLabel", "让 AI 分身记笔记")}
      checked={wanted ?? isEnabled ?? false}
      disabled={isEnabled === undefined || wanted !== undefined}
      onCheckedChange={(next) => void change(next)}
      className="align-middle"
    />
  );
}

function ExportMenu({ agent, isEnabled }: { agent: AgentCardProps["agent"]; isEnabled: boolean }) {
  const { t } = useTranslation("agentMemory");
  const [isExporting, setIsExporting] = useState(false);
  // Looks at the selected organisation first, then through the others. The selected one may be
  // absent, hence each?.id, and no match gives "". The selector returns a string, so the new array
  // built on each call causes no extra render.
  const organizationName = useOrganizationStore(
    ({ selectedOrganization, organizations }) =>
      [selectedOrganization, ...organizations].find((each) => each?.id === agent.organization_id)?.name ?? "",
  );
  const save = async (format: MemoryFormat) => {
    setIsExporting(true);
    try {
      // The count has three outcomes: above 0 reports success, exactly 0 says there was nothing to
      // export, and a result without a number shows no toast.
      const count = await exportMemory(agent, organizationName, format);
      if (count) toast.success(t("governance.export.done", { count }));
      else if (count === 0)
        toast({
          description: isEnabled ? t("governance.export.nothing") : t("governance.export.disabledEmpty"),
        });
    } catch (error) {
      log.warn("导出 Agent 记忆失败", agent.id, error);
      toast.error(failureText(error, t("errors.exportFailed", "导出失败")));
    } finally {
      // Runs on success and on failure alike, else the button would keep its loading state.
      setIsExporting(false);
    }
  };
  return (
    <Menu>
      <MenuTrigger>
        <Button size="small" variant="quiet" loading={isExporting}>
          {t("governance.export.menu", "导出")}
          <ChevronDown size={14} aria-hidden />
        </Button>
      </MenuTrigger>
      <MenuContent align="end">
        <MenuItem onSelect={() => void save("markdown")}>Markdown</MenuItem>
        <MenuItem onSelect={() => void save("json")}>JSON</MenuItem>
      </MenuContent>
    </Menu>
  );
}
