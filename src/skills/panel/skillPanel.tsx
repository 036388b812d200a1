/*
 * Shows an organization's skills as a searchable list with tabs by origin, and the published ones
 * of the market on a tab of their own. Records come from two queries; the chosen tab narrows them
 * first, then the category, then the search text, and rows are drawn from what is left. Tab and
 * filters are state of the panel, while the open skill and the dialogs about it belong to
 * useSkillList: rows, market and import dialog call its show, and its overlays are drawn after the
 * list. The hooks run before the exit for a missing organization, so they have to cope with having
 * none.
 */
import { Blocks, Download, Search } from "lucide-react";
import { useDeferredValue, useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import {
  formatSkillVersionLabel,
  getSkillCategoryGroup,
  groupSkillsByCategory,
  type SkillCategoryGroupId,
} from "#protocol/skills/skillSemver.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { type Agent, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Card } from "#src/ui/page.tsx";
import { Select } from "#src/ui/select.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import {
  getSkillOriginGroup,
  matchesSkillOriginFilter,
  SKILL_ORIGIN_FILTERS,
  type SkillOriginFilter,
} from "../catalog/origins.ts";
import { useSkillLocalChanges, useSkillMarketQuery, useSkillsQuery } from "../catalog/queries.ts";
import { isWorkspaceSkill, skillKeyOf } from "../catalog/records.ts";
import { searchSkills } from "../catalog/search.ts";
import { SkillImportDialog } from "../importing/skillImportDialog.tsx";
import { SkillMarket } from "./skillMarket.tsx";
import { SkillRow } from "./skillRow.tsx";
import { SkillSourceBadge } from "./skillSourceBadge.tsx";
import { SkillSourceTabs } from "./skillSourceTabs.tsx";
import { SkillSwitch } from "./skillSwitch.tsx";
import { useSkillList } from "./useSkillList.tsx";

/**
 * Also what the filters go back to on a change of tab. "all" is no group id, so it matches no
 * category and filters nothing.
 */
const DEFAULT_SKILL_FILTERS = { search: "", category: "all" };

/**
 * Keyed by the full set of group ids, so a group added to the type does not compile until it has a
 * text here.
 */
const CATEGORY_GROUPS: Record<SkillCategoryGroupId, TextKey> = {
  data: "context:skills.panel.categoryGroup.data",
  doc_knowledge: "context:skills.panel.categoryGroup.docKnowledge",
  dev_runtime: "context:skills.panel.categoryGroup.devRuntime",
  collab_workflow: "context:skills.panel.categoryGroup.collabWorkflow",
  media_design: "context:skills.panel.categoryGroup.mediaDesign",
  productivity_research: "context:skills.panel.categoryGroup.productivityResearch",
  business_misc: "context:skills.panel.categoryGroup.businessMisc",
};

interface SkillPanelProps {
  /**
   * Handed to the skills query as it is, null included.
   */
  spaceId: string | null;
  /** Who gets what is switched on; without one it is all that carry the skill. */
  agent?: Agent | null;
}

