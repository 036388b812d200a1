import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { Badge } from "#src/ui/badge.tsx";
import { isWorkspaceSkill } from "../catalog/records.ts";
import { getSkillOriginGroup } from "../catalog/origins.ts";

/** From whom a skill comes; one of a working folder says of which. */
export function SkillSourceBadge({ skill, userId }: { skill: SkillRecord; userId: string | undefined }) {
  const { t } = useTranslation("context");
  const workspace = skill.meta?.["workspace_space_name"];
  return (
    <Badge className="max-w-32 truncate">
      {isWorkspaceSkill(skill)
        ? typeof workspace === "string" && workspace
          ? workspace
          : t("skills.panel.mineScope.workspace", "工作空间")
        : t(`skills.sourceGroup5.${getSkillOriginGroup(skill, userId)}`)}
    </Badge>
  );
}
