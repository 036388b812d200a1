/*
 * Defines the refusals storage throws by code, with HTTP status and Chinese and English texts;
 * `FILE_TOO_LARGE` takes its `{megabytes}` from the `values` that `checkLimits` passes.
 */
import type { StorageErrorCode } from "#protocol/api/storage.ts";
import { failuresOf } from "../core/failure.ts";

export const storageFailure = failuresOf<
  Exclude<StorageErrorCode, "BILLING_BLOCKED" | "STORAGE_QUOTA_EXCEEDED">
>({
  FILE_TOO_LARGE: {
    status: 413,
    zh: "文件不能超过 {megabytes} MB",
    en: "Files can be up to {megabytes} MB.",
  },
  UPLOAD_NOT_FOUND: { status: 404, zh: "上传记录不存在", en: "This upload doesn’t exist." },
  UPLOAD_INCOMPLETE: { status: 409, zh: "文件尚未上传完成", en: "The file hasn’t been fully uploaded yet." },
});
