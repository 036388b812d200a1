/*
 * Lays out the tabs of things an agent can be given, with a bar on top while the choice is made
 * for one agent. Tab and agent live in a store outside the page, so other places can set them
 * before they lead here. Each panel gets the same agent, or null, and has its own error boundary,
 * so one that fails leaves the others standing.
 */
import { ArrowLeft } from "lucide-react";
import { Activity, useEffect, useEffectEvent } from "react";
import { useTranslation } from "react-i18next";
import { useMainNavStore } from "#src/shell/navigation.ts";
import { AgentAvatar } from "#src/spaces/agentAvatar.tsx";
import type { Agent } from "#src/spaces/useAgentStore.ts";
import { Button } from "#src/ui/button.tsx";
import { LateParts } from "#src/ui/lateParts.tsx";
import { PanelErrorBoundary } from "#src/ui/panelErrorBoundary.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";
import { capabilityTabs, useCapabilityPage } from "./marketTabs.ts";

/** Where people find what their agents can be given. */
export default function CapabilityMarketplacePage() {
  const { t, i18n } = useTranslation("context");
  // Null until a tab has been chosen. An id that is not among the present tabs falls back to the
  // first one.
  const { tab: chosen, agent } = useCapabilityPage();
  const tabs = capabilityTabs();
  // what led here is called "Skills"
  const current = tabs.find(({ id }) => id === (chosen ?? "skills")) ?? tabs[0];
  // Runs when the page unmounts. Only the agent is cleared; the chosen tab stays in the store for
  // the next visit.
  const forgetAgent = useEffectEvent(() => useCapabilityPage.setState({ agent: null }));
  // whoever comes here by themselves later chooses for nobody in particular
  useEffect(() => () => forgetAgent(), []);
  // Happens only when there are no tabs at all. It has to stand below the hooks, which must run on
  // every render.
  if (!current) return null;
  // All panels stay mounted, so a search or a scroll position outlives a change of tab; Activity
  // stops the effects of the hidden ones. With one or two tabs the heading is made from their
  // labels, and a single tab gets no tab list.
  return (
    <Tabs
      look="segmented"
      value={current.id}
      onValueChange={(tab) => useCapabilityPage.setState({ tab })}
      data-testid="capability-marketplace-page"
      className="flex-1"
    >
      <header className="flex h-10 shrink-0 items-center gap-4 border-b border-line pr-2 pl-5">
        <h1 className="text-lg font-semibold">
          {tabs.length > 2
            ? t("skills.marketplace.title", "专家、Skill 和连接器")
            : new Intl.ListFormat(i18n.language).format(tabs.map(({ label }) => i18n.t(label)))}
        </h1>
        {tabs.length > 1 && (
          <TabList aria-label={t("skills.marketplace.tabsLabel", "市场分类")}>
            {tabs.map(({ id, label }) => (
              <Tab key={id} value={id}>
                {i18n.t(label)}
              </Tab>
            ))}
          </TabList>
        )}
      </header>
      {agent && <ForAgent agent={agent} />}
      {tabs.map(({ id, Panel }) => (
        <TabPanel key={id} value={id} forceMount className="flex flex-col data-[state=inactive]:hidden">
          <Activity mode={id === current.id ? "visible" : "hidden"}>
            <PanelErrorBoundary name={id}>
              <LateParts>
                <Panel agent={agent} />
              </LateParts>
            </PanelErrorBoundary>
          </Activity>
        </TabPanel>
      ))}
    </Tabs>
  );
}

function ForAgent({ agent }: { agent: Agent }) {
  const { t } = useTranslation("context");
  return (
    <div className="flex h-10 shrink-0 items-center gap-2 border-b border-line bg-sunken px-5">
      <AgentAvatar avatar={agent.avatar} size={24} />
      <span className="min-w-0 flex-1 truncate">
        {t("skills.forAgent.title", "为「{{name}}」选择", { name: agent.name })}
      </span>
      <Button size="small" icon={<ArrowLeft size={14} />} onClick={backToAgent}>
        {t("skills.forAgent.back", "返回 AI 分身")}
      </Button>
    </div>
  );
}

/**
 * Reads the store at the moment of the click, so the bar needs no subscription to it.
 */
const backToAgent = () => useMainNavStore.getState().setCurrentTab("agents");
