/*
 * Shows a cell's files next to those still being uploaded, and lets people open, add, sort and
 * remove them. Files come by drop, paste or the file input; each one that is stored ends in
 * `onAdded`. That and every sorting or removal go through `change`, which applies a function to
 * the newest list instead of writing the list that was drawn. For a new record the list lives in
 * the form and goes out by `onChange`; otherwise `changeFiles` writes it to the stored cell.
 * Uploads live in a store outside the component, so they go on when it is closed.
 */
import { Download, Plus, RotateCw, X } from "lucide-react";
import { type DragEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { AttachmentReference, CellValue, TableField } from "#protocol/tables/model.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { tryOpenPreviewableDirectUrl } from "#src/files/openPreview.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled } from "#src/services/phrases.ts";
import { useUploadQueueStore } from "#src/services/uploadQueue.ts";
import { listOf } from "#src/tables/data/listValues.ts";
import { useTableSurface } from "#src/tables/data/scope.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { DndOverlayContainer, DndProvider, SortableItem } from "#src/ui/sortable.tsx";
import { AttachmentThumbnail } from "../attachmentThumbnail.tsx";
import { AttachmentApiService as api } from "./attachmentApi.ts";
import { changeFiles, takeCarriedFiles } from "./carriedFiles.ts";
import { downloadAttachmentsBatch } from "./downloadAttachmentsBatch.ts";
import {
  type AttachmentUploadItem,
  uploadTaskKey,
  useTableAttachmentUploadStore,
  withFile,
} from "./uploads.ts";

interface RecordFormAttachmentFieldProps {
  recordId: string;
  /**
   * Whether the record is new. Of one that stands, files go into its cell at once; for a new one they wait in its form.
   */
  isNew?: boolean;
  field: TableField;
  value: unknown;
  disabled: boolean;
  /**
   * Called only for a new record whose form is still open, with null for no files. Changes to a
   * stored record's cell don't pass through here.
   */
  onChange: (value: CellValue | null) => void;
}

/** The files of a cell: to open, to add, to put in order, to take out. */
export function RecordFormAttachmentField(props: RecordFormAttachmentFieldProps) {
  const { recordId, isNew = false, field, value, disabled, onChange } = props;
  const { t } = useTranslation("attachments");
  const { session } = useTableSurface();
  const input = useRef<HTMLInputElement>(null);
  const [isOver, setIsOver] = useState(false);
  const files = listOf(value as CellValue) as readonly AttachmentReference[];
  const place = { tableId: session.tableId, fieldId: field.id };
  // Uploads of all cells share one store; this key picks out those of this cell.
  const key = uploadTaskKey({ ...place, recordId });
  // Filtered after the selector: one that filters would return a new array at every call, which
  // the store would take for a change.
  const uploads = useTableAttachmentUploadStore((state) => state.uploads).filter((one) => one.key === key);

  /** The files in the form, for uploads that end later than the last drawing; null once the form is closed. */
  const inForm = useRef<readonly AttachmentReference[] | null>(files);
  // Without a list of dependencies this runs after every drawing. The cleanup sets null each time,
  // but the next run fills it again at once, so null stays only when the component is gone. An
  // empty list isn't null and still counts as an open form.
  useEffect(() => {
    inForm.current = files;
    return () => void (inForm.current = null);
  });
  /** Changes the files from what is there at that moment: others add some, too. */
  const change = (
    next: (now: readonly AttachmentReference[]) => AttachmentReference[],
    added?: AttachmentReference,
  ) => {
    // while the file was on its way, the record may have been made
    if (isNew && inForm.current && !session.records.get(recordId)) {
      // The ref is set at once, not with the next drawing. If b and c arrive one right after the
      // other in a form with [a], the first makes [a, b] and the second [a, b, c]; from the drawn
      // list, the second would lose b.
      const after = (inForm.current = next(inForm.current));
      return onChange(after.length > 0 ? after : null);
    }
    // Also taken when the new record's form was closed before the upload ended. `added` lets the
    // notice name the file if the record can't be found.
    changeFiles(session, { recordId, fieldId: field.id }, next, added);
  };
  const target = {
    ...place,
    recordId,
    // May be called long after this drawing, so it must not use `files` from here; `change` looks
    // up the list when it runs.
    onAdded: (added: AttachmentReference, later?: readonly string[]) =>
      change((now) => withFile(now, added, later), added),
  };
  const drop = (event: DragEvent) => {
    // Otherwise the browser would open the dropped file in place of the page.
    event.preventDefault();
    // Keeps elements around this one from taking the same files a second time.
    event.stopPropagation();
    setIsOver(false);
    takeCarriedFiles(target, event.dataTransfer);
  };

  // False when disabled, and spreading false adds no handlers: the field then accepts no drops.
  const takes = !disabled && {
    onDragOver: (event: DragEvent) => {
      // The browser allows a drop only where this event's default is prevented.
      event.preventDefault();
      event.dataTransfer.dropEffect = "copy";
      setIsOver(true);
    },
    onDragLeave: () => setIsOver(false),
    onDrop: drop,
  };
  // Stands after all the hooks, which have to run in the same order at every drawing.
  if (disabled && files.length === 0) return <span className="text-muted">—</span>;
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- files can also be chosen by the button in it
    <div
      {...takes}
      onPaste={(event) => {
        // A paste without files, such as plain text, is left to the browser.
        if (disabled || event.clipboardData.files.length === 0) return;
        event.preventDefault();
        takeCarriedFiles(target, event.clipboardData);
      }}
      className={cx("rounded-card", isOver && "outline-2 outline-offset-4 outline-ring")}
    >
      <DndProvider
        onDragEnd={({ active, over }) => {
          // `over` is null when a tile is let go outside the others. Ids are passed, not
          // positions, because the list may have changed during the drag.
          if (over && over.id !== active.id) change((now) => moved(now, String(active.id), String(over.id)));
        }}
      >
        <div className="flex flex-wrap gap-3">
          <DndOverlayContainer items={files.map(({ reference_id }) => reference_id)}>
            {files.map((file) => (
              <SortableItem key={file.reference_id} id={file.reference_id} disabled={disabled}>
                {({ setNodeRef, style, attributes, listeners, isDragging }) => (
                  <figure ref={setNodeRef} style={style} className={cx(TILE, isDragging && "opacity-50")}>
                    <FileTile
                      file={file}
                      place={place}
                      handle={{ ...attributes, ...listeners }}
                      onRemove={
                        disabled
                          ? undefined
                          : () => change((now) => now.filter((one) => one.reference_id !== file.reference_id))
                      }
                    />
                  </figure>
                )}
              </SortableItem>
            ))}
          </DndOverlayContainer>
          {uploads.map((upload) => (
            <figure key={upload.id} className={TILE}>
              <AttachmentUploadTile upload={upload} />
            </figure>
          ))}
          {!disabled && (
            <button
              type="button"
              aria-label={t("actions.upload", "上传附件")}
              title={t("tips.uploadDropHint", "点击、粘贴或拖拽文件到这里")}
              onClick={() => input.current?.click()}
              className={cx(
                "flex items-center justify-center rounded-card border border-dashed border-line-strong text-muted hover:bg-hover hover:text-foreground",
                files.length + uploads.length > 0 ? "h-[76px] w-8" : "h-8 gap-1.5 px-3",
              )}
            >
              <Plus size={16} aria-hidden />
              {files.length + uploads.length === 0 && t("actions.upload", "上传附件")}
            </button>
          )}
        </div>
      </DndProvider>
      {files.length > 1 && (
        <div className="mt-1 -ml-2 flex gap-1">
          <Button
            size="small"
            variant="quiet"
            icon={<Download size={14} />}
            onClick={() => void downloadAttachmentsBatch(files, `${field.name}.zip`)}
          >
            {t("actions.downloadAll", "全部下载")}
          </Button>
          {!disabled && (
            <Button size="small" variant="quiet" icon={<X size={14} />} onClick={() => change(() => [])}>
              {t("actions.removeAll", "移除全部")}
            </Button>
          )}
        </div>
      )}
      <input
        ref={input}
        type="file"
        multiple
        hidden
        aria-label={t("actions.upload", "上传附件")}
        onChange={(event) => {
          // Copied into an array first, since clearing the input in the next step also empties its
          // own list.
          const chosen = [...(event.target.files ?? [])];
          // An input that keeps its value reports no change when the same file is chosen again,
          // for instance after it was removed.
          event.target.value = "";
          const { onAdded: onUploaded } = target;
          useTableAttachmentUploadStore.getState().startUpload({ ...target, files: chosen, onUploaded });
        }}
      />
    </div>
  );
}

