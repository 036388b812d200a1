import { ExternalLink, FileCode } from "lucide-react";
import { useTranslation } from "react-i18next";
import { fileNameOf } from "#src/services/paths.ts";
import { IconButton } from "#src/ui/button.tsx";
import { openFile } from "./openFile.ts";

export interface FileTitleProps {
  path: string;
  /** The first and last line that are shown. */
  lines?: readonly [number, number] | undefined;
}

/** Names the file whose lines a card shows. */
export function FileTitle({ path, lines: [first, last] = [0, 0] }: FileTitleProps) {
  return (
    <span className="flex min-w-0 items-center gap-2" title={path}>
      <FileCode size={16} aria-hidden className="shrink-0 text-faint" />
      <b className="truncate font-semibold text-foreground">{fileNameOf(path) || path}</b>
      {first > 0 && (
        <span className="text-faint tabular-nums">{first < last ? `L${first}–${last}` : `L${first}`}</span>
      )}
    </span>
  );
}

export interface OpenFileButtonProps {
  path: string;
  line?: number | undefined;
  tabScopeKey: string | null;
}

export function OpenFileButton({ path, line, tabScopeKey }: OpenFileButtonProps) {
  const { t } = useTranslation("chat");
  return (
    <IconButton
      size="small"
      label={t("card.openFile.previewInWorkbench", "在此预览")}
      onClick={() => void openFile(path, tabScopeKey, line)}
    >
      <ExternalLink size={14} />
    </IconButton>
  );
}

/** What the colours of code go by. */
export const languageOf = (path: string): string | undefined => /\.(\w+)$/.exec(path)?.[1];
