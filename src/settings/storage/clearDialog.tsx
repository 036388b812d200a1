import { useState } from "react";
import { useTranslation } from "react-i18next";
import { formatFileSize } from "#src/services/fileSize.ts";
import type { Confirmation } from "#src/services/storageBuckets.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Field, Input } from "#src/ui/input.tsx";

/** Something that is about to go. */
export interface Clearing {
  name: string;
  confirmation: Exclude<Confirmation, "none">;
  /** How much room that gives; left out where nobody knows before. */
  willFree?: number;
  /** What is lost, each thing in one sentence. */
  warnings: readonly string[];
  /** What changes besides. */
  note?: string | undefined;
  /** Whether the data was written or set up by the person, and comes back by nothing. */
  isData: boolean;
  /** Saves what is about to go in a file before. */
  save?: () => void;
  run(): Promise<void>;
}

interface ClearDialogProps {
  clearing: Clearing;
  onClose: () => void;
}

/** Says what goes before it goes. What is hard to set up again wants its name typed. */
export function ClearDialog({ clearing, onClose }: ClearDialogProps) {
  const { t } = useTranslation("storage-manager");
  const { name, confirmation, willFree, warnings, note, isData, save, run } = clearing;
  const [typed, setTyped] = useState("");
  const [isUnderstood, setIsUnderstood] = useState(false);
  const isHard = confirmation === "hard";
  const isConfirmed = !isHard || (isUnderstood && typed.trim() === name.trim());
  const level = isHard ? "L3-hard" : isData ? "L3-soft" : "L2";
  return (
    <ConfirmDialog
      open
      onOpenChange={(isOpen) => isOpen || onClose()}
      variant="destructive"
      title={t(`dialog.${level}.title`, { name })}
      description={t(`dialog.${level}.subtitle`)}
      confirmText={isData ? t("actions.confirmDestroy", "确认删除") : t("actions.confirmClear", "确认清理")}
      cancelText={t("actions.cancel", "取消")}
      canConfirm={isConfirmed}
      onConfirm={run}
    >
      {willFree !== undefined && (
        <p>
          {t("dialog.willFree", "将释放")}{" "}
          <strong className="font-semibold">{formatFileSize(willFree)}</strong>
        </p>
      )}
      <div>
        <p className="font-semibold">{t("dialog.warningsTitle", "清后会丢失：")}</p>
        <ul className="list-disc pl-5">
          {warnings.map((warning) => (
            <li key={warning}>{warning}</li>
          ))}
        </ul>
      </div>
      {note && <p>{note}</p>}
      {save && (
        <Button onClick={save} className="self-start">
          {t("actions.export", "导出")}
        </Button>
      )}
      {isHard && (
        <>
          <Field
            label={t("dialog.typeNameLabel", { name })}
            aside={
              <Button variant="link" size="small" onClick={() => setTyped(name)}>
                {t("dialog.fillName", "填充")}
              </Button>
            }
          >
            <Input value={typed} onChange={({ target }) => setTyped(target.value)} />
          </Field>
          <Checkbox checked={isUnderstood} onCheckedChange={(next) => setIsUnderstood(next === true)}>
            {t("dialog.acknowledgeLabel", "我已了解清理后果，且无法恢复")}
          </Checkbox>
        </>
      )}
    </ConfirmDialog>
  );
}
