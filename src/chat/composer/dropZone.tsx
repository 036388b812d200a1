import { type DragEvent, type ReactNode, useState } from "react";
import { useTranslation } from "react-i18next";
import { addFiles } from "#src/chat/runtime/chatAttachments.ts";
import i18n from "#src/services/i18n.ts";
import { cx } from "#src/ui/className.ts";
import { toast } from "#src/ui/toast.tsx";

export interface ComposerDropZoneProps {
  scopeKey: string;
  className?: string;
  children: ReactNode;
}

/** Files that are dropped anywhere on a conversation go with its next message. */
export function ComposerDropZone({ scopeKey, className, children }: ComposerDropZoneProps) {
  const { t } = useTranslation("chat");
  const [isOver, setOver] = useState(false);
  const follow = (event: DragEvent) => {
    if (!hasFiles(event)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = "copy";
    setOver(true);
  };
  const leave = ({ currentTarget, relatedTarget }: DragEvent) => {
    if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
  };
  const take = (event: DragEvent) => {
    if (!hasFiles(event)) return;
    event.preventDefault();
    setOver(false);
    addDropped(scopeKey, event.dataTransfer);
  };
  return (
    <div
      className={cx("relative flex min-h-0 flex-1 flex-col", className)}
      onDragEnter={follow}
      onDragOver={follow}
      onDragLeave={leave}
      onDrop={take}
    >
      {children}
      {isOver && (
        <div className="pointer-events-none absolute inset-2 flex items-center justify-center rounded-sheet border border-dashed border-line-strong bg-surface/90 text-muted">
          {t("input.dropHint", "松开鼠标即可添加文件")}
        </div>
      )}
    </div>
  );
}

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

function addDropped(scopeKey: string, { items }: DataTransfer): void {
  const files = [...items].filter(({ kind }) => kind === "file");
  const plain = files.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
  if (plain.length < files.length)
    toast.info(i18n.t("chat:input.folderDropUnsupported", "文件夹无法添加，请拖入其中的文件"));
  addFiles(
    scopeKey,
    plain.flatMap((item) => item.getAsFile() ?? []),
  );
}
