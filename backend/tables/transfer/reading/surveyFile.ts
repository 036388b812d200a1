/*
 * Reads a file once from start to end and answers what an import would do with it, without storing
 * anything itself. Rows flow from the reader through the heading finder, which passes on the names
 * and then each record; records are counted, surveyed and, for the first few, kept as text. Only
 * after the last row are types concluded and columns matched to fields.
 */
import type { ImportColumn, ImportPreview } from "#protocol/api/table.ts";
import { type Language, languageFrom } from "#protocol/language.ts";
import { dayWritingIn } from "#protocol/tables/writtenDays.ts";
import type { StoredField } from "../../fields.ts";
import { belowHeading } from "./heading.ts";
import { problemIssue, roomIssues } from "./issues.ts";
import { countWithoutRoom, proposeMapping } from "./proposeMapping.ts";
import { textOfCell } from "./readCells.ts";
import { readRows, type TableFile } from "./readRows.ts";
import { UnreadFile } from "./rows.ts";
import { createSurvey } from "./surveyColumns.ts";

export interface FileToSurvey {
  file: TableFile;
  fields: readonly StoredField[];
  isEmpty: boolean;
  makesFields: boolean;
  language: string;
  /**
   * Without it no rows are shown, though all are still counted and surveyed.
   */
  previewRows?: number;
}

/** What a file holds, and where each of its columns would go. */
export async function surveyFile({
  file,
  previewRows = 0,
  language,
  ...target
}: FileToSurvey): Promise<ImportPreview> {
  const survey = createSurvey();
  const rows: string[][] = [];
  let names: readonly string[] = [];
  let total = 0;
  const below = belowHeading(
    (heading) => (names = heading),
    (cells) => {
      total++;
      survey.add(cells);
      // Reading goes on once the preview is full, since the types and the total depend on every
      // record.
      if (rows.length < previewRows) rows.push(cells.map((cell) => textOfCell(cell).slice(0, 1000)));
    },
  );
  const facts = await readRows(file, below.take);
  // Has to follow the reading: only then is it known which row was the last.
  facts.problems.push(...below.end());
  if (names.length === 0) throw new UnreadFile("FILE_EMPTY");

  const surveys = survey.columns({ ...facts, likelyDays: dayWritingIn(language) });
  // The index counts from 0, so a nameless third column is "Column 3" in English.
  const mapping = proposeMapping(
    names,
    surveys,
    target,
    (index) => `${COLUMN[languageFrom(language)]}${index + 1}`,
  );
  return {
    stats: { total_rows: total, preview_rows: rows.length, field_count: mapping.length },
    field_mapping: mapping satisfies ImportColumn[],
    validation_issues: [
      ...roomIssues(countWithoutRoom(mapping, target.fields.length), language),
      ...facts.problems.map((problem) => problemIssue(problem, language)),
    ],
    rows,
    sheet_names: facts.sheetNames,
    sheet_name: facts.sheetName,
    encoding: facts.encoding ?? null,
  };
}

/** What a column without a name is called, before its number. */
const COLUMN: Record<Language, string> = {
  "zh-CN": "列 ",
  "zh-TW": "欄 ",
  en: "Column ",
  ja: "列",
  ko: "열 ",
  de: "Spalte ",
  fr: "Colonne ",
  es: "Columna ",
};
