/*
 * Builds the lookup that turns a slide error code into a failure with an HTTP status and a message
 * in Chinese and in English. The importer throws what it gets for a bare code, as in
 * slideFailure("FILE_DAMAGED").
 */
import type { SlideErrorCode } from "#protocol/api/slide.ts";
import { failuresOf } from "../core/failure.ts";

/**
 * A word in braces, such as {page}, has to stand under the same name in both languages, or one of
 * the two messages would keep its gap. VERSION_CONFLICT is taken out of the type, so it has no
 * text here.
 */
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
  PAGE_MISSING: {
    status: 422,
    zh: "演示文稿中没有页面 {id}，未做任何修改",
    en: "There is no page {id} in the presentation. Nothing was changed.",
  },
  ELEMENT_MISSING: {
    status: 422,
    zh: "页面 {page} 上没有元素 {id}，未做任何修改",
    en: "There is no element {id} on page {page}. Nothing was changed.",
  },
  ELEMENT_KIND_UNKNOWN: {
    status: 422,
    zh: "没有“{kind}”这种元素，未做任何修改",
    en: "There is no kind of element “{kind}”. Nothing was changed.",
  },
  PAGE_FIELD_UNKNOWN: {
    status: 422,
    zh: "页面没有字段 {names}，页面上显示的内容都要写在 elements 里。未做任何修改",
    en: "Pages have no {names}: all that they show stands in their elements. Nothing was changed.",
  },
  FILE_KIND_UNSUPPORTED: {
    status: 415,
    zh: "无法导入这种文件，请先在原程序中另存为 PPTX",
    en: "This kind of file can’t be imported. Save it as PPTX first.",
  },
  FILE_DAMAGED: {
    status: 422,
    zh: "文件已损坏，或内容与其类型不符",
    en: "This file is damaged, or it isn’t what its name says.",
  },
  FILE_LOCKED: {
    status: 422,
    zh: "文件受密码保护，请先移除密码",
    en: "This file is protected by a password. Remove it first.",
  },
});
