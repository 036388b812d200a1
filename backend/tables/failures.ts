/*
 * Defines the refusals that the table code can answer with, each under a code with its HTTP status
 * and its text in Chinese and English. Callers throw what tableFailure returns for a code, as the
 * view routes do with VIEW_LOCKED and LAST_VIEW. Names in braces are gaps for the values that the
 * caller hands over: insertView passes limit along with TABLE_LIMIT.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * A gap must have the same name in both languages and in the caller's values, so renaming one
 * means changing all three. The status tells kinds of trouble apart: 409 is for a request that
 * clashes with how things stand, such as a locked view or a running import; 422 is mostly for a
 * file that was received but can't be used, while 415 and 413 stand for its kind and its size.
 * TABLE_LIMIT names no kind of thing in its text, so it can serve for other limits than that on
 * views. The reason in QUERY_REFUSED appears unchanged in both languages.
 */
export const tableFailure = failuresOf({
  FIELD_TYPE_UNSUPPORTED: {
    status: 400,
    zh: "不支持这种字段类型",
    en: "Tables have no fields of this type.",
  },
  FIELD_NAME_TAKEN: {
    status: 409,
    zh: "表格中已有名为“{name}”的字段",
    en: "The table already has a field named “{name}”.",
  },
  FIELD_IS_PRIMARY: {
    status: 409,
    zh: "主字段不能删除，请先将其他字段设为主字段",
    en: "The primary field can’t be deleted. Make another field the primary one first.",
  },
  FIELD_CANNOT_BE_PRIMARY: {
    status: 409,
    zh: "这种类型的字段不能作为主字段",
    en: "A field of this type can’t be the primary field.",
  },
  SCHEMA_VERSION_CONFLICT: {
    status: 409,
    zh: "表格的字段已被他人修改，请刷新后重试",
    en: "Someone else changed this table’s fields. Reload and try again.",
  },
  LAST_VIEW: {
    status: 409,
    zh: "表格至少需要保留一个视图",
    en: "A table needs at least one view.",
  },
  VIEW_LOCKED: {
    status: 409,
    zh: "视图已锁定，解锁后才能修改",
    en: "This view is locked. Unlock it to change it.",
  },
  TABLE_FULL: {
    status: 409,
    zh: "表格最多容纳 {limit} 条记录",
    en: "A table holds up to {limit} records.",
  },
  TABLE_LIMIT: {
    status: 409,
    zh: "已达到上限（{limit}）",
    en: "There can’t be more than {limit} of these.",
  },
  RECORD_GONE: {
    status: 404,
    zh: "记录不存在或已被删除",
    en: "This record doesn’t exist or was deleted.",
  },
  RECORD_ID_TAKEN: {
    status: 409,
    zh: "记录编号已被占用",
    en: "Another record already has this id.",
  },
  PARENT_DEPTH: {
    status: 409,
    zh: "子记录最多 {limit} 级",
    en: "Records can be nested up to {limit} levels.",
  },
  PARENT_CYCLE: {
    status: 409,
    zh: "记录不能放在自己或自己的子记录下面",
    en: "A record can’t be placed below itself or its own sub-records.",
  },
  NAME_UNKNOWN: { status: 400, zh: "“{field}”中找不到“{name}”", en: "{field}: there is no “{name}”." },
  NAME_AMBIGUOUS: {
    status: 400,
    zh: "“{field}”中有多个“{name}”，请使用编号",
    en: "{field}: there are several “{name}”. Use an id.",
  },
  QUERY_REFUSED: { status: 400, zh: "查询无法执行：{reason}", en: "The query can’t run: {reason}" },
  QUERY_TOO_LARGE: {
    status: 400,
    zh: "查询耗时过长或占用内存过多，请缩小查询范围",
    en: "The query takes too long or needs too much memory. Ask for less at once.",
  },
  IMPORT_RUNNING: {
    status: 409,
    zh: "正在向此表格导入数据，请等待完成后再试",
    en: "Something is being imported into this table. Wait until that is done.",
  },
  FILE_KIND_UNSUPPORTED: {
    status: 415,
    zh: "无法导入这种文件，请使用 XLSX、XLS、CSV 或 JSON 文件",
    en: "This kind of file can’t be imported. Use an XLSX, XLS, CSV, or JSON file.",
  },
  FILE_DAMAGED: {
    status: 422,
    zh: "文件已损坏，或内容与其类型不符",
    en: "This file is damaged, or it isn’t what its name says.",
  },
  FILE_EMPTY: { status: 422, zh: "文件中没有数据", en: "There is nothing in this file." },
  FILE_LOCKED: {
    status: 422,
    zh: "文件受密码保护，请先移除密码",
    en: "This file is protected by a password. Remove it first.",
  },
  FILE_TOO_LARGE: {
    status: 413,
    zh: "文件内容过多，请拆分为多个文件",
    en: "There is too much in this file. Split it into several.",
  },
  SHEET_GONE: {
    status: 422,
    zh: "文件中没有这个工作表",
    en: "This workbook has no such sheet.",
  },
  MAPPING_OUTDATED: {
    status: 409,
    zh: "所选字段已被删除，或被多个列使用，请重新选择",
    en: "A chosen field was deleted, or several columns go to it. Choose again.",
  },
  NOTHING_TO_IMPORT: {
    status: 422,
    zh: "没有可导入的列",
    en: "None of the columns goes into the table.",
  },
  KEY_FIELD_MISSING: {
    status: 400,
    zh: "请选择文件中包含的文本、数字、日期或选项字段来匹配已有记录",
    en: "Choose a field that the file brings, with texts, numbers, dates, or choices, to find records again.",
  },
  EXPORT_TOO_LARGE: {
    status: 413,
    zh: "PDF 最多包含 {limit} 条记录，请缩小范围，或导出为 Excel",
    en: "A PDF holds up to {limit} records. Choose fewer, or export to Excel.",
  },
  EMBEDDED_ACCESS_UNAVAILABLE: {
    status: 403,
    zh: "你没有权限查看文档中的这个表格",
    en: "You can’t view this table in the document.",
  },
});
