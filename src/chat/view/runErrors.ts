import type { RunErrorClass } from "#protocol/agent/events.ts";
import type { MessageErrorInfo, RunErrorReason } from "#protocol/agent/messages.ts";
import { text } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/** What a person is told of a run that failed. */
export interface ErrorClassInfo {
  titleKey: TextKey;
  suggestionKey: TextKey;
  /** Whether asking the agent to go on may help. */
  retryable: boolean;
  /** Whether the agent takes up its answer where it ended: nothing is done once more. */
  isUnfinished?: boolean;
  /** Whether the run was only interrupted, and nothing failed by itself. */
  isOnlyInterrupted?: boolean;
  /** Whether what helps is done in the settings of the model services. */
  isInSettings?: boolean;
  /** Whether it is the limit that the workspace's owner has set for how long an agent may work in one go. */
  isLimit?: boolean;
  /** Whether the error is about use: what was used, and how much is allowed, shows on a page of its own. */
  isAboutUse?: boolean;
  /** Whether the failure is about credits; more can be bought, where somebody sells any. */
  isAboutCredits?: boolean;
}

const TEXTS: Record<Exclude<RunErrorClass, "ABORT">, ErrorClassInfo> = {
  AUTH_ERROR: {
    titleKey: "chat:runError.auth",
    suggestionKey: "chat:runError.authHelp",
    retryable: true,
    isInSettings: true,
  },
  NETWORK_ERROR: {
    titleKey: "chat:runError.network",
    suggestionKey: "chat:runError.networkHelp",
    retryable: true,
  },
  RATE_LIMITED: { titleKey: "chat:runError.rate", suggestionKey: "chat:runError.rateHelp", retryable: true },
  LLM_PROVIDER_ERROR: {
    titleKey: "chat:runError.service",
    suggestionKey: "chat:runError.serviceHelp",
    retryable: true,
  },
  LLM_ERROR: {
    titleKey: "chat:runError.service",
    suggestionKey: "chat:runError.serviceHelp",
    retryable: true,
  },
  SERVER_ERROR: {
    titleKey: "chat:runError.server",
    suggestionKey: "chat:runError.serverHelp",
    retryable: true,
  },
  INTERNAL: {
    titleKey: "chat:runError.internal",
    suggestionKey: "chat:runError.internalHelp",
    retryable: true,
  },
  TOOL_ERROR: {
    titleKey: "chat:runError.tool",
    suggestionKey: "chat:runError.internalHelp",
    retryable: true,
  },
  PERMISSION_DENIED: {
    titleKey: "chat:runError.permission",
    suggestionKey: "chat:runError.permissionHelp",
    retryable: false,
  },
  LLM_BILLING_ERROR: {
    titleKey: "chat:runError.credit",
    suggestionKey: "chat:runError.creditHelp",
    retryable: true,
  },
  USAGE_LIMIT: {
    titleKey: "chat:runError.limit",
    suggestionKey: "chat:runError.limitHelp",
    retryable: true,
    isAboutUse: true,
  },
  LLM_REQUEST_FORMAT: {
    titleKey: "chat:runError.refused",
    suggestionKey: "chat:runError.refusedHelp",
    retryable: true,
  },
  LLM_REASONING_OUTPUT_LIMIT: {
    titleKey: "chat:runError.thoughtTooLong",
    suggestionKey: "chat:runError.thoughtTooLongHelp",
    retryable: true,
  },
  LLM_OUTPUT_CONTINUATION_LIMIT: {
    titleKey: "chat:runError.tooLong",
    suggestionKey: "chat:runError.tooLongHelp",
    retryable: true,
    isUnfinished: true,
  },
  LLM_DOCUMENT_LIMIT: {
    titleKey: "chat:runError.documents",
    suggestionKey: "chat:runError.documentsHelp",
    retryable: false,
  },
  LLM_CAPABILITY_GATE: {
    titleKey: "chat:runError.modelGone",
    suggestionKey: "chat:runError.modelHelp",
    retryable: true,
  },
};

const INTERRUPTED: ErrorClassInfo = {
  titleKey: "chat:runError.interrupted",
  suggestionKey: "chat:runError.interruptedHelp",
  retryable: true,
  isUnfinished: true,
  isOnlyInterrupted: true,
};

