/*
 * Uploads the files of a form and reports progress through the caller's `change`. The state lives
 * in the module, so an upload does not depend on a mounted component. One map holds the abort
 * controllers of running uploads, the other a retry for each failed one: a reconnect runs the
 * retries, a reset drops them and aborts what is running.
 */
import { messageOf } from "#src/bridge/values.ts";
import { uploadChatAttachment } from "#src/chat/runtime/chatAttachments.ts";
import type { ChatAttachment } from "#src/chat/runtime/types.ts";
import { askBeforeLoss } from "#src/services/askBeforeLoss.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";

const log = createLogger("AskFormPanel");

const uploads = new Map<string, AbortController>();
/** Uploads that broke off, and how they begin anew. */
const broken = new Map<string, () => Promise<void>>();
registerResetAction("form-uploads", "reset", () => {
  broken.clear();
  uploads.forEach((upload) => upload.abort());
});
registerResetAction("form-uploads", "reconnected", () => broken.forEach((again) => void again()));
askBeforeLoss(() => uploads.size > 0);

/** A file on its way into a form, whatever the screen shows. `change` reaches its record wherever the form is kept. */
export async function uploadIntoForm(
  attachment: ChatAttachment,
  change: (patch: Partial<ChatAttachment>) => void,
): Promise<void> {
  const { id } = attachment;
  const upload = new AbortController();
  uploads.set(id, upload);
  broken.delete(id);
  change({ status: "uploading", error: undefined });
  try {
    change({ ...(await uploadChatAttachment(attachment, upload.signal)), status: "ready" });
  } catch (error) {
    // An aborted upload leaves its record as it is and gets no retry.
    if (upload.signal.aborted) return;
    log.error("a file was not uploaded:", error);
    change({ status: "error", error: messageOf(error) });
    broken.set(id, () => uploadIntoForm(attachment, change));
  } finally {
    uploads.delete(id);
  }
}

export function stopFormUpload(id: string): void {
  // Without this, a reconnect would start the removed file's upload again.
  broken.delete(id);
  uploads.get(id)?.abort();
}
