import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { LateParts } from "#src/ui/lateParts.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { Tab, TabList, TabPanel, Tabs } from "#src/ui/tabs.tsx";

export type SidebarTab = "files" | "git" | "search";

export interface CodeSidebarTabsProps {
  value: SidebarTab;
  onChange: (tab: SidebarTab) => void;
  /** Called when somebody pressed the tab, also one that shows already. */
  onPress: (tab: SidebarTab) => void;
  files: ReactNode;
  /** What shows of git; missing where there is no repository. */
  git: ReactNode;
  search: ReactNode;
}

/** What stands beside the code. All of it stays as it is while another tab shows. */
export function CodeSidebarTabs({ value, onChange, onPress, files, git, search }: CodeSidebarTabsProps) {
  const { t } = useTranslation("kivcode");
  const tabs = [
    { tab: "files", label: t("sidebar.filesSection", "目录"), panel: files },
    { tab: "git", label: t("sidebar.gitSection", "Git"), panel: git },
    { tab: "search", label: t("sidebar.searchSection", "搜索"), panel: search },
  ] as const;
  const shown = tabs.filter(({ panel }) => panel);
  return (
    <Tabs
      look="segmented"
      value={shown.some(({ tab }) => tab === value) ? value : "files"}
      onValueChange={onChange}
      className="flex-1"
    >
      <div className="flex h-10 shrink-0 items-center px-2">
        <TabList aria-label={t("sidebar.tools", "代码工具")} className="flex w-full">
          {shown.map(({ tab, label }) => (
            <Tab key={tab} value={tab} onClick={() => onPress(tab)} className="min-w-0 flex-1">
              <span className="truncate">{label}</span>
            </Tab>
          ))}
        </TabList>
      </div>
      {shown.map(({ tab, panel }) => (
        <TabPanel
          key={tab}
          value={tab}
          forceMount
          // its own controls are the stops
          tabIndex={-1}
          className="flex flex-col data-[state=inactive]:hidden"
        >
          {/* one that still loads hides none of the others, in which somebody may write */}
          <LateParts fallback={<Spinner late size={16} className="m-auto text-muted" />}>{panel}</LateParts>
        </TabPanel>
      ))}
    </Tabs>
  );
}