/**
 * "group/file" names the tile as the group whose hovering shows the buttons in `FileTile`.
 */
const TILE = "group/file relative flex w-32 flex-col";
/**
 * Stored files and uploads share this box, so a tile keeps its size when its upload is done.
 */
const PICTURE =
  "flex h-[76px] w-full items-center justify-center overflow-hidden rounded-card border border-line bg-sunken text-muted";

/**
 * Puts a file at the place of the one it was dropped on. It returns a new array and leaves the
 * given one as it was, which matters because that may be the list being drawn.
 */
function moved(files: readonly AttachmentReference[], id: string, overId: string): AttachmentReference[] {
  const from = files.findIndex((file) => file.reference_id === id);
  const to = files.findIndex((file) => file.reference_id === overId);
  // Either file may have been taken out while the drag went on; then the order stays.
  if (from < 0 || to < 0) return [...files];
  // `to` is counted before the removal, and that is right in both directions. In [a, b, c], a
  // dropped on c goes from 0 to 2: [b, c] becomes [b, c, a]. Dropping c on a goes from 2 to 0: [a,
  // b] becomes [c, a, b].
  return files.toSpliced(from, 1).toSpliced(to, 0, files[from]!);
}

interface FileTileProps {
  file: AttachmentReference;
  place: { tableId: string; fieldId: string };
  /** What starts the drag. */
  handle: object;
  /**
   * Undefined where files may not be changed; the tile then has no button to remove it.
   */
  onRemove: (() => void) | undefined;
}

