/*
 * Lets a person choose another category for a skill and hands the choice to onSave. While saving,
 * the select and both buttons are disabled and the dialog ignores attempts to close it. The result
 * of onSave then decides whether it closes or can be used again.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SkillRecord } from "#protocol/api/skills.ts";
import { normalizeSkillCategory, SKILL_MARKET_CATEGORIES } from "#protocol/skills/skillSemver.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Field } from "#src/ui/input.tsx";
import { Select } from "#src/ui/select.tsx";
import { getSkillDisplayName } from "../catalog/records.ts";

interface SkillCategoryDialogProps {
  skill: SkillRecord;
  onClose: () => void;
  /** Says by itself what went wrong; false leaves the dialog open. */
  onSave: (category: string) => Promise<boolean>;
}

export function SkillCategoryDialog({ skill, onClose, onSave }: SkillCategoryDialogProps) {
  const { t } = useTranslation("context");
  // Read on the first render alone, so another skill needs a newly mounted dialog. Where
  // normalizeSkillCategory gives nothing, the first market category is preselected, and saving
  // without a change stores that one.
  const [category, setCategory] = useState<string>(
    normalizeSkillCategory(skill.category) ?? SKILL_MARKET_CATEGORIES[0],
  );
  const [isSaving, setIsSaving] = useState(false);
  // onSave has to resolve to false on failure, not reject: a rejection would skip both branches,
  // leave isSaving true and keep the dialog locked.
  const save = async () => {
    setIsSaving(true);
    // Success leaves isSaving set, so the buttons stay disabled until the parent takes the dialog
    // away.
    if (await onSave(category)) onClose();
    else setIsSaving(false);
  };
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent className="max-w-[400px]">
        <DialogHeader>
          <DialogTitle>{t("skills.categoryDialog.title", "更改分类")}</DialogTitle>
          <DialogDescription>
            {t("skills.categoryDialog.description", "为「{{name}}」选择分类", {
              name: getSkillDisplayName(skill),
            })}
          </DialogDescription>
        </DialogHeader>
        <Field label={t("skills.categoryDialog.fieldLabel", "分类")}>
          <Select
            value={category}
            onValueChange={setCategory}
            disabled={isSaving}
            options={SKILL_MARKET_CATEGORIES.map((value) => ({
              value: value as string,
              label: t(`skills.marketplaceCategory.${value}`),
            }))}
          />
        </Field>
        <DialogFooter>
          <Button disabled={isSaving} onClick={onClose}>
            {t("skills.categoryDialog.cancel", "取消")}
          </Button>
          <Button variant="primary" disabled={isSaving} onClick={() => void save()}>
            {isSaving
              ? t("skills.categoryDialog.saving", "保存中…")
              : t("skills.categoryDialog.save", "保存")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
