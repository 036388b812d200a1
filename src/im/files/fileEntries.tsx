/*
 * Builds the menu entries for a message's picture or file from two facts in the availability
 * store: whether the server still has the file, and where a copy was saved on this computer. The
 * first brings copying a picture and downloading, the second opening, showing and copying the
 * saved file. A download asks for a fresh address, saves the file and writes the path back into
 * the store, so the entries that need a path turn up in the menus of that message by themselves.
 */
import { Copy, Download, ExternalLink, Files, FolderOpen } from "lucide-react";
import { useTranslation } from "react-i18next";
import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import { copyStoredImage } from "#src/files/copyImage.ts";
import { downloadUrlWithToasts } from "#src/files/downloadFile.ts";
import { openOutside } from "#src/opening/openOutside.ts";
import { norvane } from "#src/bridge/host.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import type { MenuEntry } from "#src/ui/menuEntries.tsx";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";
import { resolveIMAttachmentUrl, useAttachmentAvailabilityStore } from "./availability.ts";

const log = createLogger("KivChat");

/** What can be done with the picture or file of a message, in all of its menus; nothing where there is none. */
export function useFileEntries(message: IMMessage): readonly MenuEntry[] {
  const { t } = useTranslation("kivchat");
  const availability = useAttachmentAvailabilityStore((state) => state.statuses[getIMMessageKey(message)]);
  const { file_id: fileId, file_type: mimeType } = message.metadata;
  // The hooks stand above this return because React needs the same hooks on every render, and a
  // message can be deleted while its menu is mounted.
  if (!fileId || message.is_deleted) return [];
  // The two are independent: a saved file that the server now refuses keeps its three local
  // entries, while one never saved has none of them.
  const { status, localPath } = availability ?? {};
  const isThere = status === "available";
  // A condition that fails leaves `false` in the list, so its length doesn't tell how many entries
  // there are.
  return [
    isThere &&
      message.message_type === MESSAGE_TYPE.IMAGE && {
        label: t("copyImage", "复制图片"),
        icon: <Copy />,
        onSelect: () => void copyStoredImage(fileId, mimeType),
      },
    isThere && {
      label: t("download", "下载"),
      icon: <Download />,
      onSelect: () => void downloadIMAttachment(message),
    },
    localPath !== undefined && {
      label: t("fileOpenLocal", "打开文件"),
      icon: <ExternalLink />,
      onSelect: () => void openOutside("openPath", localPath),
    },
    localPath !== undefined && {
      label: t("fileShowInFolder", "打开文件夹"),
      icon: <FolderOpen />,
      onSelect: () => void openOutside("showItemInFolder", localPath),
    },
    localPath !== undefined && {
      label: t("copyFile", "复制文件"),
      icon: <Files />,
      onSelect: () => void copyFile(localPath),
    },
  ];
}

/** Saves a message's file where the person wants it. From then on its menus lead there, too. */
export async function downloadIMAttachment(message: IMMessage): Promise<void> {
  const url = await resolveIMAttachmentUrl(message);
  // Where the file can't be had, resolveIMAttachmentUrl has already shown a toast; another one
  // here would repeat it.
  if (!url) return;
  const { file_id: fileId, file_name: name } = message.metadata;
  const result = await downloadUrlWithToasts({ url, fileId }, name || "download");
  // Either status marks the file as downloaded. Without a path in the result, markDownloaded
  // leaves a path from an earlier download as it was.
  if (result.status === "saved" || result.status === "fallback")
    useAttachmentAvailabilityStore
      .getState()
      .markDownloaded(message, "path" in result ? result.path : undefined);
}

async function copyFile(path: string): Promise<void> {
  // A missing host, clipboard or writeFile yields undefined, which ends like a refused write: a
  // warning in the log and an error toast.
  const copied = await norvane()?.clipboard?.writeFile?.(path);
  if (copied?.success) return void toast.success(i18n.t("kivchat:copyFileSuccess", "已复制文件"));
  log.warn("copy downloaded file failed", copied?.error ?? "clipboard write failed");
  toast.error(i18n.t("kivchat:copyFileFailed", "复制文件失败"));
}
