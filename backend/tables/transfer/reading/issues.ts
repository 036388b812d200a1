/*
 * Puts what goes wrong in an import into the person's language and collects it. The other
 * functions build on `issueText`, which picks a text by code and language and fills in its values.
 * `createIssues` keeps two things apart: a list of limited length to show, and the full number of
 * rows concerned. The helpers at the end make issues that concern the file as a whole or its total
 * row, and the two that return lists give an empty one when there is nothing to tell, so callers
 * can spread them without asking.
 */
import type { ImportIssue } from "#protocol/api/table.ts";
import { type Language, languageFrom } from "#protocol/language.ts";
import { TABLE_LIMITS } from "#protocol/tables/limits.ts";
import type { FileProblem } from "./rows.ts";

/**
 * Limits the list only, not the count of rows.
 */
const MOST_ISSUES = 1000;

/**
 * The keys are the codes that `issueText` accepts, and the type check demands a text in every
 * language for each. `problemIssue` passes on the codes of `FileProblem`, so a new code there
 * needs an entry here. Words in braces are the names of values that the caller has to hand over;
 * they must be the same in all languages of an entry, as nothing checks them.
 */
const TEXTS = {
  formulas_without_result: {
    "zh-CN": "{count} 个公式没有保存计算结果，对应单元格将为空",
    "zh-TW": "{count} 個公式沒有儲存計算結果，對應的儲存格會留空",
    en: "Formulas without a stored result: {count}. Their cells stay empty.",
    ja: "計算結果が保存されていない数式：{count}件。そのセルは空になります。",
    ko: "계산 결과가 저장되지 않은 수식: {count}개. 해당 셀은 비워 둡니다.",
    de: "Formeln ohne gespeichertes Ergebnis: {count}. Ihre Zellen bleiben leer.",
    fr: "Formules sans résultat enregistré : {count}. Leurs cellules restent vides.",
    es: "Fórmulas sin resultado guardado: {count}. Sus celdas quedan vacías.",
  },
  errors_in_cells: {
    "zh-CN": "{count} 个单元格包含错误值（如 #N/A），将为空",
    "zh-TW": "{count} 個儲存格含有錯誤值（如 #N/A），會留空",
    en: "Cells with an error such as #N/A: {count}. They stay empty.",
    ja: "#N/Aなどのエラー値があるセル：{count}件。空になります。",
    ko: "#N/A 같은 오류가 있는 셀: {count}개. 비워 둡니다.",
    de: "Zellen mit einem Fehler wie #N/A: {count}. Sie bleiben leer.",
    fr: "Cellules avec une erreur telle que #N/A : {count}. Elles restent vides.",
    es: "Celdas con un error como #N/A: {count}. Quedan vacías.",
  },
  total_left_out: {
    "zh-CN": "最后一行是合计，未导入",
    "zh-TW": "最後一列是合計，未匯入",
    en: "The last row is a total and was left out.",
    ja: "最後の行は合計のため、インポートしません。",
    ko: "마지막 행은 합계이므로 가져오지 않습니다.",
    de: "Die letzte Zeile ist eine Summe und wird ausgelassen.",
    fr: "La dernière ligne est un total : elle n’est pas importée.",
    es: "La última fila es un total y no se importa.",
  },
  quote_never_ends: {
    "zh-CN": "引号没有结束，其后的内容都被视为同一单元格",
    "zh-TW": "引號沒有結束，其後的內容都視為同一個儲存格",
    en: "A quotation mark never ends: all that follows is one cell.",
    ja: "引用符が閉じていないため、その後の内容はすべて1つのセルになります。",
    ko: "따옴표가 닫히지 않아 그 뒤의 내용이 모두 한 셀로 처리됩니다.",
    de: "Ein Anführungszeichen wird nicht geschlossen: Alles danach steht in einer Zelle.",
    fr: "Un guillemet n’est pas fermé : tout ce qui suit tient dans une cellule.",
    es: "Hay unas comillas sin cerrar: todo lo que sigue es una sola celda.",
  },
  no_room: {
    "zh-CN": "{count} 列未导入：一个表格最多有 {limit} 个字段",
    "zh-TW": "{count} 欄未匯入：一個表格最多有 {limit} 個欄位",
    en: "Columns left out: {count}. A table has at most {limit} fields.",
    ja: "インポートしない列：{count}件。1つのテーブルのフィールドは{limit}件までです。",
    ko: "가져오지 않은 열: {count}개. 테이블의 필드는 최대 {limit}개입니다.",
    de: "Ausgelassene Spalten: {count}. Eine Tabelle hat höchstens {limit} Felder.",
    fr: "Colonnes ignorées : {count}. Un tableau a au plus {limit} champs.",
    es: "Columnas omitidas: {count}. Una tabla tiene {limit} campos como máximo.",
  },
  other_sheets: {
    "zh-CN": "未导入的其他工作表：{names}",
    "zh-TW": "未匯入的其他工作表：{names}",
    en: "Other sheets that weren’t imported: {names}",
    ja: "インポートしなかった他のシート：{names}",
    ko: "가져오지 않은 다른 시트: {names}",
    de: "Andere Tabellenblätter, die nicht importiert wurden: {names}",
    fr: "Autres feuilles non importées : {names}",
    es: "Otras hojas que no se han importado: {names}",
  },
  unknown: {
    "zh-CN": "找不到“{name}”",
    "zh-TW": "找不到「{name}」",
    en: "There is no “{name}”",
    ja: "「{name}」が見つかりません",
    ko: "“{name}”을(를) 찾을 수 없습니다",
    de: "„{name}“ gibt es nicht",
    fr: "« {name} » est introuvable",
    es: "No existe «{name}»",
  },
  ambiguous: {
    "zh-CN": "有多个“{name}”",
    "zh-TW": "有多個「{name}」",
    en: "There are several “{name}”",
    ja: "「{name}」が複数あります",
    ko: "“{name}”이(가) 여러 개 있습니다",
    de: "„{name}“ gibt es mehrmals",
    fr: "Il y a plusieurs « {name} »",
    es: "Hay varios «{name}»",
  },
  missing_key: {
    "zh-CN": "用于匹配的字段为空",
    "zh-TW": "用於比對的欄位是空的",
    en: "The field by which records are found again is empty",
    ja: "照合に使うフィールドが空です",
    ko: "일치 여부를 확인할 필드가 비어 있습니다",
    de: "Das Feld, an dem Datensätze wiedererkannt werden, ist leer",
    fr: "Le champ qui sert à retrouver les enregistrements est vide",
    es: "El campo con el que se reconocen los registros está vacío",
  },
  duplicate_key: {
    "zh-CN": "“{name}”在文件或表格中出现多次",
    "zh-TW": "「{name}」在檔案或表格中出現多次",
    en: "“{name}” occurs more than once, in the file or in the table",
    ja: "「{name}」がファイルまたはテーブルに複数あります",
    ko: "“{name}”이(가) 파일이나 테이블에 여러 번 있습니다",
    de: "„{name}“ steht mehrmals in der Datei oder in der Tabelle",
    fr: "« {name} » figure plusieurs fois dans le fichier ou le tableau",
    es: "«{name}» aparece varias veces en el archivo o en la tabla",
  },
  not_written: {
    "zh-CN": "{count} 行无法导入，未写入任何内容",
    "zh-TW": "{count} 列無法匯入，未寫入任何內容",
    en: "Rows that can’t be imported: {count}. Nothing was written.",
    ja: "インポートできない行：{count}件。何も書き込まれていません。",
    ko: "가져올 수 없는 행: {count}개. 아무것도 저장하지 않았습니다.",
    de: "Zeilen, die sich nicht importieren lassen: {count}. Es wurde nichts geschrieben.",
    fr: "Lignes impossibles à importer : {count}. Rien n’a été écrit.",
    es: "Filas que no se pueden importar: {count}. No se ha escrito nada.",
  },
  left_out: {
    "zh-CN": "{count} 行无法导入，已跳过",
    "zh-TW": "{count} 列無法匯入，已略過",
    en: "Rows that couldn’t be imported: {count}",
    ja: "インポートできなかった行：{count}件",
    ko: "가져오지 못한 행: {count}개",
    de: "Zeilen, die nicht importiert wurden: {count}",
    fr: "Lignes non importées : {count}",
    es: "Filas que no se han importado: {count}",
  },
} as const satisfies Record<string, Record<Language, string>>;

