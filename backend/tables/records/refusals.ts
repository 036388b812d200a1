import type { RecordRefusal } from "#protocol/api/table.ts";
import { textIn } from "../../core/failure.ts";
import type { StoredField } from "../fields.ts";
import type { Refusal } from "./checkCells.ts";

const TEXTS: Readonly<Record<string, { zh: string; en: string }>> = {
  text_too_long: { zh: "文本超过 {maxLen} 个字符", en: "is longer than {maxLen} characters" },
  invalid_number: { zh: "不是有效的数字", en: "isn’t a number" },
  number_precision_exceeded: { zh: "数字超过 {maxDigits} 位", en: "has more than {maxDigits} digits" },
  invalid_email: { zh: "不是有效的邮箱地址", en: "isn’t an email address" },
  invalid_phone: { zh: "不是有效的电话号码", en: "isn’t a phone number" },
  invalid_date: { zh: "不是有效的日期", en: "isn’t a date" },
  invalid_value: { zh: "内容与字段类型不符", en: "doesn’t fit the type of the field" },
  min_length: { zh: "少于 {minLength} 个字符", en: "is shorter than {minLength} characters" },
  max_length: { zh: "超过 {maxLength} 个字符", en: "is longer than {maxLength} characters" },
  max_items: { zh: "超过 {maxItems} 项", en: "has more than {maxItems} entries" },
  pattern: { zh: "格式不符合要求", en: "doesn’t have the required form" },
  FIELD_GONE: { zh: "字段不存在或已被删除", en: "The field doesn’t exist or was deleted" },
  RECORD_GONE: { zh: "记录不存在或已被删除", en: "The record doesn’t exist or was deleted" },
  FILE_GONE: { zh: "文件不存在，或你无权使用", en: "The file doesn’t exist, or you can’t use it" },
  PARENT_DEPTH: { zh: "子记录层级过深", en: "is nested too deeply" },
  PARENT_CYCLE: {
    zh: "记录不能放在自己或自己的子记录下面",
    en: "can’t be the record itself or one of its own sub-records",
  },
  RECORD_ID_TAKEN: { zh: "记录编号已被占用", en: "Another record already has this id" },
};

/** Why a record wasn't written, such as "Amount: isn’t a number"; in its author's own words where a rule has some. */
export function refusalText(
  { code, params = {}, field_id }: Refusal,
  fields: readonly StoredField[],
  language: string,
): string {
  const known = TEXTS[code];
  const text = known ? textIn(language, known) : code;
  const reason =
    params.message ??
    text.replace(/\{(\w+)\}/g, (whole, name: string) => String(params[name as keyof typeof params] ?? whole));
  const name = fields.find(({ id }) => id === field_id)?.name;
  return name ? `${name}: ${reason}` : reason;
}

export const explained = (
  refused: readonly Refusal[],
  fields: readonly StoredField[],
  language: string,
): RecordRefusal[] =>
  refused.map((refusal) => ({ ...refusal, message: refusalText(refusal, fields, language) }));
