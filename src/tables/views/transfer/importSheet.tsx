/*
 * Shows an import as a sheet whose body follows the step that useImport holds: picking a file,
 * looking over its preview, watching progress, reading the result. A picked or dropped file goes
 * to `read`, which leads to the preview; the primary button there goes through `begin` to `start`.
 * The sheet itself keeps little state: whether an import was tried without a key field, and where
 * that field is on the page. The file step also offers templates made from the table's own
 * columns, which do not touch the import's step.
 */
import { FileUp } from "lucide-react";
import { type DragEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { failureText } from "#src/services/failureText.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";
import { useTable, useTableSurface } from "#src/tables/data/scope.tsx";
import { hasFailed, IMPORTED_FILES } from "#src/tables/data/transfer.ts";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { DialogFooter, DialogHeader, DialogScrollBody, DialogTitle } from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ProgressBar, Spinner } from "#src/ui/progress.tsx";
import { Sheet, SheetContent } from "#src/ui/sheet.tsx";
import { toast } from "#src/ui/toast.tsx";
import { ImportPreviewForm } from "./importPreviewForm.tsx";
import { ImportResultView } from "./importResultView.tsx";
import { buildTemplateFromFields, type TemplateFormat } from "./template.ts";
import { type ImportStep, useImport } from "./useImport.ts";

/** Brings rows of another program's file into the table, after a look at where they go. */
export function ImportSheet({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation("import");
  const { session } = useTableSurface();
  const { step, read, choose, start, goBack } = useImport(session.tableId);
  const keyField = useRef<HTMLDivElement>(null);
  // Set when an import is tried, so the form does not complain before that. The form gets it
  // joined with a look at the current key, so picking a key clears the mark without another try.
  const [isKeyMissing, setIsKeyMissing] = useState(false);

  const begin = () => {
    if (step.name !== "preview") return;
    // A key is needed just for updates: with updateExisting on and no key this is true and nothing
    // is sent; with updateExisting off it is false whatever the key.
    const isMissing = step.choices.updateExisting && !step.choices.primaryKeyField;
    setIsKeyMissing(isMissing);
    // Waits a frame so that the form can be drawn with its mark before the focus moves. The ref is
    // on a div around the field, so the first button inside it takes the focus.
    if (isMissing) requestAnimationFrame(() => keyField.current?.querySelector("button")?.focus());
    else void start();
  };

  // A null result means the import threw, and hasFailed judges a result that did arrive. After a
  // success the footer keeps just its closing button, so the same choices are not one click from
  // being sent again.
  const canGoBack = step.name === "done" && (!step.result || hasFailed(step.result));
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent aria-describedby={undefined}>
        <DialogHeader>
          <DialogTitle className="truncate">{t("importDialog.title", "导入数据")}</DialogTitle>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-5">
          {step.name === "file" && <FileStep {...step} onChoose={(file) => void read(file)} />}
          {step.name === "preview" && (
            <ImportPreviewForm
              {...step}
              keyFieldRef={keyField}
              isKeyMissing={isKeyMissing && !step.choices.primaryKeyField}
              onChoose={choose}
              onRead={(reading) => void read(step.file, reading)}
            />
          )}
          {step.name === "progress" && <ProgressStep {...step} />}
          {step.name === "done" && <ImportResultView {...step} />}
        </DialogScrollBody>
        <DialogFooter>
          {(step.name === "preview" || canGoBack) && (
            <Button className="mr-auto" onClick={goBack}>
              {canGoBack ? t("importDialog.goBack", "返回修改") : t("importDialog.otherFile", "选择其他文件")}
            </Button>
          )}
          {step.name === "preview" ? (
            <Button
              variant="primary"
              loading={step.isReading}
              disabled={step.choices.mapping.every(({ is_skipped }) => is_skipped)}
              onClick={begin}
            >
              {t("importDialog.submit", "导入 {{count}} 行", { count: step.preview.stats.total_rows })}
            </Button>
          ) : (
            <Button onClick={onClose}>{t("common:close", "关闭")}</Button>
          )}
        </DialogFooter>
      </SheetContent>
    </Sheet>
  );
}

/**
 * Taken from the step's own type, so `{...step}` in the sheet fits and a new property of that step
 * arrives here by itself.
 */
interface FileStepProps extends Omit<Extract<ImportStep, { name: "file" }>, "name"> {
  onChoose: (file: File) => void;
}

