/*
 * Draws one published skill as a card with its sign, name, version, homepage link, description and
 * tags, and a button to install it. It keeps no state: the parent says whether the skill is
 * installed or being installed, and clicks go back through onInstall and onOpen.
 */
import { Check, Download } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { formatSkillVersionLabel } from "#protocol/skills/skillSemver.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { CardName } from "#src/ui/cardName.tsx";
import { OverflowTooltipText } from "#src/ui/overflowText.tsx";
import { getSkillDisplayName } from "../catalog/records.ts";
import { HomepageLink } from "./homepageLink.tsx";
import { SkillSign } from "./skillSign.tsx";

/**
 * A skill with six tags shows its first four; the rest are left out without a hint.
 */
const MOST_TAGS = 4;

interface SkillMarketCardProps {
  skill: SkillRecord;
  /**
   * Takes precedence over isInstalling: once true, a plain mark stands in place of the button, so
   * there is nothing left to click.
   */
  isInstalled: boolean;
  /**
   * Puts the button in its loading state and changes its text.
   */
  isInstalling: boolean;
  onInstall: () => void;
  onOpen: () => void;
}

/** A skill that somebody has published for everybody. */
export function SkillMarketCard({
  skill,
  isInstalled,
  isInstalling,
  onInstall,
  onOpen,
}: SkillMarketCardProps) {
  const { t } = useTranslation("context");
  const name = getSkillDisplayName(skill);
  // Without a label to show, the version's element is left out altogether.
  const version = formatSkillVersionLabel(skill.latest_version_label ?? "");
  // The card fills its grid cell, and mt-auto pushes the last row to the bottom edge, so the
  // install buttons of neighbouring cards line up even if their descriptions differ in length.
  return (
    <article className="relative flex w-full flex-col gap-2 rounded-card border border-line p-3 hover:bg-hover">
      <div className="flex min-w-0 items-center gap-2">
        <SkillSign skill={skill} />
        <CardName onOpen={onOpen}>{name}</CardName>
        {version && <span className="shrink-0 text-xs text-faint tabular-nums">{version}</span>}
        {skill.homepage && (
          <span className="ml-auto">
            <HomepageLink address={skill.homepage} />
          </span>
        )}
      </div>
      <OverflowTooltipText text={skill.description ?? ""} lines={2} className="text-sm text-muted" />
      <div className="mt-auto flex min-h-6 items-center gap-1">
        <span className="flex min-w-0 flex-1 gap-1 overflow-hidden">
          {skill.tags?.slice(0, MOST_TAGS).map((tag) => (
            <Badge key={tag}>{tag}</Badge>
          ))}
        </span>
        {isInstalled ? (
          <span className="flex items-center gap-1 text-sm text-muted">
            <Check size={14} aria-hidden />
            {t("skillMarket.installed", "已安装")}
          </span>
        ) : (
          <Button
            size="small"
            className="relative"
            icon={<Download size={14} />}
            loading={isInstalling}
            onClick={onInstall}
          >
            {isInstalling ? t("skillMarket.installing", "安装中…") : t("skillMarket.install", "安装")}
          </Button>
        )}
      </div>
    </article>
  );
}
