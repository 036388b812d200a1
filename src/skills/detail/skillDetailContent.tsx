/*
 * Frames the text of a skill with a heading and a button that opens its files. Loading, failing
 * and parsing are left to SkillText; what this adds is the wording and the placeholder for a skill
 * whose body is empty.
 */
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { Button } from "#src/ui/button.tsx";
import { SkillText } from "./skillText.tsx";

interface SkillDetailContentProps {
  skill: SkillRecord;
  organizationId: string;
  /**
   * Changes the wording and whether the placeholder offers to start writing. The button in the
   * heading calls onOpenEditor either way, so whoever handles that must open the editor read-only
   * where this is false.
   */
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
  return (
    <section aria-label={t("skills.detail.title", "Skill 内容")} className="border-t border-line pt-3">
      <div className="mb-2 flex min-h-7 items-center">
        <h3 className="flex-1 font-semibold">{t("skills.detail.title", "Skill 内容")}</h3>
        <Button size="small" onClick={onOpenEditor}>
          {canEdit ? t("skills.editor.edit", "编辑") : t("skills.editor.viewFiles", "查看文件")}
        </Button>
      </div>
      <SkillText
        skill={skill}
        organizationId={organizationId}
        empty={
          <p className="text-muted">
            {t("skills.detail.empty", "此 Skill 没有说明")}{" "}
            {canEdit && (
              <Button variant="link" onClick={onOpenEditor}>
                {t("skills.editor.startEditing", "开始编写")}
              </Button>
            )}
          </p>
        }
      />
    </section>
  );
}
