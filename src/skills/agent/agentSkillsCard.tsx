/*
 * Shows the skills that one agent carries, lets people open or take back a skill, and leads to
 * where more are added. Two queries feed it: the agent's links say what is carried and in which
 * state, and the library's records supply the details. They are joined by the canonical key, and a
 * link without a record gets a makeshift one. Taking a skill back goes through a confirm dialog,
 * then a request, then a refresh of the skill queries, which brings the new list.
 */
import { Plus } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { CarriedSkill, SkillRecord } from "#protocol/api/skills.ts";
import { AGENT } from "#protocol/api/agent.ts";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import type { AgentCardProps } from "#src/spaces/agentCards.ts";
import { Button } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { TitledCard } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import { VirtualList } from "#src/ui/virtualList.tsx";
import { useSkillLibraryContextSpaceId } from "../catalog/contextSpace.ts";
import { refreshSkills } from "../catalog/keys.ts";
import { useAgentSkillsQuery, useSkillLocalChanges, useSkillsQuery } from "../catalog/queries.ts";
import { getSkillDisplayName, isBuiltInSkill, skillKeyOf } from "../catalog/records.ts";
import { usePendingSwitches, pendingKey } from "../catalog/switches.ts";
import { openCapabilities } from "../marketTabs.ts";
import { useSkillList } from "../panel/useSkillList.tsx";
import { CarriedSkillRow } from "./carriedSkillRow.tsx";

const log = createLogger("AgentSkills");

/** How many skills show at first. */
const FEW = 6;
/**
 * Used both as the list's row height and for the space held while loading, so a change keeps the
 * two in step.
 */
const ROW_PX = 44;
/**
 * Height of the "show all" line. While loading, the card holds 6 × 44 + 8 + 32 = 304 px: the first
 * rows, a little padding and this line.
 */
const MORE_PX = 32;

