/*
 * Loads a workbook through the worker and shows one sheet at a time as a table, with tabs to
 * switch and remarks on what is left out. `XlsxViewer` chooses between the workbook, a failure and
 * a spinner; `Workbook` holds which sheet is chosen, and `Sheet` draws it. Failures are told apart
 * by the error's name and message.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { Tab, TabList, Tabs } from "#src/ui/tabs.tsx";
import { columnName } from "#protocol/sheets/places.ts";
import { NotShown } from "../notShown.tsx";
import { TextTable } from "../textTable.tsx";
import { passViewedFile, useLoaded, type ViewedFile } from "../viewedFile.ts";
import { parseXlsxPreviewInWorker } from "./parseXlsxPreviewInWorker.ts";
import type { XlsxPreviewResult, XlsxPreviewSheet } from "./result.ts";

export type XlsxViewerProps = ViewedFile & { className?: string };

/**
 * 100 MiB, handed to `passViewedFile` together with the file.
 */
const MAX_BYTES = 100 * 1024 * 1024;

/** A workbook's sheets, to be read. */
export default function XlsxViewer({ filePath, data, className }: XlsxViewerProps) {
  // Given `data` goes before the path.
  const { result, error } = useLoaded(data ?? filePath, parse);
  return (
    <div className={cx("flex h-full min-h-0 flex-col", className)}>
      {result ? (
        <Workbook result={result} place={`workbook/${filePath ?? ""}`} />
      ) : error ? (
        <Failure error={error} />
      ) : (
        <Spinner size={20} className="m-auto text-muted" />
      )}
    </div>
  );
}

/**
 * Both steps get the same signal, so giving up the view can end the parsing as well as the step
 * before it.
 */
const parse = async (file: Uint8Array | string, signal: AbortSignal) =>
  parseXlsxPreviewInWorker(await passViewedFile(file, MAX_BYTES, signal), signal);

function Workbook({ result, place }: { result: XlsxPreviewResult; place: string }) {
  const { t } = useTranslation("context");
  // The formula counts are for the whole workbook, so that remark stays the same from tab to tab,
  // while the one about rows follows the chosen sheet.
  const { sheets, sheetsLimited, formulaCalculation } = result;
  const [chosen, setChosen] = useState(0);
  const sheet = sheets[chosen];
  // Stands after the hooks, which React needs to run in the same order on each render.
  if (!sheet) return <NotShown title={t("xlsx.noSheets", "工作簿中没有工作表")} />;
  // Each entry is either a text or `false`, and the filter leaves the texts. A sheet of 10,200
  // rows, for one, has 500 in `cells` and so gets the first remark.
  const remarks = [
    sheet.cells.length < sheet.totalRows &&
      t("xlsx.firstRows", {
        shown: sheet.cells.length,
        total: sheet.totalRows,
        defaultValue: "显示前 {{shown}} 行，共 {{total}} 行",
      }),
    sheetsLimited &&
      t("xlsx.firstSheets", { shown: sheets.length, defaultValue: "仅显示前 {{shown}} 个工作表" }),
    formulaCalculation.unavailable > 0 &&
      t("xlsx.noResult", {
        count: formulaCalculation.unavailable,
        defaultValue: "没有结果的公式：{{count}}",
      }),
  ].filter((remark) => remark !== false);
  return (
    <>
      <Sheet key={chosen} sheet={sheet} place={`${place}/${chosen}`} />
      <div className="flex h-8 shrink-0 items-center gap-4 border-t border-line px-4">
        {sheets.length > 1 && (
          <Tabs
            look="segmented"
            value={String(chosen)}
            onValueChange={(next) => setChosen(Number(next))}
            className="min-w-0 flex-1 overflow-x-auto [scrollbar-width:none]"
          >
            <TabList aria-label={t("xlsx.sheets", "工作表")}>
              {sheets.map(({ name }, at) => (
                <Tab key={at} value={String(at)} title={name}>
                  <span className="max-w-40 truncate">{name}</span>
                </Tab>
              ))}
            </TabList>
          </Tabs>
        )}
        {remarks.length > 0 && (
          <p className="min-w-0 truncate text-sm text-muted" title={remarks.join(" · ")}>
            {remarks.join(" · ")}
          </p>
        )}
      </div>
    </>
  );
}

function Sheet({
  sheet: { name, cells, maxCols, merged },
  place,
}: {
  sheet: XlsxPreviewSheet;
  place: string;
}) {
  const { t } = useTranslation("context");
  // Worked out once per mount. That is enough because `Workbook` gives each sheet its own `key`,
  // so choosing another one mounts this anew; without the key, the headers of the former sheet
  // would stay.
  const [headers] = useState(() => Array.from({ length: maxCols }, (_, column) => columnName(column)));
  if (cells.length === 0) return <p className="m-auto text-muted">{t("xlsx.empty", "此工作表为空")}</p>;
  return (
    <TextTable label={name} headers={headers} rows={cells} place={place} narrowest={72} merged={merged} />
  );
}

function Failure({ error }: { error: unknown }) {
  const { t } = useTranslation("context");
  const { name, message } = error as Error;
  // `parseXlsxPreviewInWorker` sets this name when the worker reports an old format; the two have
  // to match.
  if (name === "OldXlsxFormatError")
    return (
      <NotShown
        title={t("xlsx.oldFormat", "这里无法显示旧版 Excel 文件")}
        description={t("xlsx.oldFormatHint", "请用它的应用打开，并另存为 .xlsx。")}
      />
    );
  // A locked workbook has no name of its own and is known by the word in its message, "This
  // workbook has a password." Rewording that message would lead to the text for damaged files.
  if (/password/i.test(message)) return <NotShown title={t("xlsx.locked", "此工作簿受密码保护")} />;
  return <NotShown error={error} title={t("file.damaged", "文件已损坏，或不是它名称所示的类型")} />;
}
