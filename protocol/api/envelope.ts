/** The backend's JSON answer. */
export interface ApiEnvelope<Data = unknown> {
  success: boolean;
  data?: Data;
  message?: string;
  /** Machine-readable reason of a failure, such as "INVITATION_EXPIRED". */
  code?: string;
  /** The same reason as in `code`, where older callers look for it. */
  error_code?: string;
  detail?: string;
  /** What a failure's sentence names, for windows that say it in another language. */
  values?: Record<string, string | number>;
  /** In how many seconds to try again; only with status 429. */
  retry_after_seconds?: number;
}

/** Goes with the sentence of a failure that is told among an answer's data: windows say it in their own language. */
export type FailureReason = Pick<ApiEnvelope, "code" | "values">;
