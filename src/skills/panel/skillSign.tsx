import {
  ChartColumn,
  CodeXml,
  FileText,
  type LucideIcon,
  Palette,
  Puzzle,
  Search,
  Store,
  Workflow,
} from "lucide-react";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { getSkillCategoryGroup, type SkillCategoryGroupId } from "#protocol/skills/skillSemver.ts";
import { cx } from "#src/ui/className.ts";
import { isBuiltInSkill } from "../catalog/records.ts";

const SIGNS: Record<SkillCategoryGroupId, LucideIcon> = {
  data: ChartColumn,
  doc_knowledge: FileText,
  dev_runtime: CodeXml,
  collab_workflow: Workflow,
  media_design: Palette,
  productivity_research: Search,
  business_misc: Store,
};

/** What people gave their skill, or the sign of its category. The name stands beside it. */
export function SkillSign({ skill, className }: { skill: SkillRecord; className?: string }) {
  const group = getSkillCategoryGroup(skill.category);
  const Sign = group ? SIGNS[group] : Puzzle;
  return (
    <span
      aria-hidden
      className={cx(
        "flex size-7 shrink-0 items-center justify-center rounded-control bg-hover text-muted",
        className,
      )}
    >
      {skill.emoji && !isBuiltInSkill(skill) ? skill.emoji : <Sign size={16} />}
    </span>
  );
}