/** The skills that an agent carries. */
export default function AgentSkillsCard({ agent }: AgentCardProps) {
  const { t } = useTranslation(["context", "settings", "space"]);
  const userId = useAuthStore((state) => state.user?.id);
  // `data` stays undefined until the links are there, which is how the card tells loading or
  // failure from an agent that carries nothing.
  const { data, isError, refetch } = useAgentSkillsQuery(agent.id);
  const { skills = [] } = useSkillsQuery(useSkillLibraryContextSpaceId(), agent.id);
  const { statusOf, show, overlays } = useSkillList(agent.organization_id, skills);
  const pending = usePendingSwitches();
  const changed = useSkillLocalChanges(agent.organization_id, skills);
  // The link that the confirm dialog asks about; null means that the dialog is shut.
  const [detached, setDetached] = useState<CarriedSkill | null>(null);
  // Goes from false to true and not back: once the whole list is shown, it stays so while the card
  // is mounted.
  const [isWhole, setWhole] = useState(false);
  // Also decides whether a row can be opened: a link whose key is missing here gets no onOpen,
  // since the library has nothing to show for it.
  const known = new Map(skills.map((skill) => [skillKeyOf(skill), skill]));

  // Falls back on a record made from the link itself, so names and the built-in check work for
  // unlisted skills too. Its skill_id may be just the canonical key.
  const skillOf = (link: CarriedSkill) => known.get(link.skill_canonical_key) ?? recordOf(link);
  // what people have added themselves stands before what every agent has
  const isBuiltIn = (link: CarriedSkill) => isBuiltInSkill(skillOf(link));
  // The flags count as 0 and 1, and the sort is stable, so the order within both groups is kept:
  // built-in A, own B, built-in C, own D becomes B, D, A, C. toSorted returns a new array and
  // leaves the query's data untouched.
  const carried = data?.toSorted((one, other) => Number(isBuiltIn(one)) - Number(isBuiltIn(other)));

  // Takes the skill from this agent alone; the record in the library isn't deleted.
  const detach = async (link: CarriedSkill) => {
    const key = link.skill_canonical_key;
    try {
      await apiService.call(AGENT.DETACH_SKILL(agent.id, key), { method: "DELETE" });
      // Awaited before the success toast, so the message waits for the refresh.
      await refreshSkills();
      toast.success(t("skills.agentSkills.detachSuccess", { skillName: getSkillDisplayName(skillOf(link)) }));
    } catch (error) {
      log.error("收回携带集技能失败", { agentId: agent.id, key, error });
      toast.error(failureText(error, t("skills.agentSkills.detachFailed", "收回失败")));
      // Thrown again so that the confirm dialog, which gets this promise from onConfirm, sees the
      // failure too.
      throw error;
    }
  };

  // Loaded links come before isError, so a list that is there isn't replaced by the error text.
  // Without links it is the error with a retry, or else the spinner. The button for the whole list
  // needs more than FEW links: six show without it, seven bring it with the count 7.
  return (
    <TitledCard
      title={t("settings:myAgents.workbench.skillsPreview", "携带的 Skill")}
      action={
        <Button size="small" icon={<Plus size={14} />} onClick={() => openCapabilities("skills", agent)}>
          {t("skills.agentSkills.add", "添加")}
        </Button>
      }
    >
      {carried?.length ? (
        <VirtualList
          inPage
          role="list"
          items={isWhole ? carried : carried.slice(0, FEW)}
          keyOf={(link) => link.skill_canonical_key}
          rowHeight={ROW_PX}
          className="py-1"
        >
          {(link) => {
            const skill = skillOf(link);
            // A switch still on its way wins over the stored state, and `??` lets a pending false
            // count as well. For the notice, the text from statusOf goes before the badge for
            // local changes, so a skill with both shows the status.
            return (
              <CarriedSkillRow
                link={{ ...link, enabled: pending[pendingKey(skill, agent.id)] ?? link.enabled }}
                skill={skill}
                userId={userId}
                notice={
                  statusOf(skill).text ??
                  (changed.has(link.skill_canonical_key)
                    ? t("skills.localChanges.badge", "已修改")
                    : undefined)
                }
                onOpen={
                  known.has(link.skill_canonical_key) ? () => show(link.skill_canonical_key) : undefined
                }
                agent={agent}
                onDetach={() => setDetached(link)}
              />
            );
          }}
        </VirtualList>
      ) : (
        <div
          // the cards below stay where they are: Norvane's own skills fill the few rows at the least
          style={carried || isError ? undefined : { height: FEW * ROW_PX + 8 + MORE_PX }}
          className="flex items-center gap-2 px-4 py-3 text-muted"
        >
          {carried ? (
            t("skills.agentSkills.empty", "它还没有携带 Skill")
          ) : isError ? (
            <>
              {t("skills.panel.loadFailed", "Skill 列表加载失败")}
              <Button variant="link" size="small" onClick={() => void refetch()}>
                {t("skills.panel.retry", "重试")}
              </Button>
            </>
          ) : (
            <Spinner late size={14} />
          )}
        </div>
      )}
      {!isWhole && carried && carried.length > FEW && (
        <div style={{ height: MORE_PX }} className="px-2">
          <Button variant="quiet" size="small" onClick={() => setWhole(true)}>
            {t("space:mcpConnections.tools.showAll", "显示全部 {{count}} 个", { count: carried.length })}
          </Button>
        </div>
      )}
      {overlays}
      <ConfirmDialog
        open={detached !== null}
        onOpenChange={() => setDetached(null)}
        title={t("skills.agentSkills.detachConfirm", "从「{{agent}}」收回「{{skill}}」？", {
          agent: agent.name,
          skill: detached ? getSkillDisplayName(skillOf(detached)) : "",
        })}
        description={t("skills.agentSkills.detachHint", "Skill 仍留在你的技能库里。")}
        confirmText={t("skills.agentSkills.detachAction", "收回")}
        onConfirm={() => detach(detached!)}
      />
    </TitledCard>
  );
}

/** The record of a skill that no list has, as one of another workspace's folder. */
const recordOf = ({
  skill_canonical_key,
  skill_id,
  name,
  description,
  source,
}: CarriedSkill): SkillRecord => ({
  skill_key: skill_canonical_key,
  skill_id: skill_id ?? skill_canonical_key,
  name,
  description,
  source: source ?? "user",
});
