import { Paperclip } from "lucide-react";
import { type ChangeEvent, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { messageOf } from "#src/bridge/values.ts";
import { createChatAttachment, uploadChatAttachment } from "#src/chat/runtime/chatAttachments.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { ControlProps } from "./fieldControl.tsx";
import { attachmentsOf } from "./formAnswers.ts";

const log = createLogger("AskFormPanel");

/** Files as an answer. They are on their way as soon as they are chosen; those that are when the field goes are dropped. */
export function UploadField({ field, value, onChange }: ControlProps) {
  const { t } = useTranslation("composerPreset");
  const picker = useRef<HTMLInputElement>(null);
  const uploads = useRef(new Map<string, AbortController>());
  const files = attachmentsOf(value);
  const { accept, count = Infinity } = field.look;
  useEffect(() => {
    const running = uploads.current;
    return () => running.forEach((upload) => upload.abort());
  }, []);

  const change = (id: string, patch: Partial<ChatAttachment>) =>
    onChange((before) =>
      attachmentsOf(before).map((file) => (file.id === id ? { ...file, ...patch } : file)),
    );
  const add = async (file: File) => {
    const attachment = createChatAttachment(file);
    const { id } = attachment;
    const upload = new AbortController();
    uploads.current.set(id, upload);
    onChange((before) => [...attachmentsOf(before), { ...attachment, status: "uploading" }]);
    try {
      change(id, { ...(await uploadChatAttachment(attachment, upload.signal)), status: "ready" });
    } catch (error) {
      if (upload.signal.aborted) return drop(id);
      log.error("a file was not uploaded:", error);
      change(id, { status: "error", error: messageOf(error) });
    }
  };
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    for (const file of [...(target.files ?? [])].slice(0, count - files.length)) void add(file);
    // the same file may be chosen again
    target.value = "";
  };
  const drop = (id: string) => onChange((before) => attachmentsOf(before).filter((file) => file.id !== id));
  const remove = (id: string) => {
    uploads.current.get(id)?.abort();
    drop(id);
  };

  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {files.map(({ id, filename, status, error }) => (
        <Chip
          key={id}
          label={filename}
          icon={status === "uploading" ? <Spinner size={14} /> : <Paperclip aria-hidden />}
          trailing={status === "error" && <span className="text-danger">{error}</span>}
          onRemove={() => remove(id)}
        />
      ))}
      <input ref={picker} type="file" accept={accept} multiple={count > 1} hidden onChange={take} />
      {files.length < count && (
        <Button size="small" onClick={() => picker.current?.click()}>
          {files.length > 0
            ? t("upload.addMore", "添加")
            : field.placeholder || t("upload.clickToUpload", "点击上传")}
        </Button>
      )}
    </div>
  );
}
