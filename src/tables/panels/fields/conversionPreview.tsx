/*
 * Asks the person to confirm a change of field type before it runs, showing sample cells as they
 * are and as they would be. The state and the actions come in through the conversion object, so
 * the dialog holds nothing itself: a plan opens it, a preview fills it, and its buttons call back
 * into the same object. The inner component picks one of three bodies from the preview: a notice
 * that there is no forecast, a refusal, or the loss summary with its samples. The plan has to
 * exist before that inner component renders, as it reads the plan without checking.
 */
import { ArrowRight } from "lucide-react";
import { useTranslation } from "react-i18next";
import { CellValueContent } from "#src/tables/data/cellValueContent.tsx";
import { useTableMemberDisplayNames } from "#src/tables/data/members.ts";
import { Button } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { offeredType, useFieldTypeNames } from "./fieldTypeNames.ts";
import type { FieldConversion, ShownPreview } from "./useFieldConversion.ts";

/** What would become of a field's cells. What would be lost comes first. */
export function ConversionPreviewDialog({ conversion }: { conversion: FieldConversion }) {
  const { t } = useTranslation("field");
  const names = useFieldTypeNames();
  // While converting is true, neither the close handler nor the Cancel button reaches
  // cancelPreview, so a running conversion keeps its dialog.
  const { plan, preview, converting, cancelPreview, executeConversion } = conversion;
  // The plan alone decides whether the dialog is there. The preview may still be absent at that
  // point, and then a spinner stands in its place and the Convert button stays disabled.
  if (!plan) return null;
  // With no preview yet the count falls back to 0, so the button starts as primary. A
  // cleared_count of 3 turns it to danger, matching the warning in the body.
  const isLossy = (preview?.cleared_count ?? 0) > 0;
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && !converting && cancelPreview()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>
            {t("fieldConversion.title", "转换「{{name}}」的类型", { name: plan.field.name })}
          </DialogTitle>
          <DialogDescription>
            {names[offeredType(plan.field.field_type)]} → {names[offeredType(plan.type)]}
          </DialogDescription>
        </DialogHeader>
        {preview ? (
          <Preview conversion={conversion} preview={preview} />
        ) : (
          <Spinner size={20} className="mx-auto my-6 text-muted" />
        )}
        <DialogFooter>
          <Button disabled={converting} onClick={cancelPreview}>
            {t("common:cancel", "取消")}
          </Button>
          <Button
            variant={isLossy ? "danger" : "primary"}
            loading={converting}
            disabled={!preview?.can_convert}
            onClick={() => void executeConversion()}
          >
            {t("fieldConversion.convert", "转换")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

function Preview({ conversion: { plan }, preview }: { conversion: FieldConversion; preview: ShownPreview }) {
  const { t, i18n } = useTranslation("field");
  const { userDisplayNameById } = useTableMemberDisplayNames();
  // These defaults stand in for undefined. success_rate has none because it is printed solely in
  // the branch where cleared_count is above 0.
  const { cleared_count = 0, samples = [], success_rate } = preview;
  const words = { language: i18n.language, userDisplayNameById };
  const target = { field_type: plan!.type, options: plan!.settings.options ?? {} };
  // This has to come before the can_convert check. A preview with an error and a false can_convert
  // would otherwise be shown as an impossible conversion, though it is the forecast that failed.
  if (preview.error)
    return (
      <StatusNotice
        tone="warning"
        title={t("fieldConversion.noPreview", "无法预览转换结果。无法转换的内容会被清空。")}
      />
    );
  if (!preview.can_convert)
    return <StatusNotice tone="danger" title={t("fieldConversion.impossible", "此字段不能转换为该类型。")} />;
  // A sample whose after is null gets the word for emptied, since a blank cell would not tell the
  // person that content goes away. The comparison is strict, so values such as 0, false or an
  // empty string still go to CellValueContent. With no samples the table is left out and the
  // summary stands alone.
  return (
    <>
      {cleared_count > 0 ? (
        <StatusNotice
          tone="warning"
          title={t("fieldConversion.lossy", "{{rate}}% 的内容可以转换，{{count}} 个单元格会被清空", {
            rate: success_rate,
            count: cleared_count,
          })}
        />
      ) : (
        <p className="text-muted">{t("fieldConversion.lossless", "所有内容都可以转换。")}</p>
      )}
      {samples.length > 0 && (
        <DialogScrollBody className="max-h-80">
          <table className="w-full table-fixed border-collapse">
            <thead className="text-start text-sm text-muted">
              <tr>
                <th className="w-1/2 py-1 text-start font-normal">{t("fieldConversion.before", "现在")}</th>
                <th className="w-1/2 py-1 text-start font-normal">{t("fieldConversion.after", "转换后")}</th>
              </tr>
            </thead>
            <tbody>
              {samples.map(({ record_id, before, after }) => (
                <tr key={record_id} className="border-t border-line">
                  <td className="py-1.5 pr-3">
                    <CellValueContent field={plan!.field} value={before} words={words} isSingleLine />
                  </td>
                  <td className="py-1.5">
                    <span className="flex items-center gap-2">
                      <ArrowRight size={14} aria-hidden className="shrink-0 text-faint" />
                      {after === null ? (
                        <span className="text-danger">{t("fieldConversion.emptied", "清空")}</span>
                      ) : (
                        <CellValueContent field={target} value={after} words={words} isSingleLine />
                      )}
                    </span>
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        </DialogScrollBody>
      )}
    </>
  );
}
