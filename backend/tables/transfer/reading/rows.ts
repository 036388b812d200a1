import type { ImportIssue } from "#protocol/api/table.ts";

/**
 * What a file says in one cell. Days and times of workbooks come as text, "2027-01-31" or "2027-01-31 09:30:00"; only
 * JSON has lists and objects.
 */
export type FileCell = string | number | boolean | null | object;

/** Answers false when it wants no more. The number is the row's own in the file, from 1. */
export type TakeRow = (cells: readonly FileCell[], row: number) => boolean | void;

/** What a reader tells beside the rows. The first row that it gives names the columns. */
export interface FileFacts {
  /** The names of a workbook's sheets that aren't hidden. */
  sheetNames: string[];
  sheetName: string | null;
  /** The other sheets that hold something, where nobody has asked for a certain one. */
  otherSheets?: string[];
  /** Problems in the file itself; their words are added by whoever knows the person's language. */
  problems: FileProblem[];
  /** Whether the file's texts stand in a language that writes 0,5. */
  isCommaLikely?: boolean;
  /** Whether numbers are numbers there: then digits in a text are none. */
  hasTypes?: boolean;
  /** How a workbook shows the numbers of its columns, by their places. */
  looks?: ReadonlyMap<number, ReadonlySet<NumberLook>>;
  /** The encoding of a text, as `TextDecoder` names it. */
  encoding?: string;
}

export interface NumberLook {
  /** Whether it shows 1234567 as "1,234,567". */
  isGrouped: boolean;
  hasTwoDecimals: boolean;
  /** Such as "€"; empty where it leaves that to each reader's program. */
  currency: string | undefined;
}

export type FileProblem = Pick<ImportIssue, "row"> & {
  code: "formulas_without_result" | "quote_never_ends" | "errors_in_cells" | "total_left_out";
  count: number;
};

export type UnreadReason =
  | "FILE_KIND_UNSUPPORTED"
  | "FILE_DAMAGED"
  | "FILE_EMPTY"
  | "FILE_LOCKED"
  | "FILE_TOO_LARGE"
  | "SHEET_GONE";

/** Why nothing of a file can be read. Travels between threads by its message. */
export class UnreadFile extends Error {
  readonly reason: UnreadReason;
  constructor(reason: UnreadReason, cause?: unknown) {
    super(reason, { cause });
    this.reason = reason;
  }
}
