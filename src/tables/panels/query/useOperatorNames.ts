/*
 * Gives a function that turns an operator's key into words in the current language. It looks among
 * the date wordings first if the field is a date, then among the general ones, and falls back to
 * the key itself.
 */
import { useTranslation } from "react-i18next";
import { classOfField, type FieldType } from "#protocol/tables/fieldTypes.ts";

/** How the filter calls an operator. Dates say "after" where numbers say "greater than". */
export function useOperatorNames(): (operator: string, type?: FieldType) => string {
  const { t } = useTranslation("view");
  const names: Readonly<Record<string, string>> = {
    contains: t("operators.common.contains", "包含"),
    not_contains: t("operators.common.not_contains", "不包含"),
    equals: t("operators.common.equals", "等于"),
    not_equals: t("operators.common.not_equals", "不等于"),
    is_empty: t("operators.common.is_empty", "为空"),
    is_not_empty: t("operators.common.is_not_empty", "不为空"),
    is: t("operators.common.is", "是"),
    greater_than: t("operators.number.greater_than", "大于"),
    greater_than_or_equals: t("operators.number.greater_than_or_equals", "大于或等于"),
    less_than: t("operators.number.less_than", "小于"),
    less_than_or_equals: t("operators.number.less_than_or_equals", "小于或等于"),
    is_within: t("operators.date.is_within", "在此期间"),
    is_any_of: t("operators.select.any_of", "是其中之一"),
    is_none_of: t("operators.select.none_of", "不是其中任何一个"),
    has_any_of: t("operators.multiSelect.has_any_of", "包含任一"),
    has_all_of: t("operators.multiSelect.has_all_of", "包含全部"),
    is_exactly: t("operators.multiSelect.is_exactly", "正好是"),
    is_not_exactly: t("operators.multiSelect.is_not_exactly", "不正好是"),
    has_none_of: t("operators.multiSelect.has_none_of", "不包含任何"),
  };
  // Holds just the comparisons that dates word differently; the other operators of a date field
  // fall through to the general names.
  const ofDates: Readonly<Record<string, string>> = {
    greater_than: t("operators.date.greater_than", "晚于"),
    greater_than_or_equals: t("operators.date.greater_than_or_equals", "不早于"),
    less_than: t("operators.date.less_than", "早于"),
    less_than_or_equals: t("operators.date.less_than_or_equals", "不晚于"),
  };
  // So less_than reads 早于 for a date and 小于 for a number or when no type is given, while equals
  // reads 等于 for both. An operator without a name is shown by its key instead of as a blank.
  return (operator, type) =>
    (type && classOfField(type) === "date" ? ofDates[operator] : undefined) ?? names[operator] ?? operator;
}
