import { failuresOf } from "../core/failure.ts";

export const documentFailure = failuresOf({
  CONTENT_TOO_LARGE: {
    status: 413,
    zh: "文档内容过大，请拆分为多个文档",
    en: "This is too much for one document. Split it into several.",
  },
});
