/*
 * Draws a search field with the files that match it below. What is typed goes to useQuickOpenIndex
 * as the search term, and its results come back as rows; choosing one calls onOpen, and Escape
 * calls onClose.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { Command, CommandEmpty, CommandInput, CommandList } from "#src/ui/command.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { FileItem } from "../quickOpen/fileItem.tsx";
import { useQuickOpenIndex } from "../quickOpen/useQuickOpenIndex.ts";

export interface FileSearchProps {
  rootPath: string;
  onOpen: (path: string) => void;
  onClose: () => void;
}

/** Finds the files of a folder by their names, however deep they lie. */
export function FileSearch({ rootPath, onOpen, onClose }: FileSearchProps) {
  const { t } = useTranslation("context");
  const [query, setQuery] = useState("");
  // While isFetching is true, results may still belong to the words typed before. That is why
  // Enter is held back then, and "no files" waits until fetching has ended.
  const { results, hasQuery, isFetching } = useQuickOpenIndex({ rootPath, searchTerm: query });
  // shouldFilter is off because the results are matched already; the list would otherwise filter
  // and sort them a second time by its own rules.
  return (
    <Command
      shouldFilter={false}
      label={t("folder.labels.search", "搜索")}
      className="flex-1"
      onKeyDown={(event) => {
        // the first file still answers other words
        if (typedKey(event) === "Enter" && isFetching) event.preventDefault();
        if (typedKey(event) !== "Escape") return;
        // Keeps Escape from also reaching handlers further out, which could close more than this
        // search.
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
        {isFetching && results.length === 0 && <Spinner late size={16} className="mx-auto my-4 text-muted" />}
        {hasQuery && !isFetching && (
          <CommandEmpty>{t("folder.status.noFilesFound", "没有找到文件")}</CommandEmpty>
        )}
        {results.map((file) => (
          <FileItem key={file} {...{ rootPath, file, query }} onSelect={onOpen} />
        ))}
      </CommandList>
    </Command>
  );
}

/** Puts the keyboard into a field that was opened to be typed into. */
const focusAtOnce = (input: HTMLInputElement | null) => input?.focus();
