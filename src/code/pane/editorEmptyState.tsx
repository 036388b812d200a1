/*
 * Offers the files closed lately, so that one press opens them again. `EditorArea` shows it where
 * there is no layout at all and also in a group without a file; `onReopen` decides in which group
 * the file opens. It keeps no state and takes the order of the list as it comes.
 */
import { useTranslation } from "react-i18next";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { fileNameOf, pathBelow } from "#src/services/paths.ts";

/**
 * Of ten closed files the first eight show, which are the latest, as the list begins with the last
 * one.
 */
const MOST_SHOWN = 8;

export interface EditorEmptyStateProps {
  rootPath: string;
  /** The last one first. */
  recentlyClosedFiles: readonly string[];
  onReopen: (path: string) => void;
}

/** Where no file is open: the ones that were. */
export function EditorEmptyState({ rootPath, recentlyClosedFiles, onReopen }: EditorEmptyStateProps) {
  const { t } = useTranslation("kivcode");
  const files = recentlyClosedFiles.slice(0, MOST_SHOWN);
  return (
    <div className="m-auto flex max-h-full w-full max-w-90 min-w-0 flex-col gap-5 overflow-y-auto p-4">
      <p className="text-center text-muted">{t("preview.selectFile", "选择一个文件来查看")}</p>
      {files.length > 0 && (
        <section className="min-w-0">
          <h3 className="px-2 pb-1 text-xs font-semibold text-muted">
            {t("preview.recentClosed", "最近关闭")}
          </h3>
          {files.map((path) => {
            // A file that has no way below the folder shows its whole path instead. The name
            // stands before it in any case and keeps its room, while this text is cut first.
            const way = pathBelow(rootPath, path) ?? path;
            return (
              <button
                key={path}
                type="button"
                title={way}
                onClick={() => onReopen(path)}
                className="flex h-7 w-full min-w-0 items-center gap-2 rounded-control px-2 text-left hover:bg-hover"
              >
                <span className="flex shrink-0 text-muted">
                  <FileIcon name={path} />
                </span>
                <span className="max-w-full shrink-0 truncate">{fileNameOf(path)}</span>
                <span className="min-w-0 truncate text-sm text-muted">{way}</span>
              </button>
            );
          })}
        </section>
      )}
    </div>
  );
}