function FileStep({ isReading, error, onChoose }: FileStepProps) {
  const { t } = useTranslation("import");
  const input = useRef<HTMLInputElement>(null);
  const [isOver, setIsOver] = useState(false);
  // Takes the first file and passes over the others. Dragged text brings an empty list, so nothing
  // is chosen then.
  const drop = (event: DragEvent) => {
    // Without this the browser would open the dropped file in place of the page.
    event.preventDefault();
    // A drop brings no dragleave, so the highlight has to be taken away here.
    setIsOver(false);
    const [file] = event.dataTransfer.files;
    if (file) onChoose(file);
  };
  return (
    <>
      {error && <StatusNotice tone="danger" description={error} />}
      <input
        ref={input}
        type="file"
        accept={IMPORTED_FILES}
        hidden
        onChange={({ currentTarget }) => {
          // The list may be null by its type and is empty when nothing was picked; in both cases
          // `file` is undefined and no reading begins.
          const [file] = currentTarget.files ?? [];
          if (file) onChoose(file);
          // Browsers report no change when the same path is picked twice. Emptying the value lets
          // a person correct a file and pick it again; the File taken above stays usable.
          currentTarget.value = "";
        }}
      />
      <button
        type="button"
        disabled={isReading}
        onClick={() => input.current?.click()}
        onDragOver={(event) => {
          // An element takes drops just when dragover is cancelled; without this `onDrop` would
          // not run.
          event.preventDefault();
          setIsOver(true);
        }}
        onDragLeave={() => setIsOver(false)}
        onDrop={drop}
        className={cx(
          "flex h-40 flex-col items-center justify-center gap-2 rounded-card border border-dashed border-line-strong",
          isOver ? "bg-selected" : "hover:bg-hover",
        )}
      >
        {isReading ? (
          <>
            <Spinner size={20} />
            {t("importDialog.reading", "正在读取文件…")}
          </>
        ) : (
          <>
            <FileUp size={20} aria-hidden className="text-muted" />
            <span className="font-semibold">{t("importDialog.chooseFile", "选择文件，或拖放到这里")}</span>
            <span className="text-sm text-muted">{t("importDialog.fileKinds", "Excel、CSV 或 JSON")}</span>
          </>
        )}
      </button>
      <Templates />
    </>
  );
}

/**
 * `as const` keeps the formats literal, so they fit TemplateFormat and can index `names` below.
 * The order here is the order of the buttons.
 */
const TEMPLATES = [
  { format: "xlsx", label: "Excel" },
  { format: "csv", label: "CSV" },
  { format: "json", label: "JSON" },
] as const;

/** Empty files for whoever begins with one: they have the table's columns. */
function Templates() {
  const { t } = useTranslation("import");
  const fields = useTable((state) => state.fields);
  // With `||` a name that is empty gets the default too, so no file name begins with a bare
  // underscore.
  const tableName = useTable(({ table }) => table?.name) || t("template.defaultTableName", "表格");
  // The Record type makes the compiler ask for a file name as soon as a format is added.
  const names: Record<TemplateFormat, string> = {
    xlsx: t("template.filenameExcel", "{{tableName}}_导入模板.xlsx", { tableName }),
    csv: t("template.filename", "{{tableName}}_导入模板.csv", { tableName }),
    json: t("template.filenameJson", "{{tableName}}_导入模板.json", { tableName }),
  };
  // The blob is built before the dialog is asked for. Both waits are inside the try, so a table
  // without usable columns, which makes buildTemplateFromFields throw, ends in the same toast as a
  // failed save.
  const save = async (format: TemplateFormat) => {
    try {
      await saveBlobWithDialog(await buildTemplateFromFields(fields, format), names[format]);
    } catch (error) {
      toast.error(failureText(error, t("errors.templateDownloadFailed", "模板下载失败，请重试")));
    }
  };
  const title = t("importDialog.template", "下载空白模板");
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h3 className="text-sm font-semibold">{title}</h3>
      <div className="flex gap-2">
        {TEMPLATES.map(({ format, label }) => (
          <Button key={format} onClick={() => void save(format)}>
            {label}
          </Button>
        ))}
      </div>
    </section>
  );
}

/**
 * Shows counts just while rows are being written. Before the first message, and in other stages,
 * it has a general text, and the bar gets null in place of a percentage it does not have.
 */
function ProgressStep({ progress, isStalled }: Omit<Extract<ImportStep, { name: "progress" }>, "name">) {
  const { t, i18n } = useTranslation("import");
  // Groups digits as the chosen language does: 12345 reads "12,345" in English.
  const inWords = (count: number) => count.toLocaleString(i18n.language);
  // A total of 0 falls to the general text as well, so nobody reads "0 / 0". The same text labels
  // the bar, which keeps what is seen and what is read aloud alike.
  const text =
    progress?.stage === "writing" && progress.total > 0
      ? t("importProgress.description.processed", "已处理 {{processed}} / {{total}} 行", {
          processed: inWords(progress.processed),
          total: inWords(progress.total),
        })
      : t("importProgress.description.processing", "正在读取并检查…");
  return (
    <div className="flex flex-col gap-2">
      <p aria-live="polite">{text}</p>
      <ProgressBar value={progress?.percentage ?? null} label={text} />
      <p className="text-muted">
        {isStalled
          ? t("importProgress.stalled", "已有一段时间没有进展，导入仍在服务器上进行。")
          : t("importProgress.mayClose", "可以关闭此面板，导入会继续。")}
      </p>
    </div>
  );
}
