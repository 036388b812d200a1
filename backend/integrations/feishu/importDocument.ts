/*
 * Collects the blocks of one Feishu document page by page, fetches the pictures and sheets they
 * refer to, and lets documentOfBlocks turn it into the content that createDocument stores.
 * Pictures go into our storage before the document exists, so a failure after that has to discard
 * them again. A picture or sheet that ends in an ApiFailure doesn't stop the import:
 * documentOfBlocks simply gets no entry for its token. An abort or an unexpected error ends the
 * import.
 */
import type { FeishuDocumentChoice } from "#protocol/api/feishu.ts";
import { path } from "#protocol/api/path.ts";
import { ApiFailure } from "../../core/failure.ts";
import { createDocument } from "../../docs/newDocuments.ts";
import type { FeishuClient } from "./client.ts";
import { type ComesAlong, documentOfBlocks, type FeishuBlock, titleOfBlocks } from "./documentOfBlocks.ts";
import { type ImportedTable, placeFor, type TableJob } from "./importTable.ts";

const MAX_TITLE = 200;
/** How many rows are taken of a sheet in a document, which shows there as a small table. */
const MOST_ROWS = 200;

type Notes = Record<Parameters<ComesAlong["note"]>[0], string>;

const NOTES: Record<"zh" | "en", Notes> = {
  zh: {
    picture: "[图片未能导入]",
    sheet: "[电子表格未能导入]",
    bitable: "[多维表格未导入]",
    file: "[附件未导入]",
    other: "[此内容无法导入]",
  },
  en: {
    picture: "[This image couldn’t be imported]",
    sheet: "[This sheet couldn’t be imported]",
    bitable: "[This table wasn’t imported]",
    file: "[This attachment wasn’t imported]",
    other: "[This content can’t be imported]",
  },
};

/** A new document with the text and pictures of one in Feishu; answers its id and how many pictures are missing. */
export async function importDocument(
  job: TableJob,
  { doc_token, name }: FeishuDocumentChoice,
  tables: readonly ImportedTable[],
): Promise<{ id: string; missing: number }> {
  const { backend, userId, client, language } = job;
  const blocks: FeishuBlock[] = [];
  const source = path`/docx/v1/documents/${doc_token}/blocks`;
  const query = { page_size: 500, document_revision_id: -1 };
  for await (const { items = [] } of client.pages<{ items?: FeishuBlock[] }>(source, query))
    blocks.push(...items);

  const pictures = new Map<string, string>();
  // Counts pictures only. A sheet that can't be read is left out of the map and doesn't raise this
  // number.
  let missing = 0;
  try {
    for (const token of tokensOf(blocks, "image")) {
      const fileId = await bringPicture(job, token);
      if (fileId) pictures.set(token, fileId);
      else missing++;
    }
    const sheets = new Map<string, string[][]>();
    for (const token of tokensOf(blocks, "sheet")) {
      const rows = await readSheet(client, token);
      if (rows) sheets.set(token, rows);
    }
    // Both "zh-CN" and "zh-TW" take the Chinese notes, and other languages take the English ones.
    const notes = NOTES[language.startsWith("zh") ? "zh" : "en"];
    const pm_json = documentOfBlocks(blocks, {
      pictures,
      sheets,
      tables: new Map(
        tables.map(({ app_token, table_id, id, name: title = "" }) => [
          `${app_token}_${table_id}`,
          { id, title },
        ]),
      ),
      note: (what, called) => (called ? `${notes[what]} ${called}` : notes[what]),
    });
    // The title found in the blocks wins, then the trimmed name from the choice, then an empty
    // string. The cut comes last, so it holds for either source.
    const title = (titleOfBlocks(blocks) || name?.trim() || "").slice(0, MAX_TITLE);
    const id = await createDocument(backend, { userId }, { ...placeFor(job), title, pm_json });
    return { id, missing };
  } catch (error) {
    // No document refers to these files now, so they would stay behind in storage if the error
    // simply went on.
    backend.storage.discard([...pictures.values()], userId);
    throw error;
  }
}

/**
 * The Set makes a token that occurs in several blocks be fetched once. Blocks without such a
 * token, or with an empty one, add nothing.
 */
const tokensOf = (blocks: readonly FeishuBlock[], kind: "image" | "sheet") =>
  new Set(blocks.flatMap((block) => block[kind]?.token || []));

async function bringPicture(
  { backend, userId, organization_id, client }: TableJob,
  token: string,
): Promise<string | undefined> {
  try {
    const { content, content_type } = await client.download(path`/drive/v1/medias/${token}/download`);
    // The subtype becomes the file's ending: "image/svg+xml" gives "svg", and "image/png;
    // charset=x" gives "png".
    const name = `${token}.${content_type.replace(/^image\/|[+;].*$/g, "")}`;
    const file = { name, content_type, content, organization_id, user_id: userId };
    return (await backend.storage.add(file)).file_id;
  } catch (error) {
    // Asked before the kind of error is looked at, so that an abort ends the import instead of
    // counting as one more missing picture.
    client.signal?.throwIfAborted();
    if (!(error instanceof ApiFailure)) throw error;
    return undefined;
  }
}

/** Reads a sheet, whose token names the workbook and the sheet in it. */
async function readSheet(client: FeishuClient, token: string): Promise<string[][] | undefined> {
  // The first group is greedy, so the split is at the last underscore: "ab_cd_e1" gives the
  // workbook "ab_cd" and the sheet "e1". A token without two such parts counts as unreadable.
  const [, book, sheet] = /^(.+)_([^_]+)$/.exec(token) ?? [];
  if (!book || !sheet) return undefined;
  type Answer = { valueRange?: { values?: unknown[][] } };
  const range = `${sheet}!A1:Z${MOST_ROWS}`;
  const query = { valueRenderOption: "ToString", dateTimeRenderOption: "FormattedString" };
  try {
    const { valueRange } = await client.get<Answer>(
      path`/sheets/v2/spreadsheets/${book}/values/${range}`,
      query,
    );
    return withoutEmptyEnds((valueRange?.values ?? []).map((row) => row.map(cellText)));
  } catch (error) {
    client.signal?.throwIfAborted();
    if (!(error instanceof ApiFailure)) throw error;
    return undefined;
  }
}

function cellText(value: unknown): string {
  // A cell can hold pieces of text, which are joined without a separator: [{ text: "a" }, { text:
  // "b" }] becomes "ab". An object without text becomes an empty string.
  if (Array.isArray(value)) return value.map(cellText).join("");
  if (typeof value === "object" && value !== null) return cellText((value as { text?: unknown }).text);
  return value === null || value === undefined ? "" : String(value as string | number | boolean);
}

function withoutEmptyEnds(rows: readonly string[][]): string[][] {
  // Only empty rows at the bottom and empty columns at the right go; gaps in between stay. [["a",
  // "", ""], [], ["", "b", ""], [""]] has height 3 and width 2, and becomes [["a", ""], ["", ""],
  // ["", "b"]]. Shorter rows are filled up, so that the result is a rectangle; without any text it
  // is [].
  const height = rows.findLastIndex((row) => row.some(Boolean)) + 1;
  const width = Math.max(0, ...rows.map((row) => row.findLastIndex(Boolean) + 1));
  return rows.slice(0, height).map((row) => Array.from({ length: width }, (_, index) => row[index] ?? ""));
}
