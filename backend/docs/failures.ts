/*
 * Lists the ways in which work on documents can fail, each as an HTTP status with the same message
 * in Chinese and English. The codes go through failuresOf, and the result is exported as one
 * value.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * Placeholders such as {count} have the same names in both languages, so renaming one means
 * changing both messages.
 */
export const documentFailure = failuresOf({
  CONTENT_TOO_LARGE: {
    status: 413,
    zh: "文档内容过大，请拆分为多个文档",
    en: "This is too much for one document. Split it into several.",
  },
  TEXT_NOT_FOUND: {
    status: 409,
    zh: "文档中没有这段文字：{text}",
    en: "These words don’t stand in the document, or somebody has changed them: {text}",
  },
  TEXT_AMBIGUOUS: {
    status: 409,
    zh: "这段文字在文档中出现了 {count} 次：{text}",
    en: "These words stand in the document {count} times: {text}",
  },
  FILE_KIND_UNSUPPORTED: {
    status: 415,
    zh: "无法导入这种文件，请先转换为 DOCX、PDF、Markdown、HTML 或纯文本",
    en: "This kind of file can’t be imported. Save it as DOCX, PDF, Markdown, HTML, or plain text first.",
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
  FILE_WITHOUT_TEXT: {
    status: 422,
    zh: "文件中没有可读取的文字，可能是扫描件",
    en: "There is no text in this file. It may have been scanned.",
  },
});
