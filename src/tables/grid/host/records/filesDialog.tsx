/*
 * Shows the attachments of one cell and lets those with the right to change records add or remove
 * files. The list is drawn from the record as last rendered, while each change is worked out from
 * what the session holds at that moment. Adding uploads a file first and writes its reference into
 * the cell afterwards, so a cell never refers to a file whose upload failed. Both adding and
 * removing go through the same function, which sends the old value along as the base of the edit.
 */
import { FileText, Plus, X } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { AttachmentReference, TableField } from "#protocol/tables/model.ts";
import { directUpload } from "#src/services/directUpload.ts";
import { failureText } from "#src/services/failureText.ts";
import { listOf } from "#src/tables/data/cellDisplay.ts";
import { editCells } from "#src/tables/data/changes.ts";
import { useRecord, useTable } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { Dialog, DialogContent, DialogHeader, DialogTitle } from "#src/ui/dialog.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { OverlayProps } from "../gridOverlay.tsx";
import { tellChange } from "#src/tables/data/notices.ts";

/** The files of a cell: to open, to add, to take out. */
export function FilesDialog({
  place,
  recordId,
  field,
  onClose,
}: OverlayProps & { recordId: string; field: TableField }) {
  const { t } = useTranslation("table");
  const { session } = place.surface;
  const record = useRecord(recordId);
  // Without this right the dialog still lists the files, but has no buttons to remove or add.
  const mayChange = useTable(({ rights }) => rights.records);
  const input = useRef<HTMLInputElement>(null);
  const [isBusy, setIsBusy] = useState(false);
  const files = listOf(record?.fields[field.id]) as AttachmentReference[];

  /** From what the cell holds now: others may have changed it while the files were on their way. */
  const change = (next: (now: readonly AttachmentReference[]) => AttachmentReference[]) => {
    // Read anew at each call instead of taken from the render: an upload may end long after the
    // render that started it, and a list from then would undo what changed since.
    const before = session.records.get(recordId)?.fields[field.id] ?? null;
    const after = next(listOf(before) as AttachmentReference[]);
    // An emptied cell is stored as null, not as an empty list.
    const value = after.length > 0 ? after : null;
    tellChange(editCells(session, [{ recordId, fieldId: field.id, value, base: before }]));
  };
  const add = async (chosen: readonly File[]) => {
    setIsBusy(true);
    // One file after another, each with its own try: if the second of three fails, its name is
    // shown in a toast and the third is still uploaded. The cell is written after each upload, so
    // the files done so far are kept.
    for (const file of chosen)
      try {
        const options = { module: "kivdata", folder: "kivdata/attachments", contextId: session.tableId };
        const { fileId } = await directUpload(file, file.name, options);
        const added = {
          reference_id: fileId,
          file_id: fileId,
          name: file.name,
          size: file.size,
          mime_type: file.type,
        };
        // An entry with the same file id is taken out first, so a file is listed once, at the end.
        change((now) => [...now.filter(({ file_id }) => file_id !== fileId), added]);
      } catch (error) {
        toast.error(failureText(error, t("attachments.uploadFailed", "文件上传失败")), {
          description: file.name,
        });
      }
    // Reached after failures too, since each one is caught inside the loop.
    setIsBusy(false);
  };

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent aria-describedby={undefined} className="max-w-[480px]">
        <DialogHeader>
          <DialogTitle>{field.name}</DialogTitle>
        </DialogHeader>
        <ul className="flex max-h-80 flex-col overflow-y-auto">
          {files.map((file) => (
            <li key={file.reference_id} className="flex h-9 items-center gap-2">
              <FileText size={16} className="shrink-0 text-muted" aria-hidden />
              <a href={file.url} download={file.name} className="min-w-0 flex-1 truncate hover:underline">
                {file.name}
              </a>
              {mayChange && (
                <IconButton
                  label={t("attachments.remove", "移除文件")}
                  onClick={() => change((now) => now.filter((one) => one.reference_id !== file.reference_id))}
                >
                  <X size={16} />
                </IconButton>
              )}
            </li>
          ))}
          {files.length === 0 && <li className="py-3 text-muted">{t("attachments.empty", "还没有文件")}</li>}
        </ul>
        {mayChange && (
          <>
            <input
              ref={input}
              type="file"
              multiple
              hidden
              onChange={(event) => {
                // Copied into an array before the input is reset, because the reset empties the
                // input's own list.
                const chosen = [...(event.target.files ?? [])];
                // Without this, choosing the same file again would fire no change event.
                event.target.value = "";
                void add(chosen);
              }}
            />
            <Button icon={<Plus size={16} />} loading={isBusy} onClick={() => input.current?.click()}>
              {t("attachments.add", "添加文件")}
            </Button>
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}
