import { ApiError, ApiService } from "./api.ts";
import i18n from "./i18n.ts";

/**
 * The sentence to show for a failed request, in the user's language: why it failed where that is known, else what
 * did, as the caller words it.
 */
export function failureText(error: unknown, whatFailed: string): string {
  if (error instanceof ApiError ? error.status === 0 : ApiService.isNetworkError(error))
    return i18n.t("common:errors.networkError", "网络异常，请检查网络后重试");

  const code = errorCodeOf(error);
  // a server that only calls the request wrong helps nobody
  if (!code || code === "VALIDATION_ERROR") return whatFailed;
  return i18n.t(`common:apiErrors.${code}`, (error as Error).message || whatFailed);
}

/** What a refusal calls its reason, such as "ALREADY_MEMBER"; empty when it names none. */
export function errorCodeOf(error: unknown): string {
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === "string" ? code.trim().toUpperCase() : "";
}
