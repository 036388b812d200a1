/*
 * Gives the failures around model services their status and their text in Chinese and English. One
 * table covers what goes wrong with providers, keys and models here; the other has a text for
 * every `ServiceErrorCode`, which `satisfies` enforces when a code is added. `serviceFailure`
 * looks a code up there and puts "MODEL_SERVICE_" in front, so NOT_FOUND leaves as
 * MODEL_SERVICE_NOT_FOUND with status 422. In that table 422 stands for a refused key, spent
 * credit, too many requests or a wrong address, and 502 for a service that fails, stays silent or
 * can't be understood.
 */
import type { ServiceErrorCode } from "#protocol/api/llm.ts";
import { ApiFailure, type FailureText, failuresOf } from "../core/failure.ts";

/**
 * The status follows the kind of trouble: 409 for something that exists already, 400 for a request
 * that lacks a key or names an unfit model, 422 for a service that answers but has nothing to chat
 * with.
 */
export const llmFailure = failuresOf({
  PROVIDER_KEY_TAKEN: {
    status: 409,
    zh: "已有同名渠道，请换一个标识",
    en: "There is already a provider with this identifier. Choose another one.",
  },
  MODEL_EXISTS: { status: 409, zh: "该渠道已添加过这个模型", en: "This provider already has this model." },
  API_KEY_REQUIRED: { status: 400, zh: "请输入 API Key", en: "Enter an API key." },
  API_KEY_FOR_NEW_ADDRESS: {
    status: 400,
    zh: "接口地址换了服务器，请重新输入 API Key",
    en: "The address is on another server now. Enter the API key again.",
  },
  NO_MODELS_FOUND: {
    status: 422,
    zh: "已连接到该服务，但没有找到可对话的模型",
    en: "The service answers, but offers no model to chat with.",
  },
  NOT_FOR_ORGANIZATION: {
    status: 400,
    zh: "团队默认模型必须来自团队渠道",
    en: "The organization’s default must be one of its own models.",
  },
  PATH_NOT_RELAYED: { status: 404, zh: "不支持的模型请求", en: "This isn’t a request for a model." },
});

/** Why a service can't be used, for the person who connects it. */
const serviceTexts = {
  AUTH_FAILED: { status: 422, zh: "API Key 无效或没有权限", en: "The service doesn’t accept this API key." },
  QUOTA_EXCEEDED: {
    status: 422,
    zh: "该服务的额度已用完",
    en: "The account at this service has no credit left.",
  },
  RATE_LIMITED: {
    status: 422,
    zh: "服务请求过于频繁，请稍后重试",
    en: "The service gets too many requests. Try again in a moment.",
  },
  NOT_FOUND: {
    status: 422,
    zh: "该地址不是模型服务，请检查接口地址",
    en: "There is no model service at this address. Check it.",
  },
  TIMEOUT: { status: 502, zh: "模型服务没有及时响应", en: "The service didn’t answer in time." },
  NETWORK: { status: 502, zh: "无法连接到模型服务", en: "The service can’t be reached." },
  SERVER_ERROR: {
    status: 502,
    zh: "模型服务暂时不可用，请稍后重试",
    en: "The service has a problem. Try again later.",
  },
  UNKNOWN: {
    status: 502,
    zh: "模型服务返回了无法识别的内容",
    en: "The service gave an answer that makes no sense.",
  },
} satisfies Record<ServiceErrorCode, FailureText>;

/**
 * The failure of a model's service. It has codes of its own, as a missing service is something else than a missing
 * conversation.
 */
export const serviceFailure = (
  code: ServiceErrorCode,
  details?: ConstructorParameters<typeof ApiFailure>[2],
) => new ApiFailure(`MODEL_SERVICE_${code}`, serviceTexts[code], details);
