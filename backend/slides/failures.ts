import type { SlideErrorCode } from "#protocol/api/slide.ts";
import { failuresOf } from "../core/failure.ts";

export const slideFailure = failuresOf<Exclude<SlideErrorCode, "VERSION_CONFLICT">>({
  SLIDES_TOO_LARGE: {
    status: 413,
    zh: "演示文稿内容过多，请拆分为多个演示文稿",
    en: "This is too much for one presentation. Split it into several.",
  },
  NAME_REJECTED: {
    status: 422,
    zh: "名称不能为空，且不能超过 200 个字符",
    en: "A presentation needs a name of at most 200 characters.",
  },
});
