import { useEffect, useMemo, useState } from "react";
import { useTranslation } from "react-i18next";
import { norvane } from "#src/bridge/host.ts";
import { FileIcon } from "#src/files/fileIcon.tsx";
import { createLogger } from "#src/services/log.ts";
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from "#src/ui/command.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { childOf } from "../tree/treeRows.ts";
import { findFiles } from "./findFiles.ts";

const log = createLogger("FileSearch");

export interface FileSearchProps {
  rootPath: string;
  onOpen: (path: string) => void;
  onClose: () => void;
}

/** Finds the files of a folder by their names, however deep they lie. */
export function FileSearch({ rootPath, onOpen, onClose }: FileSearchProps) {
  const { t } = useTranslation("context");
  const [query, setQuery] = useState("");
  const [files, setFiles] = useState<string>();
  useEffect(() => {
    let isOver = false;
    void listFiles(rootPath).then((found) => !isOver && setFiles(found));
    return () => {
      isOver = true;
    };
  }, [rootPath]);
  const hits = useMemo(() => (files === undefined ? [] : findFiles(files, query)), [files, query]);
  return (
    <Command
      shouldFilter={false}
      label={t("folder.labels.search", "搜索")}
      className="flex-1"
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.stopPropagation();
        onClose();
      }}
    >
      <CommandInput
        ref={focusAtOnce}
        value={query}
        onValueChange={setQuery}
        placeholder={t("folder.labels.searchFiles", "按名称查找文件")}
      />
      <CommandList className="max-h-none flex-1">
        {files === undefined && <Spinner size={16} className="mx-auto my-4 text-muted" />}
        {files !== undefined && query.trim() && (
          <CommandEmpty>{t("folder.status.noFilesFound", "没有找到文件")}</CommandEmpty>
        )}
        {hits.map((hit) => {
          const end = hit.lastIndexOf("/");
          return (
            <CommandItem key={hit} value={hit} onSelect={() => onOpen(childOf(rootPath, hit))} title={hit}>
              <span className="flex shrink-0 text-muted">
                <FileIcon name={hit} />
              </span>
              <span className="max-w-full shrink-0 truncate">{hit.slice(end + 1)}</span>
              <span className="min-w-0 truncate text-sm text-faint">{hit.slice(0, Math.max(0, end))}</span>
            </CommandItem>
          );
        })}
      </CommandList>
    </Command>
  );
}

/** It was opened to be typed into. */
const focusAtOnce = (input: HTMLInputElement | null) => input?.focus();

async function listFiles(rootPath: string): Promise<string> {
  try {
    const answer = await norvane()?.fileSystem?.listFiles?.(rootPath);
    if (answer?.success) return answer.files;
    log.warn("the files can't be listed:", answer?.error);
  } catch (error) {
    log.warn("the files can't be listed:", error);
  }
  return "";
}