/** Where the reason says more than the class. */
const BY_REASON: Partial<Record<RunErrorReason, ErrorClassInfo>> = {
  withheld: {
    titleKey: "chat:runError.withheld",
    suggestionKey: "chat:runError.withheldHelp",
    retryable: false,
  },
  no_answer: {
    titleKey: "chat:runError.noAnswer",
    suggestionKey: "chat:runError.noAnswerHelp",
    retryable: true,
  },
  model_gone: {
    titleKey: "chat:runError.modelGone",
    suggestionKey: "chat:runError.modelHelp",
    retryable: true,
  },
  no_model: {
    titleKey: "chat:model.connectFirst",
    suggestionKey: "chat:errors.communityModelNotConfigured",
    retryable: true,
    isInSettings: true,
  },
  disk_full: {
    titleKey: "chat:runError.diskFull",
    suggestionKey: "chat:runError.diskFullHelp",
    retryable: true,
  },
  many_steps: {
    titleKey: "chat:runError.manySteps",
    suggestionKey: "chat:runError.manyStepsHelp",
    retryable: true,
    isLimit: true,
  },
  many_credits: {
    titleKey: "chat:runError.manyCredits",
    suggestionKey: "chat:runError.manyStepsHelp",
    retryable: true,
    isLimit: true,
  },
  monthly_limit: {
    titleKey: "common:billing.memberMonthlyLimit",
    suggestionKey: "common:billing.memberMonthlyLimitDesc",
    retryable: true,
    isAboutUse: true,
  },
  daily_limit: {
    titleKey: "common:billing.memberDailyLimit",
    suggestionKey: "common:billing.memberDailyLimitDesc",
    retryable: true,
    isAboutUse: true,
  },
  no_credits: {
    titleKey: "common:billing.organizationInsufficientCreditsTitle",
    suggestionKey: "common:billing.organizationInsufficientCreditsDesc",
    retryable: true,
    isAboutCredits: true,
  },
  service_off: {
    titleKey: "chat:runError.serviceOff",
    suggestionKey: "chat:runError.serviceOffHelp",
    retryable: true,
  },
  stuck: { titleKey: "chat:runError.stuck", suggestionKey: "chat:runError.stuckHelp", retryable: true },
};

/** What to say of a failed run; nothing for one that ended well, and for one that the person stopped. */
export function buildErrorClassInfo(error: MessageErrorInfo | undefined): ErrorClassInfo | null {
  const errorClass = error && refineErrorClass(error);
  if (!errorClass && error?.partial_reason === "stream_interrupted") return INTERRUPTED;
  if (!errorClass || errorClass === "ABORT" || error.aborted) return null;
  return BY_REASON[reasonOf(error)!] ?? TEXTS[errorClass] ?? TEXTS.INTERNAL;
}

/** The service's own words. What Norvane has found out itself is told in the person's language instead. */
export const wordsOfService = (error: MessageErrorInfo | undefined): string | undefined =>
  error && !reasonOf(error) ? error.error_message : undefined;

/** When the service takes requests again, where it has said so and that is yet to come. */
export function waitsUntil({ error_extras }: MessageErrorInfo = {}): number | undefined {
  const at = error_extras?.["retry_at"];
  return typeof at === "number" && at > Date.now() ? at : undefined;
}

const reasonOf = ({ error_extras }: MessageErrorInfo) =>
  text(error_extras?.["reason"]) as RunErrorReason | undefined;

/** "LLM_ERROR" says little: the service's own names for it say more. */
export function refineErrorClass({
  error_class,
  category,
  suggested_action,
  error_extras = {},
}: MessageErrorInfo): RunErrorClass | undefined {
  if (error_class && error_class !== "LLM_ERROR") return error_class as RunErrorClass;
  const type = text(error_extras.error_type) ?? text(error_extras.backend_error_type) ?? "";
  const named = BY_CATEGORY[category ?? ""] ?? BY_CATEGORY[type];
  if (!error_class) return named;
  if (error_extras.upstream_reason === "request_format") return "LLM_REQUEST_FORMAT";
  if (BY_TYPE[type]) return BY_TYPE[type];
  if (error_extras.stage === "capability_gate" || suggested_action === "switch_model")
    return "LLM_CAPABILITY_GATE";
  return named ?? "LLM_ERROR";
}

const BY_TYPE: Partial<Record<string, RunErrorClass>> = {
  reasoning_output_limit: "LLM_REASONING_OUTPUT_LIMIT",
  output_continuation_limit: "LLM_OUTPUT_CONTINUATION_LIMIT",
  too_many_documents: "LLM_DOCUMENT_LIMIT",
};

const BY_CATEGORY: Partial<Record<string, RunErrorClass>> = {
  auth: "AUTH_ERROR",
  network: "NETWORK_ERROR",
  network_error: "NETWORK_ERROR",
  network_failed: "NETWORK_ERROR",
  protocol_error: "NETWORK_ERROR",
  timeout: "NETWORK_ERROR",
  connection_lost: "NETWORK_ERROR",
  stream_stalled: "NETWORK_ERROR",
  rate_limit: "RATE_LIMITED",
  rate_limited: "RATE_LIMITED",
  provider_overloaded: "RATE_LIMITED",
  upstream_rate_limited: "RATE_LIMITED",
  upstream_error: "LLM_PROVIDER_ERROR",
  upstream_timeout: "LLM_PROVIDER_ERROR",
  server_error: "SERVER_ERROR",
  tool_error: "TOOL_ERROR",
  permission: "PERMISSION_DENIED",
  internal: "INTERNAL",
  aborted: "ABORT",
};
