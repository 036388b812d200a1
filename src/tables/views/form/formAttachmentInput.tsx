/*
 * Shows the files of one attachment field and uploads new ones as soon as they are picked. The
 * field's value is owned by the parent: this component reads it, and hands back a whole new list
 * or null. Chosen files go up one after another under a single AbortController, which the cancel
 * button aborts. Progress and failures are local state, and the stored records reach the parent in
 * one call when the round is over.
 */
import { Upload, X } from "lucide-react";
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { FormFileRecord } from "#protocol/api/form.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { labelled } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { formFailureText, type FormSource } from "./formSource.ts";

interface FormAttachmentInputProps {
  value: unknown;
  onChange: (files: readonly FormFileRecord[] | null) => void;
  disabled: boolean;
  upload: FormSource["upload"];
}

/** Files that go along with a form. They are uploaded when they are chosen. */
export function FormAttachmentInput({ value, onChange, disabled, upload }: FormAttachmentInputProps) {
  const { t } = useTranslation("view");
  const input = useRef<HTMLInputElement>(null);
  // The controller of the round under way, null between rounds. It is a ref because the cancel
  // button only has to reach it; nothing drawn depends on it.
  const running = useRef<AbortController>(null);
  // The share of the whole round that is done. Null means no upload, so 0 already counts as
  // uploading.
  const [progress, setProgress] = useState<number | null>(null);
  const [errors, setErrors] = useState<readonly string[]>([]);
  // The value comes in untyped, so null or anything else that isn't an array is shown as no files.
  const files = Array.isArray(value) ? (value as readonly FormFileRecord[]) : [];

  const add = async (chosen: readonly File[]) => {
    const controller = new AbortController();
    running.current = controller;
    const { signal } = controller;
    const failed: string[] = [];
    const added: FormFileRecord[] = [];
    setErrors([]);
    for (const [place, file] of chosen.entries()) {
      // Each file has an equal part of the bar, whatever its size: with the second of four files
      // half sent, (1 + 0.5) / 4 = 0.375, shown as 38%.
      const onProgress = (part: number) => setProgress((place + part) / chosen.length);
      onProgress(0);
      try {
        const stored = await upload(file, { signal, onProgress });
        // whoever cancels wants neither this one nor those that wait
        if (signal.aborted) break;
        added.push(stored);
      } catch (error) {
        // An abort makes the upload throw too; that ends the round and isn't reported as a failure
        // of the file.
        if (signal.aborted) break;
        failed.push(labelled(file.name, formFailureText(error)));
      }
    }
    running.current = null;
    setProgress(null);
    setErrors(failed);
    // Files stored before a cancel or beside a failed one are still added. The remove buttons are
    // hidden during the round, so the list read at its start can be extended here.
    if (added.length > 0) onChange([...files, ...added]);
  };

  const remove = (id: string) => {
    // Taking out the last file gives null, not an empty list.
    const left = files.filter(({ file_id }) => file_id !== id);
    onChange(left.length > 0 ? left : null);
  };
  const isUploading = progress !== null;
  return (
    <div className="flex flex-col items-start gap-2">
      {files.length > 0 && (
        <ul className="flex w-full flex-col gap-1">
          {files.map(({ file_id, name, size }) => (
            <li
              key={file_id}
              className="flex items-center gap-2 rounded-control border border-line px-2 py-1"
            >
              <span className="min-w-0 flex-1 truncate">{name}</span>
              <span className="text-sm text-muted tabular-nums">{formatFileSize(size)}</span>
              {!disabled && !isUploading && (
                <IconButton
                  size="small"
                  label={labelled(t("form.removeFile", "移除"), name)}
                  onClick={() => remove(file_id)}
                >
                  <X size={14} />
                </IconButton>
              )}
            </li>
          ))}
        </ul>
      )}
      <span className="flex gap-2">
        <Button
          icon={<Upload size={14} />}
          disabled={disabled || isUploading}
          onClick={() => input.current?.click()}
        >
          {isUploading ? `${Math.round(progress * 100)}%` : t("form.uploadAttachment", "上传附件")}
        </Button>
        {isUploading && (
          <Button variant="ghost" onClick={() => running.current?.abort()}>
            {t("form.cancelUpload", "取消")}
          </Button>
        )}
      </span>
      {errors.length > 0 && (
        <p role="alert" className="text-sm text-danger">
          {errors.join("; ")}
        </p>
      )}
      <input
        ref={input}
        type="file"
        multiple
        hidden
        aria-label={t("form.uploadAttachment", "上传附件")}
        onChange={({ target }) => {
          // The spread copies the files into an array first, since clearing the input's value also
          // empties its own list.
          const chosen = [...(target.files ?? [])];
          // the same file can be chosen again
          target.value = "";
          if (chosen.length > 0) void add(chosen);
        }}
      />
    </div>
  );
}
