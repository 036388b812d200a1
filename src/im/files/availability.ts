import { useEffect } from "react";
import { create } from "zustand";
import { IM } from "#protocol/api/im.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import type { ById } from "#src/services/byId.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { toast } from "#src/ui/toast.tsx";
import { getIMMessageKey, type IMMessage } from "../model/messages.ts";

export interface AttachmentAvailability {
  /** "checking" also while there is no connection to ask by. */
  status: "checking" | "available" | "unavailable";
  downloadUrl: string | null;
  /** The path where the person has saved the file on this computer. */
  localPath?: string;
  downloadedAt?: string;
}

interface AttachmentAvailabilityStore {
  /** What is known of each file by `getIMMessageKey`; missing while nobody has asked. */
  statuses: ById<AttachmentAvailability>;
  /** Asks about the files of messages in sight. */
  ensureChecked(messages: readonly IMMessage[]): void;
  /** The browser couldn't show it: its address may have run out, or the file is gone. */
  checkAgain(message: IMMessage): void;
  markDownloaded(message: IMMessage, path?: string): void;
}

/** How long an answer about files counts: their addresses run out after two hours. */
const FRESH_MS = 60 * 60 * 1_000;

const UNKNOWN: AttachmentAvailability = { status: "checking", downloadUrl: null };

const checks = singleFlight<AttachmentAvailability>();
const checkedAt = new Map<string, number>();

/** Whether the files of messages can still be had, and where. */
export const useAttachmentAvailabilityStore = create<AttachmentAvailabilityStore>()((set) => {
  const change = (message: IMMessage, patch: Partial<AttachmentAvailability>) =>
    set(({ statuses }) => {
      const key = getIMMessageKey(message);
      return { statuses: { ...statuses, [key]: { ...UNKNOWN, ...statuses[key], ...patch } } };
    });
  return {
    statuses: {},
    ensureChecked(messages) {
      for (const message of messages)
        if (message.metadata.file_id && message.id > 0 && !message.is_deleted)
          void checkAttachmentAvailability(message);
    },
    checkAgain(message) {
      checkedAt.delete(getIMMessageKey(message));
      void checkAttachmentAvailability(message);
    },
    markDownloaded: (message, localPath) =>
      change(message, { downloadedAt: new Date().toISOString(), ...(localPath && { localPath }) }),
  };
});

registerStoreReset("im-attachments", useAttachmentAvailabilityStore);

/** Whether the file of a message in sight can be had. */
export function useAvailability(message: IMMessage): AttachmentAvailability | undefined {
  useEffect(() => useAttachmentAvailabilityStore.getState().ensureChecked([message]), [message]);
  return useAttachmentAvailabilityStore((state) => state.statuses[getIMMessageKey(message)]);
}

/**
 * Asks whether a file is there. Only the server's refusal settles that it is gone: without an answer it is asked again
 * the next time.
 */
export function checkAttachmentAvailability(message: IMMessage): Promise<AttachmentAvailability> {
  const key = getIMMessageKey(message);
  const known = () => useAttachmentAvailabilityStore.getState().statuses[key] ?? UNKNOWN;
  const isFresh = Date.now() - (checkedAt.get(key) ?? 0) < FRESH_MS;
  if (known().status === "unavailable" || (known().status === "available" && isFresh))
    return Promise.resolve(known());
  return checks.run(key, async () => {
    const isSameAccount = watchAccount();
    const found = await probe(message);
    if (!found || !isSameAccount()) return known();
    checkedAt.set(key, Date.now());
    const next = { ...known(), ...found };
    useAttachmentAvailabilityStore.setState(({ statuses }) => ({ statuses: { ...statuses, [key]: next } }));
    return next;
  });
}

/** A fresh address for whoever wants the file now. Where there is none, the person reads why. */
export async function resolveIMAttachmentUrl(message: IMMessage): Promise<string | null> {
  checkedAt.delete(getIMMessageKey(message));
  const { status, downloadUrl } = await checkAttachmentAvailability(message);
  if (status === "available") return downloadUrl;
  toast.error(i18n.t("kivchat:fileUnavailable", "文件不可用"), {
    description: i18n.t("kivchat:fileUnavailableDesc", "文件可能已过期、被删除或暂时无法访问"),
  });
  return null;
}

async function probe({
  conversation_id: conversationId,
  metadata: { file_id: fileId = "" },
}: IMMessage): Promise<Pick<AttachmentAvailability, "status" | "downloadUrl"> | undefined> {
  try {
    const { download_url: downloadUrl } = await apiService.call(IM.FILE(conversationId, fileId));
    return { status: "available", downloadUrl };
  } catch (error) {
    const isRefused = error instanceof ApiError && (error.status === 403 || error.status === 404);
    return isRefused ? { status: "unavailable", downloadUrl: null } : undefined;
  }
}
