import { ChevronRight, ExternalLink, FolderOpen, MessageSquarePlus } from "lucide-react";
import { Fragment, type ReactNode, use } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "react-i18next";
import { withoutHiddenLetters } from "#protocol/hiddenLetters.ts";
import { editorFor, openEditorCopy } from "#src/opening/editorCopies.ts";
import { openOutside } from "#src/opening/openOutside.ts";
import { saveStoredFile } from "#src/opening/storedFiles.ts";
import { pathBelow } from "#src/services/paths.ts";
import type { PaneContext } from "#src/shell/contextRegistry.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import { CopyButton } from "#src/ui/copy.tsx";
import { SegmentedControl } from "#src/ui/segmented.tsx";
import { DownloadButton } from "../downloadButton.tsx";
import { FileHeaderPlace } from "../fileHeaderPlace.ts";
import type { FileSource } from "../fileSource.ts";
import { openInProgram } from "../unreadable.tsx";

export interface PathRowProps {
  name: string;
  source: FileSource;
  /** The folder in which the path begins to be of interest. */
  folder?: string | undefined;
  /** Whether the text shows as it is written, where it can also be read as it is meant to look. */
  isSource?: boolean;
  onSourceChange?: (isSource: boolean) => void;
  /** Where the file can be written in. */
  saveState?: ReactNode;
  onAddToChat?: () => void;
  /** Opens the folder beside the conversation, with the file in sight. */
  onShowInFolder?: () => void;
  /** Where a copy to edit opens. */
  context: Pick<PaneContext, "spaceId" | "tabScopeKey">;
}

/** The line above a file: where it lies, and what can be done with it. */
export function PathRow({
  name,
  source,
  folder,
  isSource = false,
  onSourceChange,
  saveState,
  onAddToChat,
  onShowInFolder,
  context,
}: PathRowProps) {
  const { t } = useTranslation("context");
  const path = "path" in source ? source.path : undefined;
  const steps = path ? ((folder && pathBelow(folder, path)) ?? path).split("/").filter(Boolean) : [name];
  const shown = steps.map(withoutHiddenLetters);
  const [folders, own] = [shown.slice(0, -1), shown.at(-1)];
  const place = use(FileHeaderPlace);
  const editor = editorFor(name, { withTexts: false });
  const choices = (
    <>
      {saveState}
      {onSourceChange && (
        <SegmentedControl
          aria-label={name}
          value={isSource ? "source" : "preview"}
          onValueChange={(next) => onSourceChange(next === "source")}
          options={[
            { value: "preview", label: t("file.preview", "预览") },
            { value: "source", label: t("file.source", "源码") },
          ]}
        />
      )}
    </>
  );
  if (place !== undefined) return place && createPortal(choices, place);
  return (
    <div className="group/path @container flex h-8 shrink-0 items-center gap-1 pr-2 pl-4 text-sm">
      <span
        className="flex min-w-0 flex-1 items-center overflow-hidden [direction:rtl]"
        title={path && withoutHiddenLetters(path)}
      >
        {/* a long path loses its beginning, a name alone its end */}
        <span
          className={cx(
            "mr-auto flex items-center gap-1 [direction:ltr]",
            folders.length > 0 ? "shrink-0" : "min-w-0",
          )}
        >
          {folders.length > 0 && (
            <button
              type="button"
              title={t("chat:preview.showInFolder", "打开文件位置")}
              disabled={!onShowInFolder}
              onClick={onShowInFolder}
              className="flex items-center gap-1 text-muted not-disabled:hover:text-foreground"
            >
              {folders.map((step, place) => (
                <Fragment key={place}>
                  {step}
                  <ChevronRight size={12} aria-hidden className="text-faint" />
                </Fragment>
              ))}
            </button>
          )}
          <span className="truncate font-semibold group-has-data-gone/path:line-through">{own}</span>
        </span>
      </span>
      {choices}
      {editor && (
        <Button
          size="small"
          className="@max-[420px]:hidden"
          title={t("chat:card.openFile.editorCopyHint", "编辑的是副本，原文件保持不变")}
          onClick={() => void openEditorCopy("path" in source ? source : { ...source, name }, context)}
        >
          {editor.label()}
        </Button>
      )}
      {/* beside another file there may be room for its name or for all buttons */}
      <span className={cx("flex gap-1", onSourceChange ? "@max-[340px]:hidden" : "@max-[220px]:hidden")}>
        {onAddToChat && (
          <IconButton size="small" label={t("tab.menu.addToChat", "添加到对话")} onClick={onAddToChat}>
            <MessageSquarePlus size={14} />
          </IconButton>
        )}
        {"path" in source ? (
          <>
            <CopyButton text={source.path} label={t("folder.labels.copyPath", "复制路径")} />
            <IconButton
              size="small"
              label={t("folder.labels.revealInFinder", "在文件管理器中显示")}
              onClick={() => void openOutside("showItemInFolder", source.path)}
            >
              <FolderOpen size={14} />
            </IconButton>
          </>
        ) : (
          <DownloadButton
            size="small"
            label={t("file.saveAs", "另存为…")}
            download={() => saveStoredFile({ ...source, name })}
          />
        )}
        <IconButton
          size="small"
          label={t("folder.labels.openWithDefault", "用默认应用打开")}
          onClick={() => void openInProgram(source, name)}
        >
          <ExternalLink size={14} />
        </IconButton>
      </span>
    </div>
  );
}
