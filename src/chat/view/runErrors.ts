import type { RunErrorClass } from "#protocol/agent/events.ts";
import type { MessageErrorInfo, RunErrorReason } from "#protocol/agent/messages.ts";
import { text } from "#src/bridge/values.ts";
import type { TextKey } from "#src/locales/textKey.ts";

/** What a person is told of a run that failed. */
export interface ErrorClassInfo {
  title: TextKey;
  help: TextKey;
  /** Asking the agent to go on may help. */
  canRetry: boolean;
  /** Nothing is done once more: the agent takes up its answer where it ended. */
  isUnfinished?: boolean;
  /** Nothing failed by itself. */
  isOnlyInterrupted?: boolean;
  /** What helps is done in the settings of the model services. */
  isInSettings?: boolean;
  /** The workspace's owner has set how long an agent may work in one go. */
  isLimit?: boolean;
  /** What was used, and how much is allowed, shows on a page of its own. */
  isAboutUse?: boolean;
  /** More can be bought, where somebody sells any. */
  isAboutCredits?: boolean;
}

const TEXTS: Record<Exclude<RunErrorClass, "ABORT">, ErrorClassInfo> = {
  AUTH_ERROR: {
    title: "chat:runError.auth",
    help: "chat:runError.authHelp",
    canRetry: true,
    isInSettings: true,
  },
  NETWORK_ERROR: { title: "chat:runError.network", help: "chat:runError.networkHelp", canRetry: true },
  RATE_LIMITED: { title: "chat:runError.rate", help: "chat:runError.rateHelp", canRetry: true },
  LLM_PROVIDER_ERROR: { title: "chat:runError.service", help: "chat:runError.serviceHelp", canRetry: true },
  LLM_ERROR: { title: "chat:runError.service", help: "chat:runError.serviceHelp", canRetry: true },
  SERVER_ERROR: { title: "chat:runError.server", help: "chat:runError.serverHelp", canRetry: true },
  INTERNAL: { title: "chat:runError.internal", help: "chat:runError.internalHelp", canRetry: true },
  TOOL_ERROR: { title: "chat:runError.tool", help: "chat:runError.internalHelp", canRetry: true },
  PERMISSION_DENIED: {
    title: "chat:runError.permission",
    help: "chat:runError.permissionHelp",
    canRetry: false,
  },
  LLM_BILLING_ERROR: { title: "chat:runError.credit", help: "chat:runError.creditHelp", canRetry: true },
  USAGE_LIMIT: {
    title: "chat:runError.limit",
    help: "chat:runError.limitHelp",
    canRetry: true,
    isAboutUse: true,
  },
  LLM_REQUEST_FORMAT: { title: "chat:runError.refused", help: "chat:runError.refusedHelp", canRetry: true },
  LLM_REASONING_OUTPUT_LIMIT: {
    title: "chat:runError.thoughtTooLong",
    help: "chat:runError.thoughtTooLongHelp",
    canRetry: true,
  },
  LLM_OUTPUT_CONTINUATION_LIMIT: {
    title: "chat:runError.tooLong",
    help: "chat:runError.tooLongHelp",
    canRetry: true,
    isUnfinished: true,
  },
  LLM_DOCUMENT_LIMIT: {
    title: "chat:runError.documents",
    help: "chat:runError.documentsHelp",
    canRetry: false,
  },
  LLM_CAPABILITY_GATE: { title: "chat:runError.model", help: "chat:runError.modelHelp", canRetry: true },
};

const INTERRUPTED: ErrorClassInfo = {
  title: "chat:runError.interrupted",
  help: "chat:runError.interruptedHelp",
  canRetry: true,
  isUnfinished: true,
  isOnlyInterrupted: true,
};

/** Where the reason says more than the class. */
const BY_REASON: Partial<Record<RunErrorReason, ErrorClassInfo>> = {
  withheld: { title: "chat:runError.withheld", help: "chat:runError.withheldHelp", canRetry: false },
  no_answer: { title: "chat:runError.noAnswer", help: "chat:runError.noAnswerHelp", canRetry: true },
  model_gone: { title: "chat:runError.modelGone", help: "chat:runError.modelHelp", canRetry: true },
  no_model: {
    title: "chat:model.connectFirst",
    help: "chat:errors.communityModelNotConfigured",
    canRetry: true,
    isInSettings: true,
  },
  disk_full: { title: "chat:runError.diskFull", help: "chat:runError.diskFullHelp", canRetry: true },
  many_steps: {
    title: "chat:runError.manySteps",
    help: "chat:runError.manyStepsHelp",
    canRetry: true,
    isLimit: true,
  },
  many_credits: {
    title: "chat:runError.manyCredits",
    help: "chat:runError.manyStepsHelp",
    canRetry: true,
    isLimit: true,
  },
  monthly_limit: {
    title: "common:billing.memberMonthlyLimit",
    help: "common:billing.memberMonthlyLimitDesc",
    canRetry: true,
    isAboutUse: true,
  },
  daily_limit: {
    title: "common:billing.memberDailyLimit",
    help: "common:billing.memberDailyLimitDesc",
    canRetry: true,
    isAboutUse: true,
  },
  no_credits: {
    title: "common:billing.organizationInsufficientCreditsTitle",
    help: "common:billing.organizationInsufficientCreditsDesc",
    canRetry: true,
    isAboutCredits: true,
  },
  service_off: {
    title: "chat:runError.serviceOff",
    help: "chat:runError.serviceOffHelp",
    canRetry: true,
  },
  stuck: { title: "chat:runError.stuck", help: "chat:runError.stuckHelp", canRetry: true },
};

/** Nothing for a run that ended well, and for one that the person stopped. */
export function buildErrorClassInfo(error: MessageErrorInfo | undefined): ErrorClassInfo | null {
  const errorClass = error && refineErrorClass(error);
  if (!errorClass && error?.partial_reason === "stream_interrupted") return INTERRUPTED;
  if (!errorClass || errorClass === "ABORT" || error.aborted) return null;
  return BY_REASON[reasonOf(error)!] ?? TEXTS[errorClass] ?? TEXTS.INTERNAL;
}

/** The service's own words. What Norvane has found out itself is told in the person's language instead. */
export const wordsOfService = (error: MessageErrorInfo | undefined): string | undefined =>
  error && !reasonOf(error) ? error.error_message : undefined;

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
