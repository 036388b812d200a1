import { Paperclip } from "lucide-react";
import { type ChangeEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { createChatAttachment } from "#src/chat/runtime/chatAttachments.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { Button } from "#src/ui/button.tsx";
import { Chip } from "#src/ui/chips.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { toast } from "#src/ui/toast.tsx";
import type { ControlProps } from "./fieldControl.tsx";
import { attachmentsOf } from "./formAnswers.ts";
import { stopFormUpload, uploadIntoForm } from "./formUploads.ts";

/** Files as an answer. They are on their way as soon as they are chosen. */
export function UploadField({ field, value, onChange }: ControlProps) {
  const { t } = useTranslation(["composerPreset", "common", "chat"]);
  const picker = useRef<HTMLInputElement>(null);
  const files = attachmentsOf(value);
  const { accept, count = Infinity } = field.look;

  const upload = (attachment: ChatAttachment) =>
    void uploadIntoForm(attachment, (patch) =>
      onChange((before) =>
        attachmentsOf(before).map((file) => (file.id === attachment.id ? { ...file, ...patch } : file)),
      ),
    );
  const take = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const chosen = [...(target.files ?? [])];
    // the same file may be chosen again
    target.value = "";
    const added = chosen.slice(0, count - files.length).map(createChatAttachment);
    if (added.length < chosen.length)
      toast.warning(t("chat:input.attachmentLimitReached", "最多添加 {{count}} 个附件", { count }));
    onChange((before) => [...attachmentsOf(before), ...added]);
    for (const attachment of added) upload(attachment);
  };
  const remove = (id: string) => {
    stopFormUpload(id);
    onChange((before) => attachmentsOf(before).filter((file) => file.id !== id));
  };

  return (
    <div className="flex flex-wrap items-center gap-1.5">
      {files.map((attachment) => {
        const { id, filename, status, error, file } = attachment;
        const canRetry = status === "error" && file !== undefined;
        return (
          <Chip
            key={id}
            label={filename}
            icon={status === "uploading" ? <Spinner size={14} /> : <Paperclip aria-hidden />}
            trailing={
              status === "error" && (
                <>
                  <span className="text-danger">{error}</span>
                  {canRetry && <span className="ml-1.5">{t("common:retry")}</span>}
                </>
              )
            }
            onPress={canRetry ? () => upload(attachment) : undefined}
            onRemove={() => remove(id)}
          />
        );
      })}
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
