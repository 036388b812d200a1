import type { TFunction } from "i18next";
import { LLM_ORGANIZATION } from "#protocol/api/llm.ts";
import { withQuery } from "#protocol/api/path.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { classifyProbeFailure, describeProbeFailure } from "./probeFailure.ts";

export interface ProbeOutcome {
  isGood: boolean;
  message: string;
  /** What went wrong, in the service's own words. */
  detail?: string | undefined;
  /** Whether another key would help. */
  isAboutKey?: boolean;
}

/** A model on somebody's own computer may have to load first; the backend gives up a little earlier. */
export const SERVICE_TIMEOUT_MS = 75_000;
const ABOUT_KEY = ["unauthorized", "forbidden", "quotaExceeded"];

/** Has a model of the service say a word. Never fails. */
export async function probeProvider(
  organizationId: string,
  providerId: string,
  t: TFunction,
): Promise<ProbeOutcome> {
  try {
    const endpoint = LLM_ORGANIZATION.PROVIDER_PROBE(organizationId, providerId);
    const result = await apiService.call(withQuery(endpoint, { level: 1 }), {
      method: "POST",
      timeoutMs: SERVICE_TIMEOUT_MS,
    });
    if (!result.valid) {
      const isAboutKey = ABOUT_KEY.includes(classifyProbeFailure(result).kind);
      return { isGood: false, isAboutKey, ...describeProbeFailure(result, t) };
    }
    const milliseconds = Math.round(result.latency_ms);
    return {
      isGood: true,
      message: `${t("organization:llm.providers.validateSuccess")} · ${milliseconds}ms`,
    };
  } catch (error) {
    return {
      isGood: false,
      message: failureText(error, t("organization:llm.providers.validateFailed")),
    };
  }
}
