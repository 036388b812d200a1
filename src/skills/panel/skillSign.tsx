import {
  Blocks,
  ChartColumn,
  CodeXml,
  FileText,
  type LucideIcon,
  Palette,
  Presentation,
  Puzzle,
  Search,
  Store,
  Table2,
  Timer,
  Workflow,
} from "lucide-react";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { getSkillCategoryGroup, type SkillCategoryGroupId } from "#protocol/skills/skillSemver.ts";
import { skillKeyToLocalSlug } from "#protocol/skills/names.ts";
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

/** The signs of Norvane's own skills, which are about things that have a sign everywhere. */
const OF_BUILT_IN: Readonly<Record<string, LucideIcon>> = {
  automations: Timer,
  nimlets: Puzzle,
  slides: Presentation,
  tables: Table2,
  "writing-skills": Blocks,
};

/** The sign that people gave their skill, or that of its category. The name stands beside it. */
export function SkillSign({ skill, className }: { skill: SkillRecord; className?: string }) {
  const group = getSkillCategoryGroup(skill.category);
  const isBuiltIn = isBuiltInSkill(skill);
  const own = isBuiltIn ? OF_BUILT_IN[skillKeyToLocalSlug(skill.skill_key ?? "")] : undefined;
  const Sign = own ?? (group ? SIGNS[group] : Blocks);
  return (
    <span
      aria-hidden
      className={cx(
        "flex size-7 shrink-0 items-center justify-center rounded-control bg-hover text-muted",
        className,
      )}
    >
      {skill.emoji && !isBuiltIn ? skill.emoji : <Sign size={16} />}
    </span>
  );
}