function FileTile({ file, place, handle, onRemove }: FileTileProps) {
  const { t } = useTranslation("attachments");
  const { name, size, mime_type: mimeType } = file;
  // Asks for a fresh address at each press and falls back to the one in the cell if that fails.
  // Without any address, or when no preview opens for it, the file is downloaded instead, so a
  // press doesn't end without effect.
  const open = async () => {
    // the one in the cell may have ended
    const url = await api.resolveAccessUrl(place, file).catch(() => file.url ?? "");
    const facts = { filename: name, mimeType, fileId: file.file_id, size };
    if (!url || !tryOpenPreviewableDirectUrl(url, facts)) await downloadAttachmentsBatch([file]);
  };
  return (
    <>
      <button {...handle} type="button" aria-label={name} onClick={() => void open()} className={PICTURE}>
        <AttachmentThumbnail file={file} place={place} />
      </button>
      <span className="absolute top-1 right-1 flex gap-0.5 rounded-control bg-raised opacity-0 shadow-raised group-hover/file:opacity-100 focus-within:opacity-100">
        <IconButton
          size="small"
          label={labelled(t("actions.download", "下载"), name)}
          onClick={() => void downloadAttachmentsBatch([file])}
        >
          <Download size={14} />
        </IconButton>
        {onRemove && (
          <IconButton size="small" label={labelled(t("actions.remove", "移除"), name)} onClick={onRemove}>
            <X size={14} />
          </IconButton>
        )}
      </span>
      <Caption name={name}>{size !== undefined && formatFileSize(size)}</Caption>
    </>
  );
}

function Caption({ name, children }: { name: string; children: React.ReactNode }) {
  return (
    <figcaption className="pt-1 text-sm">
      <span className="block truncate" title={name}>
        {name}
      </span>
      <span className="block text-xs text-muted tabular-nums">{children}</span>
    </figcaption>
  );
}

/**
 * A file on its way, or one that failed. A failed one stays with a button to retry and without a
 * progress bar, until it is retried or cancelled. Retrying goes to the general upload queue and
 * cancelling to the store of table uploads, both by the same id.
 */
function AttachmentUploadTile({ upload }: { upload: AttachmentUploadItem }) {
  const { t } = useTranslation("attachments");
  const { id, file, picture, status, progress } = upload;
  // Progress is a fraction, held between 0 and 1 so that the bar can't leave its track: 0.456
  // gives 46, and 1.2 gives 100.
  const percent = Math.round(Math.min(1, Math.max(0, progress)) * 100);
  return (
    <>
      <span className={PICTURE}>
        {picture ? (
          <img src={picture} alt="" className="size-full object-cover opacity-50" />
        ) : (
          <FileIcon name={file.name} />
        )}
      </span>
      <span className="absolute top-1 right-1 flex gap-0.5 rounded-control bg-raised shadow-raised">
        {status === "error" && (
          <IconButton
            size="small"
            label={t("common:retry", "重试")}
            onClick={() => void useUploadQueueStore.getState().retryTask(id)}
          >
            <RotateCw size={14} />
          </IconButton>
        )}
        <IconButton
          size="small"
          label={t("actions.cancel", "取消")}
          onClick={() => useTableAttachmentUploadStore.getState().abortUpload(id)}
        >
          <X size={14} />
        </IconButton>
      </span>
      {status !== "error" && (
        <span
          role="progressbar"
          aria-label={file.name}
          aria-valuenow={percent}
          className="absolute inset-x-2 top-16 h-1 overflow-hidden rounded-full bg-line"
        >
          <span className="block h-full bg-primary" style={{ width: `${percent}%` }} />
        </span>
      )}
      <Caption name={file.name}>
        {status === "error" ? (
          <span className="text-danger">{t("status.error", "上传失败")}</span>
        ) : status === "pending" ? (
          t("status.pending", "等待上传")
        ) : (
          `${percent}%`
        )}
      </Caption>
    </>
  );
}
