/*
 * Fetches a file from the API, offers it for saving and turns whatever happens into a notice with
 * a tone and a translated message. Errors from fetching and from saving end in the same catch, so
 * callers can await the result without a try of their own.
 */
import { ApiError } from "#src/services/api.ts";
import { fetchApiFile } from "#src/services/apiFile.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { saveBlobWithDialog } from "#src/services/saveBlob.ts";

export interface ExportNotice {
  tone: "success" | "danger";
  message: string;
}

/** Asks where to put a file of figures and says how that went. Never fails. */
export async function downloadExport(
  path: string,
  query: Record<string, string | undefined>,
  fileName: string,
): Promise<ExportNotice> {
  // Unset and empty values are dropped, since URLSearchParams would write an undefined one as the
  // word "undefined".
  const given = Object.entries(query).filter((entry): entry is [string, string] => Boolean(entry[1]));
  try {
    const { blob } = await fetchApiFile(`${path}?${new URLSearchParams(given)}`);
    // An empty file counts as a failure and is caught before the dialog opens.
    if (blob.size === 0)
      return failed(i18n.t("settings:usage.export.downloadEmpty", "导出结果为空，请调整筛选条件后重试"));
    const { status } = await saveBlobWithDialog(blob, fileName);
    return { tone: "success", message: i18n.t(OUTCOMES[status]) };
  } catch (error) {
    return failed(reasonOf(error));
  }
}

/**
 * Every outcome of saving has the tone "success", a cancelled dialog included.
 */
const OUTCOMES = {
  saved: "settings:usage.export.downloadSaved",
  cancelled: "settings:usage.export.downloadCancelled",
  // it went to the browser's downloads
  fallback: "settings:usage.export.downloadStarted",
} as const;

const failed = (message: string): ExportNotice => ({ tone: "danger", message });

function reasonOf(error: unknown): string {
  if (error instanceof ApiError && error.status === 429)
    return i18n.t("settings:usage.export.rateLimited", "导出过于频繁，请稍后再试（每小时最多 5 次）");
  // The error's name is searched along with its message, so "TimeoutError" matches as well as
  // "timed out".
  if (/time(d )?[ -]?out|超时/i.test(String(error)))
    return i18n.t("settings:usage.export.downloadTimeout", "导出超时，请缩小日期范围后重试");
  return failureText(error, i18n.t("settings:usage.export.downloadFailed"));
}
