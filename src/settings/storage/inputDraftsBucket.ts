import { listKeptDrafts } from "#src/services/keptDrafts.ts";
import { getBucket, registerBucket } from "#src/services/storageBuckets.ts";

const ID = "chat:input-drafts";

/** What was written into messages and comments and never sent. It goes where it was written, and nowhere else. */
export function registerInputDraftsBucket(): void {
  if (getBucket(ID)) return;
  registerBucket({
    id: ID,
    category: "data",
    group: "conversation",
    displayName: "未发送的消息",
    description: "写在消息和评论中、尚未发送的内容",
    warnings: ["尚未发送的内容会永久丢失"],
    async sizeFn() {
      const drafts = listKeptDrafts();
      const bytes = drafts.reduce((sum, { record }) => sum + new Blob([record]).size, 0);
      return { bytes, itemCount: drafts.length };
    },
    exportFn: async () => ({
      filename: "norvane-messages.json",
      mimeType: "application/json",
      data: JSON.stringify(
        listKeptDrafts().map(({ kind, id, record }) => ({ kind, id, draft: JSON.parse(record) as unknown })),
        null,
        2,
      ),
    }),
  });
}
