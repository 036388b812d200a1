/*
 * Lists an agent's skills in one workspace as rows with a badge, a notice and a switch, above a
 * button that leads to the whole library. The query supplies the skills and their organization, a
 * filter picks those that belong here, and `useSkillList` adds the status, the menu entries and
 * the overlays that are rendered at the end.
 */
import { Blocks } from "lucide-react";
import { useTranslation } from "react-i18next";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { useAgentSettingsSheetStore } from "#src/spaces/useAgentSettingsSheetStore.ts";
import { Button } from "#src/ui/button.tsx";
import { Card } from "#src/ui/page.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useSkillsQuery } from "./catalog/queries.ts";
import { isWorkspaceSkill, skillKeyOf } from "./catalog/records.ts";
import { openCapabilities } from "./marketTabs.ts";
import { SkillRow } from "./panel/skillRow.tsx";
import { SkillSourceBadge } from "./panel/skillSourceBadge.tsx";
import { SkillSwitch } from "./panel/skillSwitch.tsx";
import { useSkillList } from "./panel/useSkillList.tsx";

function openAll(): void {
  // The sheet is closed first, so it isn't left open once the library is asked for.
  useAgentSettingsSheetStore.getState().close();
  openCapabilities("skills");
}

interface SpaceSkillsSectionProps {
  spaceId: string;
  agentId: string | null;
}

/** What an agent has in one workspace: the skills of its folder, and those that it carries everywhere. */
export function SpaceSkillsSection({ spaceId, agentId }: SpaceSkillsSectionProps) {
  const { t } = useTranslation("context");
  const userId = useAuthStore((state) => state.user?.id);
  const { organizationId, skills } = useSkillsQuery(spaceId, agentId);
  // Until the skills arrive this is an empty list, so that `useSkillList` can run before the early
  // return below: hooks must be called in the same order at each render.
  const here = (skills ?? []).filter((skill) => isWorkspaceSkill(skill) || skill.installed);
  const { statusOf, entriesFor, show, overlays } = useSkillList(organizationId, here);
  if (!skills) return <Spinner late className="mx-auto text-muted" />;
  return (
    <>
      <Card className="divide-y divide-line overflow-hidden">
        {here.map((skill) => {
          // Both flags must be exactly true. A missing value counts as off, which dims the row and
          // is what the switch shows.
          const isOn = skill.agent_enabled === true && skill.enabled === true;
          return (
            <SkillRow
              key={skillKeyOf(skill)}
              skill={skill}
              isDimmed={!isOn}
              badges={<SkillSourceBadge skill={skill} userId={userId} />}
              notice={statusOf(skill).text}
              entries={entriesFor(skill)}
              onOpen={() => show(skillKeyOf(skill))}
            >
              <SkillSwitch skill={skill} organizationId={organizationId!} agentId={agentId} isOn={isOn} />
            </SkillRow>
          );
        })}
      </Card>
      <Button className="self-start" icon={<Blocks size={16} />} onClick={openAll}>
        {t("skills.panel.openLibrary", "全部 Skill")}
      </Button>
      {overlays}
    </>
  );
}
