import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { withTrace } from "./api/error.ts";
import { ApiError, ApiService } from "./api.ts";
import i18n, { getCurrentLanguage } from "./i18n.ts";
import { SentenceError } from "./sentenceError.ts";

/**
 * The sentence to show for a failed request, in the user's language: why it failed where that is known, else what
 * did, as the caller words it.
 */
export function failureText(error: unknown, whatFailed: string): string {
  if (error instanceof SentenceError) return error.message;
  if (error instanceof ApiError ? error.status === 0 : ApiService.isNetworkError(error))
    return i18n.t("common:errors.networkError", "网络异常，请检查网络后重试");

  const code = errorCodeOf(error);
  // a server that only calls the request wrong helps nobody
  if (!code || code === "VALIDATION_ERROR") return whatFailed;
  if (code === "SERVICE_DISABLED") return disabledServiceText(error);
  const wait = waitOf(error);
  if (code === "RATE_LIMITED" && wait)
    return i18n.t("common:apiErrors.RATE_LIMITED_FOR", "操作过于频繁，请在{{wait}}后再试", { wait });
  const { values } = ((error as ApiError).data ?? {}) as ApiEnvelope;
  // a server's sentences are written for people, those of this computer's system and programs for developers
  const defaultValue =
    (error instanceof ApiError && error.message) || (whatFailed && withTrace(whatFailed, error));
  return i18n.t(`common:apiErrors.${SYSTEM_CODES[code] ?? code}`, { ...values, defaultValue, wait });
}

/** The same request, which fails with that sentence: forms show the message of what they catch. */
export const inWords = <Answer>(request: Promise<Answer>, whatFailed: string): Promise<Answer> =>
  request.catch((error: unknown) => {
    throw new SentenceError(failureText(error, whatFailed), { cause: error });
  });

/** What the system calls alike for people. */
const SYSTEM_CODES: Readonly<Record<string, string>> = {
  ENOSPC: "DISK_FULL",
  EDQUOT: "DISK_FULL",
  EPERM: "EACCES",
  EROFS: "EACCES",
};

/** An administrator has switched the service off; one that the texts have no name for is just "this service". */
function disabledServiceText(error: unknown): string {
  const { data } = ((error as ApiError).data ?? {}) as ApiEnvelope<{ service_key?: string }>;
  const serviceName = i18n.t(
    [
      `settings:organizationServices.serviceNames.${data?.service_key}`,
      "settings:organizationServices.serviceNames.default",
    ],
    "该服务",
  );
  return i18n.t(
    "settings:organizationServices.serviceDisabled",
    "「{{serviceName}}」服务已被组织管理员禁用",
    { serviceName },
  );
}

/** How long the backend asks to wait, in words: "45 seconds", "15 minutes". */
function waitOf(error: unknown): string | undefined {
  const seconds = error instanceof ApiError ? error.retryAfter : undefined;
  if (!seconds) return undefined;
  const [value, unit] = seconds < 60 ? [seconds, "second"] : [Math.ceil(seconds / 60), "minute"];
  const style = { style: "unit", unit, unitDisplay: "long" } as const;
  return new Intl.NumberFormat(getCurrentLanguage(), style).format(value);
}

/** What a refusal calls its reason, such as "ALREADY_MEMBER"; empty when it names none. */
export function errorCodeOf(error: unknown): string {
  if (error instanceof SentenceError) return errorCodeOf(error.cause);
  const { code } = (error ?? {}) as { code?: unknown };
  return typeof code === "string" ? code.trim().toUpperCase() : "";
}

/**
 * Names a failure, so that the same one is told once: by the trace of the host's call, else by its code and words. Two
 * calls that fail alike are two failures.
 */
export function errorToastDedupeKey(error: unknown): string {
  const { code, message, ipc_channel, trace_id } = (error ?? {}) as Record<string, unknown>;
  const isOfHost = [code, message, ipc_channel].every((part) => typeof part === "string");
  if (isOfHost) return trace_id ? `trace:${String(trace_id)}` : `code:${String(code)}:${String(message)}`;
  return error instanceof Error ? `err:${error.name}:${error.message}` : `unknown:${String(error)}`;
}
