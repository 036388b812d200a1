/*
 * Shows the published skills that match the search and category, and installs them for the
 * organization. The market query supplies the cards, while the skills prop tells which of them the
 * person already has. An installation enables the skill on the server and refreshes the skills;
 * the installed mark comes from that data and isn't set here.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { type SkillRecord, SKILLS } from "#protocol/api/skills.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Card } from "#src/ui/page.tsx";
import { toast } from "#src/ui/toast.tsx";
import { refreshSkills } from "../catalog/keys.ts";
import { useSkillMarketQuery } from "../catalog/queries.ts";
import { getSkillDisplayName, skillKeyOf } from "../catalog/records.ts";
import { searchedWord } from "../catalog/search.ts";
import { PaginatedCardGrid } from "./paginatedCardGrid.tsx";
import { SkillMarketCard } from "./skillMarketCard.tsx";

interface SkillMarketProps {
  organizationId: string;
  search: string;
  /** Leaves out skills of other categories. */
  chosenFrom: (published: readonly SkillRecord[]) => readonly SkillRecord[];
  /**
   * The skills that there are for the person. What a colleague has published is there, and theirs once they take it.
   */
  skills: readonly SkillRecord[];
  onOpen: (skillKey: string) => void;
}

/** What people have published for everybody on this server. */
export function SkillMarket({ organizationId, search, chosenFrom, skills, onOpen }: SkillMarketProps) {
  const { t } = useTranslation("context");
  const { data: published = [], error, refetch } = useSkillMarketQuery(searchedWord(search), "all");
  const found = chosenFrom(published);
  // The keys of skills being installed. It is a list because several installations can run at
  // once, each with its own busy card.
  const [installing, setInstalling] = useState<readonly string[]>([]);
  const userId = useAuthStore((state) => state.user?.id);
  // Being in skills isn't enough, since a colleague's published skill is there too. It counts once
  // it is enabled, acquired or the person's own.
  const isTaken = ({ enabled, acquired, user_id }: SkillRecord) => enabled || acquired || user_id === userId;
  // A set of keys, so that each card's lookup doesn't search the whole list.
  const owned = new Set(skills.filter(isTaken).map(skillKeyOf));

  const install = async (skill: SkillRecord) => {
    const key = skillKeyOf(skill);
    // Changed through a function because other installations may start or end while this one
    // waits; a list remembered from the click would undo their changes.
    setInstalling((keys) => [...keys, key]);
    try {
      await apiService.call(SKILLS.ENABLE(key), { body: { organization_id: organizationId } });
      // Awaited before the success message and before the busy mark goes. If it fails, the failure
      // message is shown.
      await refreshSkills();
      toast.success(t("skills.agentSkills.attachSuccess", { skillName: getSkillDisplayName(skill) }));
    } catch (error) {
      toast.error(failureText(error, t("skills.agentSkills.attachFailed", "添加失败")));
    }
    // Placed after the try, so the mark is removed after success and failure alike.
    setInstalling((keys) => keys.filter((one) => one !== key));
  };

  // A failure replaces the page only if there are no cards to show; otherwise the cards at hand
  // stay.
  if (error && found.length === 0)
    return (
      <LoadFailure
        title={failureText(error, t("skills.panel.loadFailed", "Skill 列表加载失败"))}
        onRetry={() => void refetch()}
      />
    );
  if (found.length === 0)
    return (
      <Card>
        <EmptyState className="py-8" icon="search" title={t("skills.panel.noMatch", "没有匹配的 Skill")} />
      </Card>
    );
  return (
    <PaginatedCardGrid items={found} keyOf={skillKeyOf}>
      {(skill) => (
        <SkillMarketCard
          skill={skill}
          isInstalled={owned.has(skillKeyOf(skill))}
          isInstalling={installing.includes(skillKeyOf(skill))}
          onInstall={() => void install(skill)}
          onOpen={() => onOpen(skillKeyOf(skill))}
        />
      )}
    </PaginatedCardGrid>
  );
}