/** All skills that there are for a person: found, looked at, taken in, switched on. */
export function SkillPanel({ spaceId, agent = null }: SkillPanelProps) {
  const { t, i18n } = useTranslation("context");
  const userId = useAuthStore((state) => state.user?.id);
  // The id alone is selected, so other changes to the selected agent don't render the panel again.
  const atWork = useAgentStore((state) => state.selectedAgent?.id ?? null);
  // A given agent goes before the selected one, so a panel about one agent asks for that agent's
  // skills whoever is selected elsewhere.
  const { organizationId, skills, error, refetch } = useSkillsQuery(spaceId, agent?.id ?? atWork);
  const isAlone = useOrganizationStore((state) => state.isPersonalContext());
  // Asked without search text or category, since this list feeds the tab's count and its
  // categories. While it loads it is empty, which hides the market's tab.
  const published = useSkillMarketQuery("", "all").data ?? [];
  const all = skills ?? [];
  // Hooks can't be skipped, so without an organization this one gets an empty id and the panel
  // leaves further down.
  const changed = useSkillLocalChanges(organizationId ?? "", all);
  // The open skill is looked up by key in this list, so published ones must be in it or show would
  // open nothing for them. The person's own list comes first: where both hold the same key, the
  // lookup takes that record and not the market's.
  const { statusOf, entriesFor, show, overlays } = useSkillList(organizationId, [...all, ...published]);

  const [origin, setOrigin] = useState<SkillOriginFilter>("all");
  // Search and category lie in one object so that a change of tab can reset both at once.
  const [filters, setFilters] = useState(DEFAULT_SKILL_FILTERS);
  // The input shows filters.search at once, while the list follows with this deferred value, so
  // typing stays quick with many skills.
  const search = useDeferredValue(filters.search);
  const [isImporting, setIsImporting] = useState(false);
  // Must stay below the last hook: React needs the same hooks in the same order on every render,
  // also when the organization comes or goes. From here on organizationId is a string.
  if (!organizationId) return <NoOrganization />;

  // Takes the filter first and gives back a test for one skill, so that it can be handed to filter
  // for the counts and for the chosen tab alike.
  const isIn = (filter: SkillOriginFilter) => (skill: SkillRecord) =>
    matchesSkillOriginFilter(skill, filter, userId, organizationId);
  // Counted before category and search, so the numbers on the tabs stay put while somebody types.
  const counts: Record<string, number> = Object.fromEntries(
    SKILL_ORIGIN_FILTERS.map((group) => [group, all.filter(isIn(group)).length]),
  );
  // Published skills come from their own query and not from the list counted above, so this count
  // is set by hand. There is no count for "all" here: it reads as undefined, which is not 0, and
  // so that tab stays even with no skills. With 0 of the organization its tab shows for a member,
  // but not in a personal context.
  counts["public_market"] = published.length;
  // a market without anything is none, and whoever is alone shares with nobody
  const groups = (["all", ...SKILL_ORIGIN_FILTERS] as const).filter(
    (group) => counts[group] !== 0 || group === "mine" || (group === "organization" && !isAlone),
  );
  const isMarket = origin === "public_market";
  // The rest of the panel works on this list, whichever query it came from.
  const ofOrigin = isMarket ? published : all.filter(isIn(origin));
  // Built from the whole tab and not from what the search found, so the choices don't shrink while
  // somebody types.
  const categories = groupSkillsByCategory(ofOrigin);
  // the last one of a category may have gone
  const isChosen = categories.some(({ groupId }) => (groupId ?? "") === filters.category);
  // Lets everything through unless the chosen category exists in this tab. Skills without a group
  // compare as "", the same value that their entry in the select carries. The market gets this
  // function too, so both lists follow one rule.
  const inCategory = (skills: readonly SkillRecord[]) =>
    isChosen
      ? skills.filter(({ category }) => (getSkillCategoryGroup(category) ?? "") === filters.category)
      : skills;
  // Category first, then text. These are the rows for the tabs other than the market, which is
  // handed the search and the category filter instead.
  const found = searchSkills(inCategory(ofOrigin), search);

  // With an agent both flags must be true: a skill with enabled true and agent_enabled unset
  // counts as off. Without one only enabled is asked. An undefined flag is off in either case.
  const isOn = (skill: SkillRecord) =>
    agent ? skill.agent_enabled === true && skill.enabled === true : skill.enabled === true;
  // The order of the cases below matters. The market comes first as it doesn't wait for the
  // person's own list. An error shows only while there are no skills at all, so a failed reload
  // doesn't take away rows that are still held. No list and no error means loading, and only a
  // list that is there can be called empty.
  return (
    <div className="flex min-h-0 flex-col gap-4">
      <div className="flex flex-wrap items-center gap-2">
        <SkillSourceTabs
          groups={groups}
          active={origin}
          counts={{ ...counts, all: all.length }}
          onChoose={(group) => {
            // Pressing the tab that is already active keeps search and category; another tab
            // starts afresh, as its categories may differ.
            if (group !== origin) setFilters(DEFAULT_SKILL_FILTERS);
            setOrigin(group);
          }}
        />
        <div className="flex flex-[1_1_21rem] items-center justify-end gap-2">
          <Input
            type="search"
            icon={<Search />}
            aria-label={t("skills.panel.search", "搜索 Skill")}
            placeholder={t("skills.panel.search", "搜索 Skill")}
            value={filters.search}
            onChange={(event) => setFilters({ ...filters, search: event.target.value })}
            boxClassName="w-44! min-w-24 shrink"
          />
          {categories.length > 1 && (
            <Select
              aria-label={t("skills.categoryDialog.fieldLabel", "分类")}
              value={filters.category}
              onValueChange={(category) => setFilters({ ...filters, category })}
              options={[
                { value: "all", label: t("skills.panel.allCategories", "全部分类") },
                ...categories.map(({ groupId }) => ({
                  value: groupId ?? "",
                  label: i18n.t(
                    groupId ? CATEGORY_GROUPS[groupId] : "context:skillMarket.category.unclassified",
                  ),
                })),
              ]}
            />
          )}
          <Button variant="primary" icon={<Download size={16} />} onClick={() => setIsImporting(true)}>
            {t("skills.importDialog.open", "导入")}
          </Button>
        </div>
      </div>
      {isMarket ? (
        <SkillMarket
          organizationId={organizationId}
          search={search}
          chosenFrom={inCategory}
          skills={all}
          onOpen={show}
        />
      ) : error && !skills ? (
        <StatusNotice
          tone="danger"
          title={t("skills.panel.loadFailed", "Skill 列表加载失败")}
          actions={
            <Button size="small" onClick={refetch}>
              {t("skills.panel.retry", "重试")}
            </Button>
          }
        />
      ) : !skills ? (
        <ListRowsSkeleton />
      ) : found.length === 0 ? (
        <Card>
          <NothingFound isSearch={search.trim() !== ""} onImport={() => setIsImporting(true)} />
        </Card>
      ) : (
        <Card className="overflow-hidden">
          <VirtualList
            inPage
            role="list"
            aria-label={t("skills.panel.list", "Skill")}
            items={found}
            keyOf={skillKeyOf}
            rowHeight={53}
            listClassName="divide-y divide-line"
          >
            {(skill) => (
              <SkillRow
                skill={skill}
                isDimmed={!isOn(skill)}
                badges={
                  <>
                    {origin === "all" && <SkillSourceBadge skill={skill} userId={userId} />}
                    <VersionBadge skill={skill} userId={userId} />
                    {changed.has(skillKeyOf(skill)) && (
                      <Badge>{t("skills.localChanges.badge", "已修改")}</Badge>
                    )}
                  </>
                }
                notice={statusOf(skill).text}
                entries={entriesFor(skill)}
                onOpen={() => show(skillKeyOf(skill))}
              >
                <SkillSwitch
                  skill={skill}
                  organizationId={organizationId}
                  // one of a working folder is on for the agent that works there
                  agentId={agent?.id ?? (isWorkspaceSkill(skill) ? atWork : null)}
                  isOn={isOn(skill)}
                />
              </SkillRow>
            )}
          </VirtualList>
        </Card>
      )}
      {isImporting && (
        <SkillImportDialog
          organizationId={organizationId}
          agent={agent}
          onClose={() => setIsImporting(false)}
          onImported={show}
        />
      )}
      {overlays}
    </div>
  );
}

