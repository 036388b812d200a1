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

interface SkillDetailContentProps {
  skill: SkillRecord;
  organizationId: string;
  canEdit: boolean;
  onOpenEditor: () => void;
}

/** What agents read when they take the skill. */
export function SkillDetailContent({
  skill,
  organizationId,
  canEdit,
  onOpenEditor,
}: SkillDetailContentProps) {
  const { t } = useTranslation("context");
  const { data, isPending, isError, refetch } = useSkillContentQuery(organizationId, skill);
  const { body } = parseSkillFrontmatter(data ?? "");
  return (
    <section aria-label={t("skills.detail.title", "Skill 内容")} className="border-t border-line pt-3">
      <div className="mb-2 flex min-h-7 items-center">
        <h3 className="flex-1 font-semibold">{t("skills.detail.title", "Skill 内容")}</h3>
        <Button size="small" onClick={onOpenEditor}>
          {canEdit ? t("skills.editor.edit", "编辑") : t("skills.editor.viewFiles", "查看文件")}
        </Button>
      </div>
      {isPending ? (
        <PanelLoadingState />
      ) : isError ? (
        <p className="text-muted">
          {t("skills.detail.readError", "无法读取 Skill 内容")}{" "}
          <Button variant="link" onClick={() => void refetch()}>
            {t("skills.panel.retry", "重试")}
          </Button>
        </p>
      ) : body ? (
        <>
          <HiddenWords text={body} />
          <Markdown text={body} />
        </>
      ) : (
        <p className="text-muted">
          {t("skills.detail.empty", "此 Skill 没有说明")}{" "}
          {canEdit && (
            <Button variant="link" onClick={onOpenEditor}>
              {t("skills.editor.startEditing", "开始编写")}
            </Button>
          )}
        </p>
      )}
    </section>
  );
}

/** Agents read them, too, and whoever switches a skill on says yes to all of it. */
function HiddenWords({ text }: { text: string }) {
  const { t } = useTranslation("context");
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
