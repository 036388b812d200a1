/*
 * Draws one chip per origin with its icon, name and count. It holds no state: the parent decides
 * which groups appear, which one is active and what a choice does.
 */
import { Building2, type LucideIcon, Package, Store, UserRound } from "lucide-react";
import { useTranslation } from "react-i18next";
import { ChipTabBar } from "#src/ui/chips.tsx";
import type { SkillOriginFilter } from "../catalog/origins.ts";

/**
 * Partial because "all" has no icon; an origin without one gets a chip of text alone.
 */
const ICONS: Partial<Record<SkillOriginFilter, LucideIcon>> = {
  mine: UserRound,
  organization: Building2,
  builtin: Package,
  public_market: Store,
};

interface SkillSourceTabsProps {
  groups: readonly SkillOriginFilter[];
  active: SkillOriginFilter;
  counts: Partial<Record<SkillOriginFilter, number>>;
  onChoose: (group: SkillOriginFilter) => void;
}

/** Tabs for skills by who made them. */
export function SkillSourceTabs({ groups, active, counts, onChoose }: SkillSourceTabsProps) {
  const { t } = useTranslation("context");
  return (
    <ChipTabBar
      value={active}
      onValueChange={onChoose}
      ariaLabel={t("skills.panel.sources", "来源")}
      items={groups.map((value) => {
        const Icon = ICONS[value];
        const name =
          value === "all" ? t("skills.panel.filterAll", "全部") : t(`skills.sourceGroup5.${value}`);
        // A count of 0 is shown, since ?? replaces only null and undefined. "Mine" with 3 reads
        // "Mine 3"; without a count, trim takes off the space left behind. Icon is left out
        // altogether when there is none.
        return { value, label: `${name} ${counts[value] ?? ""}`.trim(), ...(Icon && { Icon }) };
      })}
    />
  );
}
