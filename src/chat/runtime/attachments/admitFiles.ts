/*
 * Sorts newly added files into those that go with a message, those refused with a reason, and
 * those for which there is no room. admitFiles decides and touches nothing on the screen;
 * tellLeftOut takes its result and tells the person what stayed out. refusalOf judges a single
 * file by the upload rules, so the same words serve a file that is checked elsewhere.
 */
import { labelled } from "#src/services/phrases.ts";
import { isImageType, uploadKindOf, validateUploadFile } from "#src/services/uploadRules.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { MAX_ATTACHMENTS } from "../constants.ts";

interface Admission {
  admitted: File[];
  /** The files that are too large or of a kind that can't be sent. */
  refused: { name: string; reason: string }[];
  /** The files for which there is no room. */
  left: readonly Pick<File, "type">[];
}

/** Which files may go with a message that has `count` attachments. */
export function admitFiles(files: readonly File[], count: number): Admission {
  // With a count above the limit, a negative room would make slice(0, -1) take all files but the
  // last.
  const room = Math.max(MAX_ATTACHMENTS - count, 0);
  // A refused file uses up its place: with room for 2 and three files, the first of them refused,
  // one is admitted, one refused and one left.
  const verdicts = files.slice(0, room).map((file) => ({ file, reason: refusalOf(file) }));
  return {
    admitted: verdicts.flatMap(({ file, reason }) => (reason ? [] : [file])),
    refused: verdicts.flatMap(({ file, reason }) => (reason ? [{ name: file.name, reason }] : [])),
    left: files.slice(room),
  };
}

/** Why a file can't be sent, in words; nothing for one that can. */
export function refusalOf(file: File): string | undefined {
  const verdict = validateUploadFile(file, uploadKindOf(file.type));
  if (verdict.valid) return undefined;
  // The reason may carry the limit behind a colon: "fileTooLarge:20" gives the words for 20 MB.
  // Other reasons share one text.
  const [reason, limit] = verdict.reason.split(":");
  return reason === "fileTooLarge"
    ? i18n.t("chat:input.fileTooLarge", "超过 {{limit}}MB 大小限制", { limit })
    : i18n.t("chat:input.fileTypeNotAllowed", "不支持的文件类型");
}

export function tellLeftOut({ admitted, refused, left }: Admission): void {
  if (left.length > 0) {
    const limit = left.every(({ type }) => isImageType(type))
      ? i18n.t("chat:input.imageLimitReached", "最多添加10张图片")
      : i18n.t("chat:input.attachmentLimitReached", "最多添加 {{count}} 个附件", { count: MAX_ATTACHMENTS });
    // Counts this batch alone, without the attachments that were there before.
    const total = admitted.length + refused.length + left.length;
    const wayForMany = i18n.t(
      "chat:input.manyFiles",
      "已添加 {{added}} 个，共 {{total}} 个。要处理全部文件，请把它们所在的文件夹拖到这里，或作为工作空间打开。",
      { added: admitted.length, total },
    );
    toast.warning(limit, { description: total > MAX_ATTACHMENTS && wayForMany });
  }
  // Apart from the limit's own warning, refused files get one toast together, however many there
  // are.
  const [first] = refused;
  if (!first) return;
  if (refused.length === 1)
    toast.warning(i18n.t("chat:input.fileRejectedSingle", "文件 {{name}} 被跳过：{{reason}}", first));
  else
    toast.warning(refused.map(({ name, reason }) => labelled(name, reason)).join("\n"), {
      title: i18n.t("chat:input.fileRejectedMultiple", "{{count}} 个文件被跳过", { count: refused.length }),
    });
}
