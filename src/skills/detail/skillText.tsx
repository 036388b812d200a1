/*
 * Loads the text of a skill and renders its body as Markdown, without the front matter. Above it
 * stand warnings about what a reader would miss in the rendered text: hidden comments and
 * invisible characters. Loading, failure and an empty body each have their own view and end the
 * rendering early.
 */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { hasHiddenLetters } from "#protocol/hiddenLetters.ts";
import { parseSkillFrontmatter } from "#protocol/skills/frontmatter.ts";
import { hiddenCommentsIn } from "#protocol/skills/hiddenComments.ts";
import { Button } from "#src/ui/button.tsx";
import { Markdown } from "#src/ui/markdown.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { PanelLoadingState } from "#src/ui/skeleton.tsx";
import { useSkillContentQuery } from "../catalog/queries.ts";

interface SkillTextProps {
  skill: SkillRecord;
  organizationId: string;
  /** What shows where the skill says nothing. */
  empty?: ReactNode;
  /** Whether the skill's name stands above already. */
  withoutTitle?: boolean;
}

/** The very words by which agents work with a skill. */
export function SkillText({ skill, organizationId, empty, withoutTitle = false }: SkillTextProps) {
  const { t } = useTranslation("context");
  const { data, isPending, isError, refetch } = useSkillContentQuery(organizationId, skill);
  if (isPending) return <PanelLoadingState />;
  if (isError)
    return (
      <p className="text-muted">
        {t("skills.detail.readError", "无法读取 Skill 内容")}{" "}
        <Button variant="link" onClick={() => void refetch()}>
          {t("skills.panel.retry", "重试")}
        </Button>
      </p>
    );
  // Data may be empty without an error, so the parser gets a text in any case.
  const { body } = parseSkillFrontmatter(data ?? "");
  if (!body) return empty;
  // The warnings look at the whole body, even where the title is cut. The cut takes a first-level
  // heading at the very start, along with its line break: "# Report\nText" becomes "Text", while
  // "## Report" stays, as does a heading further down.
  return (
    <>
      <HiddenWords text={body} />
      <Markdown text={withoutTitle ? body.replace(/^\s*# .*\n/, "") : body} />
    </>
  );
}

/** Agents read them, too, and whoever switches a skill on says yes to all of it. */
function HiddenWords({ text }: { text: string }) {
  const { t } = useTranslation("context");
  // An empty result shows no notice. Otherwise the comments are printed as plain text with their
  // line breaks, not as Markdown, which could hide them again. The check for invisible characters
  // is separate, so both notices can show.
  const comments = hiddenCommentsIn(text);
  return (
    <>
      {comments && (
        <StatusNotice
          tone="warning"
          className="mb-3"
          title={t("skills.importDialog.doubts.hidden_comment")}
          description={<span className="font-mono break-words whitespace-pre-wrap">{comments}</span>}
        />
      )}
      {hasHiddenLetters(text) && (
        <StatusNotice
          tone="warning"
          className="mb-3"
          title={t("skills.importDialog.doubts.invisible_characters")}
        />
      )}
    </>
  );
}
