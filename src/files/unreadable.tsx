/*
 * Shows why a file can't be drawn and offers the action that fits. The kind picks the texts and
 * the icon: a binary file gets a button that opens it in another program, the other cases one to
 * try again if the caller gave `onRetry`.
 */
import { FileQuestionMark, FileX } from "lucide-react";
import { useTranslation } from "react-i18next";
import { openOutside } from "#src/opening/openOutside.ts";
import { openStoredFileOutside } from "#src/opening/storedFiles.ts";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import type { FileSource } from "./fileSource.ts";

export interface UnreadableProps {
  /** "closed": the person has opened no folder around it to Norvane. Without it something has failed. */
  kind?: "binary" | "missing" | "closed";
  source: FileSource;
  name: string;
  description?: string;
  onRetry?: () => void;
}

/** Stands in place of a file that can't be shown. */
export function Unreadable({ kind, source, name, description, onRetry }: UnreadableProps) {
  const { t } = useTranslation("context");
  const isBinary = kind === "binary";
  // `description` shows only for "binary" and for a failure without a kind; "missing" and "closed"
  // bring their own hint, and one passed in with them is dropped.
  const texts = {
    binary: [t("file.binary", "这里无法显示这种文件"), description],
    missing: [
      t("file.missing", "文件不存在"),
      t("file.missingHint", "它可能已被移动、重命名或删除。重新出现后会自动显示。"),
    ],
    closed: [
      t("file.closed", "无法读取此文件"),
      t("openFile.outside", "Norvane 只能打开工作空间文件夹里的文件"),
    ],
    failed: [t("file.closed", "无法读取此文件"), description],
  };
  const [title, hint] = texts[kind ?? "failed"];
  const Icon = isBinary ? FileQuestionMark : FileX;
  return (
    <EmptyState
      className="m-auto"
      icon={<Icon size={28} strokeWidth={1.5} aria-hidden />}
      title={title}
      description={hint}
      action={
        isBinary ? (
          <Button onClick={() => void openInProgram(source, name)}>
            {t("folder.labels.openWithDefault", "用默认应用打开")}
          </Button>
        ) : (
          onRetry && <Button onClick={onRetry}>{t("folder.pathMissing.retry", "重试")}</Button>
        )
      }
    />
  );
}

/**
 * The presence of the key `path` decides, not its value. For a stored file, `name` wins over a
 * name that `source` may hold.
 */
export const openInProgram = (source: FileSource, name: string): Promise<void> =>
  "path" in source ? openOutside("openPath", source.path) : openStoredFileOutside({ ...source, name });