/** The version of a skill; of what Norvane brings nobody counts them. */
function VersionBadge({ skill, userId }: { skill: SkillRecord; userId: string | undefined }) {
  // A skill without a label is formatted as an empty text, and an empty result draws no badge.
  const version = formatSkillVersionLabel(skill.installed_version_label ?? "");
  if (!version || getSkillOriginGroup(skill, userId) === "builtin") return null;
  return <span className="shrink-0 text-xs text-faint tabular-nums">{version}</span>;
}

/**
 * Tells a search without a match from a tab without skills; only the second offers the import. A
 * chosen category can't empty the list by itself, because it counts only while the tab has a skill
 * in it.
 */
function NothingFound({ isSearch, onImport }: { isSearch: boolean; onImport: () => void }) {
  const { t } = useTranslation("context");
  // The caller trims the text, so blanks alone don't count as a search.
  if (isSearch)
    return (
      <EmptyState className="py-8" icon="search" title={t("skills.panel.noMatch", "没有匹配的 Skill")} />
    );
  return (
    <EmptyState
      className="py-8"
      icon={<Blocks size={28} strokeWidth={1.5} aria-hidden />}
      title={t("skills.panel.empty", "这里还没有 Skill")}
      description={t(
        "skills.panel.emptyDescription",
        "导入一个 Skill，或在对话里告诉 Agent：“把这个做法写成 Skill”。",
      )}
      action={<Button onClick={onImport}>{t("skills.importDialog.open", "导入")}</Button>}
    />
  );
}

/**
 * Takes its text from the "settings" namespace, unlike the rest of the panel, which uses
 * "context".
 */
function NoOrganization() {
  const { t } = useTranslation("settings");
  return (
    <EmptyState
      className="py-16"
      icon={<Blocks size={28} strokeWidth={1.5} aria-hidden />}
      title={t("skillLibrary.emptyNoOrganization", "请先选择或创建一个组织，技能库会按组织展示可用技能。")}
    />
  );
}
