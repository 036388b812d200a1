import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { previewDelimitedFile } from "./delimitedText.ts";
import { TextTable } from "./textTable.tsx";

export interface CsvPreviewProps {
  content: string;
  /** Whether this is only the beginning of the file. */
  truncated?: boolean;
  fileName: string;
  /** The name under which the window remembers where somebody was. */
  place: string;
}

/** A text with commas or tabs as the table that it means. */
export function CsvPreview({ content, truncated = false, fileName, place }: CsvPreviewProps) {
  const { t } = useTranslation("context");
  const table = useMemo(() => previewDelimitedFile(fileName, content), [content, fileName]);
  const { headers, rows } = table;
  if (headers.length === 0) return <p className="m-auto text-muted">{t("csv.empty", "CSV 文件为空")}</p>;

  return (
    <>
      <TextTable label={fileName} headers={headers} rows={rows} place={place} />
      {(table.truncated || truncated) && (
        <p className="truncate border-t border-line px-4 py-1.5 text-sm text-muted">
          {t("csv.truncated", {
            rows: rows.length,
            fileName,
            defaultValue: "仅展示前 {{rows}} 行，完整内容请用系统应用打开：{{fileName}}",
          })}
        </p>
      )}
    </>
  );
}
