/*
 * Asks which files of a folder should return to a checkpoint's state, then has them restored. The
 * query compares the folder with the checkpoint through compareWithNow, and its answer fills the
 * list. Unticked files are kept apart in a set, and what remains of the list goes to restoreFiles.
 * The dialog closes itself only after that has succeeded.
 */
import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import type { SpaceCheckpoint } from "#protocol/api/checkpoint.ts";
import { Button } from "#src/ui/button.tsx";
import { Checkbox } from "#src/ui/choice.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
  focusBox,
} from "#src/ui/dialog.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { ChangedLines } from "../changedLines.tsx";
import { compareWithNow, restoreFiles } from "./restoreFiles.ts";

/** How many files show at once. */
const FIRST_FILES = 12;

/**
 * The dialog is rendered as open for as long as it is mounted, so the owner has to remove it in
 * onClose. That is called on cancelling, on dismissing and after a successful restore.
 */
export interface RestoreFilesDialogProps {
  folder: string;
  checkpoint: SpaceCheckpoint;
  onClose: () => void;
}

/** Names each file that would change before the folder becomes what it was; any of them can stay as it is. */
export function RestoreFilesDialog({ folder, checkpoint, onClose }: RestoreFilesDialogProps) {
  const { t, i18n } = useTranslation("chat");
  const { id, file_checkpoint_hash: hash = "", created_at: at } = checkpoint;
  // Holds the files to leave alone, not the chosen ones. Empty means that all go back, so nothing
  // has to be filled in once the comparison arrives, and files beyond the first rows are included
  // without having been shown.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const [isWhole, setWhole] = useState(false);
  const [isRestoring, setRestoring] = useState(false);
  // Once the dialog is gone, its result is dropped at once, so opening it again compares afresh.
  // Without retries, a state that is no longer kept shows its notice after the first failure.
  const { data: files, isError } = useQuery({
    queryKey: ["restore-files", id],
    queryFn: () => compareWithNow(folder, hash),
    // others work in the folder, too
    gcTime: 0,
    retry: false,
  });
  const toggle = (file: string) => {
    // A copy is changed, since React would skip the update if it got the same set back.
    const others = new Set(left);
    // delete returns false where the file was not in the set, so one call both tests and removes.
    // From {a}, toggling a gives an empty set, and toggling b gives {a, b}.
    if (!others.delete(file)) others.add(file);
    setLeft(others);
  };
  // Taken from the whole list, not from the visible rows: of 15 files with 2 unticked, 13 are
  // restored even while 12 rows show. It is empty while the comparison runs or after it failed,
  // which keeps the restore button disabled.
  const returning = files?.filter(({ file }) => !left.has(file)).map(({ file }) => file) ?? [];
  const restore = async () => {
    setRestoring(true);
    // restoreFiles reports a failure as false after its own toast. The dialog then stays open with
    // the ticks as they were, for another try.
    if (await restoreFiles(folder, hash, returning)) onClose();
    else setRestoring(false);
  };
  // The error is looked at before the missing files: after a failed comparison files is undefined
  // too, and the skeleton would stay for good.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-[540px]" onOpenAutoFocus={focusBox}>
        <DialogHeader>
          <DialogTitle>
            {t("checkpoint.restoreFilesTitle", "把文件恢复到 {{time}}？", {
              time: formatSmartTime(at, i18n.language),
            })}
          </DialogTitle>
          <DialogDescription>
            {t("checkpoint.restoreFilesHint", "对话不受影响。恢复后可以立即撤销。")}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody>
          {isError ? (
            <StatusNotice
              description={t("rewind.filesNotKept", "这台电脑上已没有文件的早期版本，文件会保持现状。")}
            />
          ) : !files ? (
            <ListRowsSkeleton count={4} compact />
          ) : files.length === 0 ? (
            <p className="text-muted">{t("checkpoint.filesSame", "文件和那时一样，没有需要恢复的。")}</p>
          ) : (
            <ul>
              {files.slice(0, isWhole ? undefined : FIRST_FILES).map(({ file, status, ...lines }) => (
                <li key={file} className="flex min-h-7 items-center gap-2">
                  <Checkbox
                    className="min-w-0 flex-1"
                    checked={!left.has(file)}
                    onCheckedChange={() => toggle(file)}
                  >
                    <span className="line-clamp-1 break-all">{file}</span>
                  </Checkbox>
                  <span className="shrink-0 tabular-nums">
                    {status === "deleted" ? (
                      <span className="text-danger">{t("rewind.fileRemoved", "会被移除")}</span>
                    ) : status === "added" ? (
                      <span className="text-success">{t("rewind.fileComesBack", "会重新出现")}</span>
                    ) : (
                      <ChangedLines {...lines} />
                    )}
                  </span>
                </li>
              ))}
            </ul>
          )}
          {files && !isWhole && files.length > FIRST_FILES && (
            <Button size="small" variant="quiet" className="ml-4" onClick={() => setWhole(true)}>
              {t("rewind.showAllFiles", "显示全部 {{count}} 个文件", { count: files.length })}
            </Button>
          )}
        </DialogScrollBody>
        <DialogFooter>
          <Button onClick={onClose}>{t("rewind.cancel", "取消")}</Button>
          <Button
            variant="primary"
            disabled={returning.length === 0}
            loading={isRestoring}
            onClick={() => void restore()}
          >
            {t("checkpoint.restoreFiles", "恢复文件")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
