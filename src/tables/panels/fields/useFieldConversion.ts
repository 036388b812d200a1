/*
 * Changes a field's type in two steps. `startPreview` stores a plan and asks what the conversion
 * would do; `executeConversion` then carries out that stored plan. The plan drives both: the
 * preview counts as open while there is one, and without one nothing is converted. A failed
 * conversion leaves the plan in place, so it can be tried again, while success clears it before
 * `onSuccess` is called.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { ConversionPreview, ConversionResult } from "#protocol/api/table.ts";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";
import type { TableField } from "#protocol/tables/model.ts";
import { failureText } from "#src/services/failureText.ts";
import { latestOnly } from "#src/services/flow.ts";
import { type FieldSettings, convertField, previewConversion, updateField } from "#src/tables/data/fields.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { toast } from "#src/ui/toast.tsx";

/** A look ahead may fail; the conversion can still be tried. */
export type ShownPreview = Pick<ConversionPreview, "can_convert" | "field_name"> &
  Partial<Omit<ConversionPreview, "error">> & { error?: string };

/**
 * What `executeConversion` will do. Of `settings`, the options go along with the conversion and
 * the rest is saved after it.
 */
interface Plan {
  field: TableField;
  type: FieldType;
  settings: Partial<Omit<FieldSettings, "field_type">>;
}

export type FieldConversion = ReturnType<typeof useFieldConversion>;

const SAMPLES = 10;

/** Gives a field another type, once the person has seen what becomes of its cells. */
export function useFieldConversion({ onSuccess }: { onSuccess: (result: ConversionResult) => void }) {
  const { t } = useTranslation("field");
  const { session } = useTableSurface();
  const [plan, setPlan] = useState<Plan | null>(null);
  const [preview, setPreview] = useState<ShownPreview | null>(null);
  const [converting, setConverting] = useState(false);
  // `latestOnly` is passed as the initializer, so it runs for the first render and the same object
  // serves all later ones.
  const [previews] = useState(latestOnly);

  const cancelPreview = () => {
    // Without this, an answer still on its way could fill `preview` after the plan is gone.
    previews.cancel();
    setPlan(null);
    setPreview(null);
  };
  return {
    plan,
    previewOpen: plan !== null,
    /** What the conversion would do; null while the answer is on its way. */
    preview,
    converting,
    cancelPreview,
    async startPreview(field: TableField, type: FieldType, settings: Plan["settings"]) {
      const isLatest = previews.start();
      setPlan({ field, type, settings });
      // Clears the answer for the type chosen before, since null stands for one that is still
      // awaited.
      setPreview(null);
      const request = { target_type: type, target_options: settings.options ?? {}, sample_size: SAMPLES };
      // A failure is turned into a preview with an `error`, so `preview` doesn't stay null, which
      // would look like endless loading.
      const found = await previewConversion(session, field.id, request).catch(() => ({
        can_convert: true,
        field_name: field.name,
        error: "preview_load_failed",
      }));
      // it says what would be lost: one for another type must not stand in for it
      if (isLatest()) setPreview(found);
    },
    async executeConversion() {
      if (!plan || converting) return;
      const { field, type, settings } = plan;
      setConverting(true);
      try {
        // The options are split off because the conversion already sends them; the update gets
        // only the others.
        const { options: target_options = {}, ...others } = settings;
        // Has to come first: if it fails, the update is skipped and the field's other settings
        // stay as they were.
        const result = await convertField(session, field.id, { target_type: type, target_options });
        // the field has its new type, whatever becomes of the rest
        await updateField(session, field.id, others).catch((error: unknown) =>
          toast.error(failureText(error, t("fieldSettingPanel.updateFailed", "更新字段失败"))),
        );
        // Reached even if the update failed, as that error has been caught and shown by then.
        cancelPreview();
        onSuccess(result);
      } catch (error) {
        toast.error(failureText(error, t("apiErrors.convertFailed", "字段类型转换失败")));
      } finally {
        setConverting(false);
      }
    },
    formatResultParts({ affected_records, cleared_count }: ConversionResult): string[] {
      const parts = [];
      // Zero counts are left out: 12 affected and 3 cleared give two parts, none of either gives
      // an empty list.
      if (affected_records)
        parts.push(t("fieldConversion.affected", "影响 {{count}} 条记录", { count: affected_records }));
      if (cleared_count > 0)
        parts.push(
          t("fieldConversion.nulled", "{{count}} 条记录因无法转换被置为空值", { count: cleared_count }),
        );
      return parts;
    },
  };
}
