/*
 * Takes files that were dropped or pasted into what a conversation will send next. Each is checked
 * by itself, so one refusal doesn't hold back the others.
 */
import { newId } from "#protocol/ids.ts";
import i18n from "#src/services/i18n.ts";
import { isImageType, uploadKindOf, validateUploadFile } from "#src/services/uploadRules.ts";
import { toast } from "#src/ui/toast.tsx";
import { changeWriting, type PendingFile } from "./writing.ts";

/** Adds files to send. Those that can't be sent are told at once, not when somebody sends them. */
export function addPendingFiles(conversationId: string, files: readonly File[]): void {
  const added: PendingFile[] = [];
  for (const file of files) {
    const refusal = refusalOf(file);
    if (refusal) toast({ title: refusal, description: file.name, variant: "destructive" });
    else added.push({ id: newId(), file, isImage: isImageType(file.type) });
  }
  // All accepted files go in as one change, behind those already waiting. If none is left, the
  // state isn't touched.
  if (added.length > 0) changeWriting(conversationId, (now) => ({ files: [...now.files, ...added] }));
}

function refusalOf(file: File): string | undefined {
  const verdict = validateUploadFile(file, uploadKindOf(file.type));
  if (verdict.valid) return undefined;
  // The reason may carry a size after a colon: "fileTooLarge:20" gives "20 MB" in the message. Any
  // other reason is told as an unsupported type.
  const [reason, megabytes] = verdict.reason.split(":");
  if (reason !== "fileTooLarge") return i18n.t("kivchat:fileTypeNotSupported", "不支持发送此类型的文件");
  const max = `${megabytes} MB`;
  return isImageType(file.type)
    ? i18n.t("kivchat:imageTooLarge", "图片不能超过 {{max}}", { max })
    : i18n.t("kivchat:fileTooLarge", "文件不能超过 {{max}}", { max });
}
