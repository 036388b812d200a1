/*
 * Saves a snapshot in two places: the host commits the folder, then the server gets a record with
 * the commit's hash and the changed files. The order matters, since the record needs the hash.
 * Failures are logged and shown as a toast, so the caller's promise resolves either way.
 */
import { SPACE_CHECKPOINT } from "#protocol/api/checkpoint.ts";
import { norvane } from "#src/bridge/host.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";

const log = createLogger("Chat");

/** Keeps a workspace's folder as it is, for its list of moments to go back to. It belongs to the conversation at hand. */
export async function createManualCheckpoint(spaceId: string, folder: string): Promise<void> {
  const { currentSessionIdBySpaceId, sessionsBySpaceId } = useChatStore.getState();
  // With no current session, the first in the space's list is the anchor.
  const sessionId = currentSessionIdBySpaceId[spaceId] ?? sessionsBySpaceId[spaceId]?.[0]?.id;
  if (!sessionId) {
    toast.error(i18n.t("chat:checkpoint.manualNoSession", "请先选择一个会话"));
    return;
  }
  // Goes to the host and to the server alike, so both hold the same anchor.
  const policy = {
    kind: "manual",
    trigger: "manual",
    allowEmpty: true,
    visibleInHistory: true,
    anchor: { sessionId },
  };
  try {
    const { checkpoint } = norvane() ?? {};
    const kept = await checkpoint?.commit?.(folder, policy);
    // Also catches a missing host, where every optional call yields undefined.
    if (!kept?.commitHash) throw new Error(kept?.error ?? "The folder was not kept.");
    const { summary, files = [] } = (await checkpoint?.diffSummary?.(folder, kept.commitHash)) ?? {};
    // In folder "/w", "a.ts" with 3 insertions and 2 deletions becomes "/w/a.ts" with 5 changes.
    const changed = files.map((file) => ({
      ...file,
      file: `${folder}/${file.file}`,
      changes: file.insertions + file.deletions,
    }));
    await apiService.call(SPACE_CHECKPOINT.CREATE, {
      body: {
        space_id: spaceId,
        file_checkpoint_hash: kept.commitHash,
        trigger: "manual",
        anchor_session_id: sessionId,
        checkpoint_policy: policy,
        ...(summary && { diff_summary: { ...summary, files: changed } }),
      },
    });
    toast.success(i18n.t("chat:checkpoint.manualCreateSuccess", "快照已保存"));
  } catch (error) {
    log.warn("a snapshot was not saved", error);
    toast.error(i18n.t("chat:checkpoint.manualCreateFailed", "快照保存失败，请稍后重试"));
  }
}