/**
 * For "no_room" in English, a count of 3 and a limit of 200 give "Columns left out: 3. A table has
 * at most 200 fields."
 */
export function issueText(
  code: keyof typeof TEXTS,
  language: string,
  values: Readonly<Record<string, string | number>> = {},
): string {
  // A name without a value becomes empty text. The replacement is a function because values come
  // from people's files: in a plain replacement string, "$&" in a sheet's name would be read as a
  // pattern. Values aren't searched again either, so a sheet called "{count}" stays as it is.
  return TEXTS[code][languageFrom(language)].replace(/\{(\w+)\}/g, (_, name: string) =>
    String(values[name] ?? ""),
  );
}

/** The first of what went wrong, and how many rows it concerns. */
export function createIssues() {
  const issues: ImportIssue[] = [];
  // A set, as a row with three bad cells adds three issues but is one row.
  const rows = new Set<number>();
  return {
    add(issue: ImportIssue) {
      // Comes before the limit below, so rows go on being counted once the list is full: 1500 bad
      // rows with one issue each give 1000 issues and a count of 1500. Issues without a row
      // concern the whole file and count for none.
      if (issue.row !== undefined) rows.add(issue.row);
      if (issues.length < MOST_ISSUES) issues.push(issue);
    },
    all: issues as readonly ImportIssue[],
    // A getter, because the number grows with each new row; a plain property would stay at the 0
    // it had when the object was made. Taking it out by destructuring freezes it in the same way,
    // whereas `all` is the live list itself.
    get rows() {
      return rows.size;
    },
    // Tells that further issues won't be listed. `add` may still be called, and still counts their
    // rows.
    get isFull() {
      return issues.length >= MOST_ISSUES;
    },
  };
}

/** What is wrong with the number of columns; nothing when all have found room. */
export const roomIssues = (count: number, language: string): ImportIssue[] =>
  count > 0
    ? [{ type: "file", message: issueText("no_room", language, { count, limit: TABLE_LIMITS.fields }) }]
    : [];

/** Tells which sheets of a workbook were left out when one was taken without a question. */
export const sheetIssues = (names: readonly string[], language: string): ImportIssue[] =>
  names.length > 0
    ? [{ type: "file", message: issueText("other_sheets", language, { names: names.join(", ") }) }]
    : [];

/**
 * A total row gets a type of its own, so it can be told from real problems with the file. `row` is
 * left out altogether when the problem has none, rather than being set to undefined. `count` is
 * handed over for all codes; texts without that placeholder ignore it. A total in row 12 gives
 * type "total", row 12 and the sentence about the last row.
 */
export const problemIssue = ({ code, row, count }: FileProblem, language: string): ImportIssue => ({
  type: code === "total_left_out" ? "total" : "file",
  ...(row !== undefined && { row }),
  message: issueText(code, language, { count }),
});
