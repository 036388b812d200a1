import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { FailureReason } from "#protocol/api/envelope.ts";

export interface FailureText {
  status: ContentfulStatusCode;
  zh: string;
  en: string;
}

interface FailureDetails {
  retryAfterSeconds?: number;
  /** What goes out as the answer's `data`. */
  data?: unknown;
  /** What fills "{name}" in the texts. */
  values?: Record<string, string | number>;
}

/** An answer that refuses, with a reason for the program and a sentence for the person. */
export class ApiFailure extends Error {
  readonly code: string;
  readonly text: FailureText;
  readonly details: FailureDetails;

  constructor(code: string, text: FailureText, details: FailureDetails = {}) {
    super(code);
    this.code = code;
    this.text = text;
    this.details = details;
  }

  /** The reason, for windows that say it in more languages than `messageIn` knows. */
  get reason(): FailureReason {
    const { values } = this.details;
    return { code: this.code, ...(values && { values }) };
  }

  messageIn(language: string): string {
    return textIn(language, this.text).replace(/\{(\w+)\}/g, (whole, name: string) =>
      String(this.details.values?.[name] ?? whole),
    );
  }
}

/** The text for an `Accept-Language`; whoever does not read Chinese gets English. */
export const textIn = (language: string, texts: { zh: string; en: string }) =>
  language.toLowerCase().startsWith("zh") ? texts.zh : texts.en;

/** Makes of a table of reasons the function that makes their failures: `throw failure("INVALID_CODE")`. */
export function failuresOf<Code extends string>(texts: Record<Code, FailureText>) {
  return (code: Code, details?: FailureDetails) => new ApiFailure(code, texts[code], details);
}

/** What any request may meet. */
export const failure = failuresOf({
  VALIDATION_ERROR: { status: 400, zh: "请求内容不正确", en: "The request isn’t valid." },
  UNAUTHORIZED: { status: 401, zh: "请先登录", en: "Please sign in first." },
  TOKEN_EXPIRED: {
    status: 401,
    zh: "登录已过期，请重新登录",
    en: "Your session has expired. Please sign in again.",
  },
  SESSION_REVOKED: {
    status: 401,
    zh: "登录已失效，请重新登录",
    en: "You’ve been signed out. Please sign in again.",
  },
  PERMISSION_DENIED: { status: 403, zh: "你没有权限执行此操作", en: "You don’t have permission to do this." },
  NOT_FOUND: { status: 404, zh: "内容不存在或已被删除", en: "This doesn’t exist or was deleted." },
  VERSION_CONFLICT: {
    status: 409,
    zh: "内容已被他人更新，请刷新后重试",
    en: "Someone else changed this in the meantime. Reload and try again.",
  },
  PAYLOAD_TOO_LARGE: { status: 413, zh: "请求内容过大", en: "The request is too large." },
  RATE_LIMITED: {
    status: 429,
    zh: "操作过于频繁，请 {seconds} 秒后再试",
    en: "Too many attempts. Try again in {seconds} seconds.",
  },
  INTERNAL_ERROR: {
    status: 500,
    zh: "服务出错，请稍后重试",
    en: "Something went wrong. Please try again later.",
  },
  DRAWING_UNAVAILABLE: {
    status: 501,
    zh: "需要 Chromium、Chrome 或 Edge 才能生成此文件，但未找到可用的浏览器",
    en: "This file is drawn by Chromium, Chrome, or Edge, and none of them could be started.",
  },
  DISK_FULL: {
    status: 507,
    zh: "磁盘已满，请腾出空间后重试",
    en: "The disk is full. Free some space and try again.",
  },
});

/** Names what of a request isn't valid, as whoever writes a program needs it. */
export const invalid = (field: string, message: string) =>
  failure("VALIDATION_ERROR", { data: { problems: [{ field, message }] } });

export type CommonCode = Parameters<typeof failure>[0];

export const rateLimited = (seconds: number) =>
  failure("RATE_LIMITED", { retryAfterSeconds: seconds, values: { seconds } });
