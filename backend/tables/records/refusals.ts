/*
 * Turns the codes with which records are refused into sentences for people. `explained` goes
 * through the refusals of a request and has `refusalText` word each: it picks the text by code and
 * language, fills in the numbers, and puts the field's name in front. Nothing is decided here
 * about whether a record may be written; that has happened before, and the code stays in the
 * answer beside the text.
 */
import type { RecordRefusal } from "#protocol/api/table.ts";
import { type Language, languageFrom } from "#protocol/language.ts";
import type { StoredField } from "../fields.ts";
import type { Refusal } from "./checkCells.ts";

/**
 * The texts by code, each in all languages: the type demands every `Language`, so one that is
 * added there must be added to every entry here. The codes are plain strings, however, and nothing
 * checks at build time that a code used elsewhere has an entry. Names in braces must be spelled
 * like the keys of the refusal's `params`. Most texts are written to follow a field's name and a
 * colon, as in "Amount: isn’t a number"; some, such as `RECORD_GONE`, are whole sentences that can
 * stand alone.
 */
const TEXTS: Readonly<Record<string, Record<Language, string>>> = {
  text_too_long: {
    "zh-CN": "文本超过 {maxLen} 个字符",
    "zh-TW": "文字超過 {maxLen} 個字元",
    en: "is longer than {maxLen} characters",
    ja: "{maxLen}文字を超えています",
    ko: "{maxLen}자를 넘습니다",
    de: "ist länger als {maxLen} Zeichen",
    fr: "dépasse {maxLen} caractères",
    es: "tiene más de {maxLen} caracteres",
  },
  invalid_number: {
    "zh-CN": "不是有效的数字",
    "zh-TW": "不是有效的數字",
    en: "isn’t a number",
    ja: "数値ではありません",
    ko: "숫자가 아닙니다",
    de: "ist keine Zahl",
    fr: "n’est pas un nombre",
    es: "no es un número",
  },
  number_precision_exceeded: {
    "zh-CN": "数字超过 {maxDigits} 位",
    "zh-TW": "數字超過 {maxDigits} 位",
    en: "has more than {maxDigits} digits",
    ja: "{maxDigits}桁を超えています",
    ko: "{maxDigits}자리를 넘습니다",
    de: "hat mehr als {maxDigits} Ziffern",
    fr: "a plus de {maxDigits} chiffres",
    es: "tiene más de {maxDigits} cifras",
  },
  invalid_email: {
    "zh-CN": "不是有效的邮箱地址",
    "zh-TW": "不是有效的電子郵件地址",
    en: "isn’t an email address",
    ja: "メールアドレスではありません",
    ko: "이메일 주소가 아닙니다",
    de: "ist keine E-Mail-Adresse",
    fr: "n’est pas une adresse e-mail",
    es: "no es una dirección de correo",
  },
  invalid_phone: {
    "zh-CN": "不是有效的电话号码",
    "zh-TW": "不是有效的電話號碼",
    en: "isn’t a phone number",
    ja: "電話番号ではありません",
    ko: "전화번호가 아닙니다",
    de: "ist keine Telefonnummer",
    fr: "n’est pas un numéro de téléphone",
    es: "no es un número de teléfono",
  },
  invalid_date: {
    "zh-CN": "不是有效的日期",
    "zh-TW": "不是有效的日期",
    en: "isn’t a date",
    ja: "日付ではありません",
    ko: "날짜가 아닙니다",
    de: "ist kein Datum",
    fr: "n’est pas une date",
    es: "no es una fecha",
  },
  invalid_value: {
    "zh-CN": "内容与字段类型不符",
    "zh-TW": "內容與欄位類型不符",
    en: "doesn’t fit the type of the field",
    ja: "フィールドの型に合いません",
    ko: "필드 유형에 맞지 않습니다",
    de: "passt nicht zum Typ des Felds",
    fr: "ne correspond pas au type du champ",
    es: "no corresponde al tipo del campo",
  },
  min_length: {
    "zh-CN": "少于 {minLength} 个字符",
    "zh-TW": "少於 {minLength} 個字元",
    en: "is shorter than {minLength} characters",
    ja: "{minLength}文字より短いです",
    ko: "{minLength}자보다 짧습니다",
    de: "ist kürzer als {minLength} Zeichen",
    fr: "a moins de {minLength} caractères",
    es: "tiene menos de {minLength} caracteres",
  },
  max_length: {
    "zh-CN": "超过 {maxLength} 个字符",
    "zh-TW": "超過 {maxLength} 個字元",
    en: "is longer than {maxLength} characters",
    ja: "{maxLength}文字を超えています",
    ko: "{maxLength}자를 넘습니다",
    de: "ist länger als {maxLength} Zeichen",
    fr: "dépasse {maxLength} caractères",
    es: "tiene más de {maxLength} caracteres",
  },
  max_items: {
    "zh-CN": "超过 {maxItems} 项",
    "zh-TW": "超過 {maxItems} 項",
    en: "has more than {maxItems} entries",
    ja: "{maxItems}件を超えています",
    ko: "{maxItems}개를 넘습니다",
    de: "hat mehr als {maxItems} Einträge",
    fr: "a plus de {maxItems} éléments",
    es: "tiene más de {maxItems} elementos",
  },
  pattern: {
    "zh-CN": "格式不符合要求",
    "zh-TW": "格式不符合要求",
    en: "doesn’t have the required form",
    ja: "必要な形式に合いません",
    ko: "필요한 형식이 아닙니다",
    de: "hat nicht die verlangte Form",
    fr: "n’a pas la forme demandée",
    es: "no tiene la forma requerida",
  },
  FIELD_GONE: {
    "zh-CN": "字段不存在或已被删除",
    "zh-TW": "欄位不存在或已刪除",
    en: "The field doesn’t exist or was deleted",
    ja: "フィールドがないか、削除されています",
    ko: "필드가 없거나 삭제되었습니다",
    de: "Das Feld gibt es nicht, oder es wurde gelöscht",
    fr: "Le champ n’existe pas ou a été supprimé",
    es: "El campo no existe o se ha eliminado",
  },
  RECORD_GONE: {
    "zh-CN": "记录不存在或已被删除",
    "zh-TW": "記錄不存在或已刪除",
    en: "The record doesn’t exist or was deleted",
    ja: "レコードがないか、削除されています",
    ko: "레코드가 없거나 삭제되었습니다",
    de: "Den Datensatz gibt es nicht, oder er wurde gelöscht",
    fr: "L’enregistrement n’existe pas ou a été supprimé",
    es: "El registro no existe o se ha eliminado",
  },
  FILE_GONE: {
    "zh-CN": "文件不存在，或你无权使用",
    "zh-TW": "檔案不存在，或你無權使用",
    en: "The file doesn’t exist, or you can’t use it",
    ja: "ファイルがないか、使う権限がありません",
    ko: "파일이 없거나 사용할 권한이 없습니다",
    de: "Die Datei gibt es nicht, oder Sie dürfen sie nicht verwenden",
    fr: "Le fichier n’existe pas, ou vous ne pouvez pas l’utiliser",
    es: "El archivo no existe o no puedes usarlo",
  },
  LINK_DENIED: {
    "zh-CN": "你无权关联那张表格的记录",
    "zh-TW": "你無權關聯那張表格的記錄",
    en: "You can’t link to records of that table",
    ja: "そのテーブルのレコードをリンクする権限がありません",
    ko: "해당 표의 레코드를 연결할 권한이 없습니다",
    de: "Sie dürfen keine Datensätze dieser Tabelle verknüpfen",
    fr: "Vous ne pouvez pas lier les enregistrements de cette table",
    es: "No puedes vincular registros de esa tabla",
  },
  PARENT_DEPTH: {
    "zh-CN": "子记录层级过深",
    "zh-TW": "子記錄層級過深",
    en: "is nested too deeply",
    ja: "階層が深すぎます",
    ko: "너무 깊게 중첩되었습니다",
    de: "ist zu tief verschachtelt",
    fr: "est imbriqué trop profondément",
    es: "está anidado a demasiada profundidad",
  },
  RECORD_ID_TAKEN: {
    "zh-CN": "记录编号已被占用",
    "zh-TW": "記錄編號已被使用",
    en: "Another record already has this id",
    ja: "このIDは別のレコードが使っています",
    ko: "다른 레코드가 이미 이 ID를 사용합니다",
    de: "Ein anderer Datensatz hat diese ID schon",
    fr: "Un autre enregistrement a déjà cet identifiant",
    es: "Otro registro ya tiene este ID",
  },
  PARENT_CYCLE: {
    "zh-CN": "记录不能放在自己或自己的子记录下面",
    "zh-TW": "記錄不能放在自己或自己的子記錄下面",
    en: "can’t be the record itself or one of its own sub-records",
    ja: "レコード自身やそのサブレコードの下には置けません",
    ko: "자기 자신이나 자신의 하위 레코드 아래에 둘 수 없습니다",
    de: "darf nicht der Datensatz selbst oder einer seiner Unterdatensätze sein",
    fr: "ne peut pas être l’enregistrement lui-même ni l’un de ses sous-enregistrements",
    es: "no puede ser el propio registro ni uno de sus subregistros",
  },
};

