import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import { cx } from "#src/ui/className.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { Unreadable } from "../../unreadable.tsx";
import { NotShown } from "../notShown.tsx";
import { useLoaded, type ViewedFile } from "../viewedFile.ts";
import { OfficeRenderedPagesViewer } from "./officeRenderedPagesViewer.tsx";
import { renderOffice } from "./renderOffice.ts";

export type OfficeFilePreviewProps = ViewedFile & { fileName: string; className?: string };

/** Files that only an office program can read, where this computer has one. */
export default function OfficeFilePreview({ data, filePath, fileName, className }: OfficeFilePreviewProps) {
  const { t } = useTranslation("context");
  const source = useMemo(() => ({ file: data ?? filePath, name: fileName }), [data, filePath, fileName]);
  const { result } = useLoaded(source, renderOffice);
  return (
    <div className={cx("flex h-full min-h-0 flex-1 flex-col", className)}>
      {!result ? (
        <Spinner size={20} className="m-auto text-muted" />
      ) : result.pages ? (
        <OfficeRenderedPagesViewer preview={{ pages: result.pages }} filename={fileName} />
      ) : filePath ? (
        <Unreadable kind="binary" source={{ path: filePath }} name={fileName} />
      ) : (
        <NotShown error={result.error} title={t("file.binary", "这里无法显示这种文件")} />
      )}
    </div>
  );
}
