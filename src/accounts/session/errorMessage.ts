import { ApiError, ApiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";

/** The sentence to show for a failed request: why it failed where that is known, else what did. */
export function authErrorMessage(error: unknown, whatFailed: string): string {
  if (!(error instanceof ApiError) && ApiService.isNetworkError(error))
    return i18n.t("common:errors.networkError", "网络异常，请检查网络后重试");

  const { code, message } = reasonOf(error);
  // a server that only calls the form wrong helps nobody
  if (!code || code === "VALIDATION_ERROR") return whatFailed;
  return i18n.t(`common:apiErrors.${code}`, message || whatFailed);
}

/** What a refusal calls its reason, such as "ALREADY_MEMBER"; empty when it names none. */
export const errorCodeOf = (error: unknown): string => reasonOf(error).code;

function reasonOf(error: unknown): { code: string; message: string } {
  const body = error instanceof ApiError ? error.data : error;
  const { code, error_code, message } = (body ?? {}) as Record<string, unknown>;
  return {
    code: textOf(code || error_code)
      .trim()
      .toUpperCase(),
    message: textOf(message),
  };
}

const textOf = (value: unknown) => (typeof value === "string" ? value : "");