/** Why a record wasn't written, such as "Amount: isn’t a number"; in its author's own words where a rule has some. */
export function refusalText(
  { code, params = {}, field_id }: Refusal,
  fields: readonly StoredField[],
  language: string,
): string {
  // A code without an entry is no error: the code itself becomes the text, so a new kind of
  // refusal still says something before it has been translated.
  const known = TEXTS[code];
  const text = known ? known[languageFrom(language)] : code;
  // A message in `params` goes first and is used as it stands, in whatever language its author
  // wrote it, with no braces filled in. Otherwise {maxLen} with a `maxLen` of 100 turns "is longer
  // than {maxLen} characters" into "is longer than 100 characters". A value of 0 is put in like
  // any other; where a value is missing, the braces stay in the text.
  const reason =
    params.message ??
    text.replace(/\{(\w+)\}/g, (whole, name: string) => String(params[name as keyof typeof params] ?? whole));
  // The name is looked up in the fields handed in, so it is the one that they have now. A refusal
  // about a whole record has no `field_id`, and a field that has gone isn't found; in both cases
  // the reason stands without a name.
  const name = fields.find(({ id }) => id === field_id)?.name;
  return name ? `${name}: ${reason}` : reason;
}

/**
 * Gives one answer for each refusal, in the same order, with all that the refusal held and the
 * text added. The refusals themselves aren't changed. `fields` should be those of the table that
 * was written to, or the names in front are missing.
 */
export const explained = (
  refused: readonly Refusal[],
  fields: readonly StoredField[],
  language: string,
): RecordRefusal[] =>
  refused.map((refusal) => ({ ...refusal, message: refusalText(refusal, fields, language) }));
