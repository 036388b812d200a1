/*
 * Turns the refusal of a cell into a sentence for people, in the current language where a
 * translation exists; otherwise the Chinese text given beside the key is used.
 */
import type { CellRefusal } from "#protocol/tables/cells.ts";
import i18n from "#src/services/i18n.ts";

/** Why a cell can't hold what was typed. */
export function refusalText({ errorCode, params }: CellRefusal): string {
  // A message that comes with the refusal wins over the texts below, whatever the error code.
  if (params?.message) return params.message;
  const { t } = i18n;
  switch (errorCode) {
    case "min_length":
      // `params` fills the placeholders, so its names must match those within the braces, here
      // `minLength`.
      return t("table:validation.min_length", "至少需要 {{minLength}} 个字符", { ...params });
    case "max_length":
      return t("table:validation.max_length", "最多允许 {{maxLength}} 个字符", { ...params });
    case "max_items":
      return t("table:validation.max_items", "最多允许 {{maxItems}} 项", { ...params });
    case "pattern":
      return t("table:validation.pattern", "不符合该字段要求的格式");
    case "text_too_long":
      return t("table:validation.text_too_long", "文本最多 {{maxLen}} 个字符", { ...params });
    case "number_precision_exceeded":
      return t("table:validation.number_precision_exceeded", "数字最多 {{maxDigits}} 位", { ...params });
    case "invalid_number":
      return t("table:validation.invalid_number", "请输入有效的数字");
    case "invalid_email":
      return t("table:validation.invalid_email", "请输入有效的邮箱地址");
    case "invalid_phone":
      return t("table:validation.invalid_phone", "请输入有效的电话号码");
    case "invalid_date":
      return t("table:validation.invalid_date", "请输入有效的日期");
    // Codes without a case of their own, such as "invalid_value", end here, so there is always a
    // text.
    default:
      return t("table:validation.invalid_value", "该字段不能使用此内容");
  }
}
