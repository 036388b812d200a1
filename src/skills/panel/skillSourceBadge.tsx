import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { Badge } from "#src/ui/badge.tsx";
import { isWorkspaceSkill, skillKeyOf } from "../catalog/records.ts";
import { getSkillOriginGroup } from "../catalog/origins.ts";

interface SkillSourceProps {
  skill: SkillRecord;
  userId: string | undefined;
}

/** Says from whom a skill comes; for one of a working folder, from which. */
export function SkillSource({ skill, userId }: SkillSourceProps) {
  const { t } = useTranslation("context");
  // "workspace:<id>/<where it lies>"
  const [, workspaceId] = /^workspace:([^/]+)/.exec(skillKeyOf(skill)) ?? [];
  const workspace = useSpaceStore(({ spaces }) => spaces.find(({ id }) => id === workspaceId)?.name.trim());
  if (isWorkspaceSkill(skill)) return workspace || t("skills.panel.mineScope.workspace", "工作空间");
  // where filters speak of many
  return t(`skills.sourceGroup5.${getSkillOriginGroup(skill, userId)}`, { count: 1 });
}

export const SkillSourceBadge = (source: SkillSourceProps) => (
  <Badge className="max-w-32 truncate">
    <SkillSource {...source} />
  </Badge>
);
