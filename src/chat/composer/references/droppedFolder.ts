import { norvane } from "#src/bridge/host.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { describeFolder } from "#src/services/droppedFolder.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { toast } from "#src/ui/toast.tsx";
import { addContextRef, tellOnThisComputer, worksElsewhereFor } from "#src/chat/runtime/addContextRef.ts";

export interface DropPlace {
  scopeKey: string;
  /** The conversation to drop it in; null for a new task. */
  sessionId: string | null;
  spaceId: string;
}

const log = createLogger("DroppedFolder");

/** Points the agent to a folder, which the person opens to it. */
export async function addDroppedFolder(place: DropPlace, entry: FileSystemDirectoryEntry): Promise<void> {
  if (worksElsewhereFor(place.scopeKey)) return void tellOnThisComputer(entry.name);
  try {
    const answer = await norvane()?.workspace?.openDroppedFolder?.({
      ...agentsPlace(place),
      ...(await describeFolder(entry)),
    });
    if (!answer) return;
    const { path } = answer;
    if (path !== null) {
      const label = fileNameOf(path) || path;
      const meta = { kind: "dropped", source: "chat-drop" };
      addContextRef(place.scopeKey, { id: `folder:${path}`, type: "folder", resourceId: path, label, meta });
    } else if (answer.isTooWide)
      toast.warning(i18n.t("space:create.folderTooWide", "这里不能作为工作目录，请选择其中的一个文件夹"));
  } catch (error) {
    log.error("a dropped folder was not added:", error);
    toast.error(failureText(error, i18n.t("space:create.pickDirFailed", "选择目录失败，请重试")));
  }
}

/**
 * The place whose agents may open the folder: those of the conversation, or of the workspace in which the new task
 * begins.
 */
function agentsPlace({ scopeKey, sessionId, spaceId }: DropPlace) {
  const session = sessionId ? useChatStore.getState().getSessionById(sessionId) : undefined;
  const draft = useDraftMessageStore.getState().draftMessages[scopeKey];
  const worksIn = session ? session.workspace_id : draft?.executionWorkspaceId;
  return { spaceId: worksIn ?? spaceId, ...(sessionId && { sessionId }) };
}
