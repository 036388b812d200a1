import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { cx } from "#src/ui/className.ts";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { MoreMenu } from "#src/ui/moreMenu.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { getSkillDisplayName } from "../catalog/records.ts";
import { SkillSign } from "./skillSign.tsx";

interface SkillRowProps {
  skill: SkillRecord;
  /** Whether the skill looks pale, as nobody uses it. */
  isDimmed?: boolean;
  /** What stands after the name: from whom the skill comes, which version. */
  badges?: ReactNode;
  /** What the skill needs from the person, in place of the description. */
  notice?: ReactNode;
  onOpen: () => void;
  entries?: readonly MenuEntry[];
  /** What stands at the end: whatever switches the skill on. */
  children?: ReactNode;
}

/** A skill in a list; pressed anywhere it opens. */
export function SkillRow({ skill, isDimmed, badges, notice, onOpen, entries = [], children }: SkillRowProps) {
  const name = getSkillDisplayName(skill);
  return (
    <div className="relative flex min-h-12 items-center gap-3 px-4 py-1.5 hover:bg-hover">
      <SkillSign skill={skill} className={cx(isDimmed && "opacity-60")} />
      <div className={cx("min-w-0 flex-1", isDimmed && "text-muted")}>
        <div className="flex min-w-0 items-center gap-2">
          <button
            type="button"
            onClick={onOpen}
            className="min-w-0 truncate text-left font-semibold outline-none after:absolute after:inset-0 focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
          >
            {name}
          </button>
          {badges}
        </div>
        <div className="flex min-w-0 gap-1 text-sm text-muted">
          {notice && <span className="shrink-0 text-warning">{notice}</span>}
          <OverflowTooltipText text={skill.description ?? ""} className="relative pointer-events-none" />
        </div>
      </div>
      {/* above the surface that opens the skill */}
      <div className="relative flex shrink-0 items-center gap-2">
        <SkillRowActionsMenu name={name} entries={entries} />
        {children}
      </div>
    </div>
  );
}

/** The menu of a skill's row. Without entries there is no button. */
export function SkillRowActionsMenu({ name, entries }: { name: string; entries: readonly MenuEntry[] }) {
  const { t } = useTranslation("context");
  if (!entries.some((entry) => typeof entry === "object")) return null;
  return (
    <MoreMenu label={t("skills.panel.moreActions", "更多操作")} aria-description={name} entries={entries} />
  );
}
