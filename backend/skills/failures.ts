/*
 * Declares refusals for skills, each with its HTTP status and its text in Chinese and English.
 * Names in braces, such as {latest}, stand for values that differ with each refusal, so both texts
 * of an entry must use the same ones.
 */
import { failuresOf } from "../core/failure.ts";

export const skillFailure = failuresOf({
  NO_SKILL_MD: {
    status: 400,
    zh: "未找到有效的 SKILL.md，请确认选对了 Skill 目录",
    en: "There’s no SKILL.md in it. Choose the folder that holds one.",
  },
  SKILL_TOO_LARGE: {
    status: 413,
    zh: "文件过大（单包上限 20MB），请精简后再导入",
    en: "The skill is too large. A skill can have up to 500 files and 20 MB.",
  },
  UNSAFE_PATH: {
    status: 400,
    zh: "Skill 中有无法使用的文件名：{path}",
    en: "The skill has a file name that can’t be used: {path}",
  },
  SLUG_TAKEN: {
    status: 409,
    zh: "你已有标识名为 {slug} 的 Skill",
    en: "You already have a skill named {slug}.",
  },
  INVALID_VERSION: {
    status: 400,
    zh: "版本号须为三个数字，例如 1.4.0",
    en: "A version consists of three numbers, such as 1.4.0.",
  },
  SKILL_VERSION_CONFLICT: {
    status: 409,
    zh: "版本号必须大于最新版本 {latest}",
    en: "The version must be greater than the latest one, {latest}.",
  },
});
