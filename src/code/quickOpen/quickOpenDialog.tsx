import { useEffect, useEffectEvent, useState } from "react";
import { useTranslation } from "react-i18next";
import { pathBelow } from "#src/services/paths.ts";
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandList } from "#src/ui/command.tsx";
import { Dialog, DialogContent, DialogTitle } from "#src/ui/dialog.tsx";
import { typedKey } from "#src/ui/ime.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { childOf } from "../tree/treeRows.ts";
import { FileItem } from "./fileItem.tsx";
import { useQuickOpenIndex } from "./useQuickOpenIndex.ts";

const MOST_RESULTS = 50;
const MOST_RECENT = 15;

export interface QuickOpenDialogProps {
  open: boolean;
  rootPath: string;
  /** The last one first. */
  recentFiles: readonly string[];
  onSelect: (path: string) => void;
  onClose: () => void;
}

/** Goes to a file of the folder by a part of its name. */
export function QuickOpenDialog({ open, onClose, ...rest }: QuickOpenDialogProps) {
  const { t } = useTranslation("kivcode");
  return (
    <Dialog open={open} onOpenChange={(next) => next || onClose()}>
      <DialogContent
        aria-describedby={undefined}
        closeClassName="hidden"
        className="max-w-140 gap-0 overflow-hidden p-0"
      >
        <DialogTitle className="sr-only">{t("quickOpen.placeholder", "按名称查找文件")}</DialogTitle>
        <Search {...rest} {...{ open, onClose }} />
      </DialogContent>
    </Dialog>
  );
}

function Search({ open, rootPath, recentFiles, onSelect, onClose }: QuickOpenDialogProps) {
  const { t } = useTranslation("kivcode");
  const [query, setQuery] = useState("");
  const { results, hasQuery, isFetching } = useQuickOpenIndex({
    rootPath,
    searchTerm: query,
    maxResults: MOST_RESULTS,
  });
  const recent = recentFiles.flatMap((path) => pathBelow(rootPath, path) ?? []).slice(0, MOST_RECENT);
  const shown = hasQuery ? results : recent;
  // with each new list its first file: the list itself sometimes has none selected, or one of before
  const [chosen, setChosen] = useState({ results, file: "" });
  const isThere = chosen.results === results && shown.includes(chosen.file);
  const choose = (path: string) => {
    onSelect(path);
    onClose();
  };
  /** Enter was pressed, maybe before the files for the last letters were there. */
  const [isDecided, setDecided] = useState(false);
  const selected = isThere ? chosen.file : shown[0];
  const openSelected = useEffectEvent(() => selected !== undefined && choose(childOf(rootPath, selected)));
  useEffect(() => {
    if (isDecided && !isFetching) openSelected();
  }, [isDecided, isFetching]);
  const files = shown.map((file) => <FileItem key={file} {...{ rootPath, file, query }} onSelect={choose} />);
  const label = t("quickOpen.placeholder", "按名称查找文件");
  return (
    <Command
      shouldFilter={false}
      // Ctrl+P goes up in the list; while the dialog fades away it opens the next one
      vimBindings={open}
      label={label}
      value={selected ?? ""}
      onValueChange={(file) => setChosen({ results, file })}
      onKeyDown={(event) => {
        const isEnter = typedKey(event) === "Enter";
        setDecided(isEnter);
        // the list finds what is selected only after it has drawn it
        if (isEnter) event.preventDefault();
      }}
    >
      <CommandInput value={query} onValueChange={setQuery} placeholder={label} />
      <CommandList className="max-h-100">
        {isFetching && results.length === 0 ? (
          <Spinner late size={16} className="mx-auto my-4 text-muted" />
        ) : (
          <CommandEmpty>
            {hasQuery ? t("quickOpen.noResults", "没有匹配的文件") : t("quickOpen.hint", "输入文件名")}
          </CommandEmpty>
        )}
        {files.length > 0 && (
          // the same one for both: the first entry would else lose its selection where both begin with the same file
          <CommandGroup heading={!hasQuery && t("quickOpen.recentFiles", "最近的文件")}>{files}</CommandGroup>
        )}
      </CommandList>
    </Command>
  );
}
