/*
 * Asks which number a new version gets and hands it to the caller as one formatted string.
 * Choosing the kind of change fills three number fields by way of raiseVersion, and the fields can
 * then be edited by hand. Nothing is published or compared with older versions here: the caller
 * does that after onConfirm and reports its progress through isSaving.
 */
import { Fragment, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  defaultSkillVersionParts,
  formatSkillVersion,
  formatSkillVersionLabel,
  parseSkillVersion,
  sanitizeVersionNumberInput,
  type SkillVersionParts,
} from "#protocol/skills/skillSemver.ts";
import { Button } from "#src/ui/button.tsx";
import { RadioGroup } from "#src/ui/choice.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";

/**
 * The order carries meaning: raiseVersion resets what stands after the raised part, and the fields
 * are drawn in this order. The radio rows use the reverse, with patch on top.
 */
const PARTS = ["major", "minor", "patch"] as const;
type Part = (typeof PARTS)[number];

/** A higher version: the part grows by one, and those after it begin anew. */
export function raiseVersion(current: string, part: Part): SkillVersionParts {
  const parts = parseSkillVersion(current);
  // Without a readable current version, as before the first publication, the default is the same
  // whichever part was chosen.
  if (!parts) return defaultSkillVersionParts();
  const at = PARTS.indexOf(part);
  // From 1.4.2, raising minor keeps 1, turns 4 into 5 and sets patch to 0, which gives 1.5.0.
  // BigInt keeps long numbers exact where Number would round them.
  const next = PARTS.map((each, index) =>
    index < at ? parts[each] : index === at ? String(BigInt(parts[each]) + 1n) : "0",
  );
  return { major: next[0]!, minor: next[1]!, patch: next[2]! };
}

interface VersionPublishDialogProps {
  currentVersion: string;
  /**
   * While true, the fields and the choice are locked and the dialog cannot be dismissed, so its
   * caller can rely on it still being there when the attempt ends.
   */
  isSaving: boolean;
  onClose: () => void;
  onConfirm: (version: string) => void;
}

/** Which number the new version gets. Give it the current version as `key`. */
export function VersionPublishDialog({
  currentVersion,
  isSaving,
  onClose,
  onConfirm,
}: VersionPublishDialogProps) {
  const { t } = useTranslation("context");
  const [kind, setKind] = useState<Part>("patch");
  // Computed at mounting only. A changed currentVersion has no effect on these numbers unless the
  // key changes with it.
  const [parts, setParts] = useState(() => raiseVersion(currentVersion, "patch"));
  // A field may be empty while somebody types; it counts as 0 in the result without a 0 being put
  // into the field.
  const version = formatSkillVersion({
    major: parts.major || "0",
    minor: parts.minor || "0",
    patch: parts.patch || "0",
  });
  const current = formatSkillVersionLabel(currentVersion) || t("skills.versionPublish.noCurrent", "无");
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !isSaving && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t("skills.versionPublish.title", "发布新版本")}</DialogTitle>
          <DialogDescription>{t("skills.versionPublish.description", { current })}</DialogDescription>
        </DialogHeader>
        <RadioGroup<Part>
          aria-label={t("skills.versionPublish.versionLabel", "版本号")}
          look="rows"
          disabled={isSaving}
          value={kind}
          onValueChange={(next) => {
            setKind(next);
            // Starts from the current version and not from the fields, so choices do not add up:
            // with 1.4.2, major gives 2.0.0, and going back to patch gives 1.4.3. Numbers typed by
            // hand are replaced.
            setParts(raiseVersion(currentVersion, next));
          }}
          options={PARTS.toReversed().map((value) => ({
            value,
            label: t(`skills.versionPublish.bump.${value}.title`),
            description: t(`skills.versionPublish.bump.${value}.description`),
          }))}
        />
        <fieldset className="flex items-center gap-1">
          <legend className="mb-1 text-sm font-semibold">
            {t("skills.versionPublish.versionLabel", "版本号")}
          </legend>
          {PARTS.map((part, index) => (
            <Fragment key={part}>
              {index > 0 && <span aria-hidden>.</span>}
              <Input
                inputMode="numeric"
                aria-label={t(`skills.versionPublish.part.${part}`)}
                boxClassName="w-16!"
                disabled={isSaving}
                value={parts[part]}
                onChange={({ target }) =>
                  setParts({ ...parts, [part]: sanitizeVersionNumberInput(target.value) })
                }
                onEnter={() => onConfirm(version)}
              />
            </Fragment>
          ))}
          <span className="ml-3 text-muted">{t("skills.versionPublish.willPublish", { version })}</span>
        </fieldset>
        <DialogFooter>
          <Button disabled={isSaving} onClick={onClose}>
            {t("skills.versionPublish.cancel", "取消")}
          </Button>
          <Button variant="primary" loading={isSaving} onClick={() => onConfirm(version)}>
            {isSaving
              ? t("skills.editor.saving", "保存中…")
              : t("skills.versionPublish.confirm", "保存并发布")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
