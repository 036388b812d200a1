/*
 * Gives field types their translated names and splits them into a standard and an advanced list.
 * `offeredType` folds "single_select" into "select" first, because neither the names nor `OFFERED`
 * have an entry for it. The two lists are computed once, when the module loads, while the names
 * come from a hook because they depend on the current language.
 */
import { useTranslation } from "react-i18next";
import type { FieldType } from "#protocol/tables/fieldTypes.ts";

/** "single_select" is the same as "select"; tables of other programs bring it. */
export type OfferedFieldType = Exclude<FieldType, "single_select">;

/**
 * Needed before a stored type is used as a key of the names: "single_select" would find nothing
 * there.
 */
export const offeredType = (type: FieldType): OfferedFieldType =>
  type === "single_select" ? "select" : type;

export function useFieldTypeNames(): Record<OfferedFieldType, string> {
  const { t } = useTranslation("field");
  return {
    text: t("types.text", "文本字段"),
    long_text: t("types.long_text", "长文本"),
    number: t("types.number", "数字"),
    select: t("types.select", "单选"),
    multi_select: t("types.multi_select", "多选"),
    date: t("types.date", "日期"),
    checkbox: t("types.checkbox", "复选"),
    user: t("types.user", "用户"),
    attachment: t("types.attachment", "附件"),
    link: t("types.link", "关联"),
    currency: t("types.currency", "货币"),
    percent: t("types.percent", "百分比"),
    rating: t("types.rating", "评分"),
    url: t("types.url", "URL"),
    email: t("types.email", "邮箱"),
    phone: t("types.phone", "电话"),
    created_time: t("types.created_time", "创建时间"),
    last_modified_time: t("types.last_modified_time", "最后修改时间"),
    created_by: t("types.created_by", "创建者"),
    last_modified_by: t("types.last_modified_by", "最后修改者"),
  };
}

/** The types of fields that people can choose, in the order in which they are offered. */
const OFFERED = {
  text: "standard",
  long_text: "standard",
  number: "standard",
  currency: "standard",
  percent: "standard",
  rating: "standard",
  select: "standard",
  multi_select: "standard",
  date: "standard",
  checkbox: "standard",
  user: "standard",
  attachment: "standard",
  url: "standard",
  email: "standard",
  phone: "standard",
  // other tables, and what each record knows of itself
  link: "advanced",
  created_time: "advanced",
  last_modified_time: "advanced",
  created_by: "advanced",
  last_modified_by: "advanced",
} satisfies Record<OfferedFieldType, "standard" | "advanced">;

/**
 * Object.keys keeps the order in which the entries are written, so moving a line in `OFFERED`
 * moves the type in its list. The cast holds because `satisfies` demands an entry for each offered
 * type and refuses others.
 */
const offeredAs = (kind: "standard" | "advanced") =>
  (Object.keys(OFFERED) as OfferedFieldType[]).filter((type) => OFFERED[type] === kind);
export const STANDARD_TYPES = offeredAs("standard");
export const ADVANCED_TYPES = offeredAs("advanced");
