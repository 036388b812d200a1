/*
 * Leads one file through the steps of an import: `read` fetches a preview, `choose` changes what
 * to do with it, `start` writes it and `goBack` returns. The step is a single union state, so data
 * of one step cannot linger in another. Late answers are the main care: previews are dropped once
 * outdated, and an import outlives its sheet, with a module-wide set to keep a table from being
 * written twice at once.
 */
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type {
  ImportColumn,
  ImportOptions,
  ImportPreview,
  ImportResult,
  TableImportPayload,
} from "#protocol/api/table.ts";
import { failureText } from "#src/services/failureText.ts";
import { latestOnly } from "#src/services/flow.ts";
import { peekSurface } from "#src/tables/data/session.ts";
import { followImport, hasFailed, importTableFile, previewTableFile } from "#src/tables/data/transfer.ts";
import { toast } from "#src/ui/toast.tsx";

export interface ImportChoices {
  mapping: readonly ImportColumn[];
  skipErrors: boolean;
  updateExisting: boolean;
  /** The field by which records are known again. */
  primaryKeyField: string | undefined;
}

interface PreviewStep {
  name: "preview";
  file: File;
  preview: ImportPreview;
  choices: ImportChoices;
  isReading: boolean;
}

export type ImportStep =
  | { name: "file"; isReading: boolean; error: string }
  | PreviewStep
  | { name: "progress"; progress: TableImportPayload | null; isStalled: boolean }
  /** The result, with what was chosen, for whoever changes that after a failure. */
  | { name: "done"; result: ImportResult | null; error: string; chosen: PreviewStep };

/**
 * Measured from the latest progress message, not from the start of the import.
 */
const STALLED_AFTER_MS = 30_000;

/** Tables into which a file is being written, also with their sheet closed: the same one again would double its rows. */
const running = new Set<string>();

/** A file on its way into the table: chosen, looked at, written. */
export function useImport(tableId: string) {
  const { t } = useTranslation("import");
  const [step, setStep] = useState<ImportStep>({ name: "file", isReading: false, error: "" });
  const [readings] = useState(latestOnly);
  const isShown = useIsShown();

  const read = async (file: File, reading?: Pick<ImportOptions, "sheet_name" | "encoding">) => {
    // A newer reading or `goBack` outdates this one, so a slow preview cannot replace a later one.
    const isLatest = readings.start();
    // A preview stays in sight while another sheet or encoding is read; from any other step the
    // old error is cleared.
    setStep((now) =>
      now.name === "preview" ? { ...now, isReading: true } : { name: "file", isReading: true, error: "" },
    );
    try {
      const preview = await previewTableFile(tableId, file, reading);
      // Choices begin anew with each preview, as a mapping made for one sheet need not fit the
      // columns of another.
      const choices: ImportChoices = {
        mapping: preview.field_mapping,
        skipErrors: false,
        updateExisting: false,
        primaryKeyField: undefined,
      };
      if (isLatest()) setStep({ name: "preview", file, preview, choices, isReading: false });
    } catch (error) {
      const text = failureText(error, t("errors.previewFailed", "文件预览失败，请重试"));
      // A failed second reading leaves the preview, too, and shows its error at the file step.
      if (isLatest()) setStep({ name: "file", isReading: false, error: text });
    }
  };

  const start = async () => {
    if (step.name !== "preview") return;
    if (running.has(tableId)) {
      toast.error(t("errors.importInFlight", "导入进行中，请勿重复提交"));
      return;
    }
    // Noted before the first await, so a second click finds it.
    running.add(tableId);
    setStep({ name: "progress", progress: null, isStalled: false });
    let stalled: ReturnType<typeof setTimeout> | undefined;
    // Puts the alarm off by another 30 seconds. When it does ring, it changes nothing unless
    // progress is still shown.
    const watch = () => {
      clearTimeout(stalled);
      stalled = setTimeout(
        () => setStep((now) => (now.name === "progress" ? { ...now, isStalled: true } : now)),
        STALLED_AFTER_MS,
      );
    };
    watch();
    // Followed before the file is sent, so early messages are not missed.
    const stopFollowing = followImport(tableId, (progress) => {
      watch();
      setStep((now) => (now.name === "progress" ? { ...now, progress, isStalled: false } : now));
    });
    // `step` is the preview as it was when `start` was called, which is what `goBack` brings back.
    // The toast speaks just when the sheet is gone, since an open sheet shows the result itself.
    const end = (result: ImportResult | null, error: string) => {
      setStep({ name: "done", result, error, chosen: step });
      if (isShown.current) return;
      if (result && !hasFailed(result)) toast.success(importedText(result));
      else toast.error(result?.error_summary || error);
    };
    const importedText = ({ created_count, updated_count }: ImportResult) =>
      t("importProgress.summary.success", "已导入 {{total}} 条记录", {
        total: created_count + updated_count,
      });
    try {
      const result = await importTableFile(step.file, tableId, optionsOf(step));
      end(result, "");
      // Skipped when no record was created or updated. The surface may be gone by now, hence the
      // optional call.
      if (result.created_count + result.updated_count > 0) peekSurface(tableId)?.session.noteStep();
    } catch (error) {
      end(null, failureText(error, t("errors.importFailed", "数据导入失败，请重试")));
    } finally {
      // Must run after failures as well, or this table would refuse imports until the window is
      // loaded again.
      running.delete(tableId);
      clearTimeout(stalled);
      stopFollowing();
    }
  };

  const choose = (choices: Partial<ImportChoices>) =>
    setStep((now) => (now.name === "preview" ? { ...now, choices: { ...now.choices, ...choices } } : now));
  /** Goes back to what was chosen, and from there to another file. */
  const goBack = () => {
    // Otherwise a preview still on its way could pull the person out of the file step.
    readings.cancel();
    setStep(step.name === "done" ? step.chosen : { name: "file", isReading: false, error: "" });
  };
  return { step, read, choose, start, goBack };
}

/**
 * The key is sent just with updates, so one that was picked before updates were turned off again
 * stays behind. Sheet and encoding come from the preview, so the import reads the file as it was
 * shown.
 */
const optionsOf = ({ preview, choices }: PreviewStep) => ({
  skip_errors: choices.skipErrors,
  update_existing: choices.updateExisting,
  ...(choices.updateExisting && { primary_key_field: choices.primaryKeyField }),
  ...(preview.sheet_name && { sheet_name: preview.sheet_name }),
  ...(preview.encoding && { encoding: preview.encoding }),
  field_mapping: [...choices.mapping],
});

/** An import goes on when its sheet is closed, and then says by itself how it ended. */
function useIsShown() {
  // A ref, since `start` may be waiting from an earlier render and must see the value of now.
  const isShown = useRef(true);
  useEffect(() => {
    // In development React's strict mode runs the cleanup once and mounts again; without this line
    // the ref would stay false.
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);
  return isShown;
}
