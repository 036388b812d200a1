/*
 * Continues an archived conversation from another program inside this app. It first looks for a
 * conversation already bound to the archive, and only if none can be fetched does it create one,
 * bind it and put it into the stores. Either way the session is then entered. Failures on this
 * path end in a toast, so callers need not catch them.
 */
import { CHAT } from "#protocol/api/chat.ts";
import type { ExternalArchiveRef } from "#protocol/host/import.ts";
import { useDeviceStore } from "#src/accounts/deviceStore.ts";
import { norvane } from "#src/bridge/host.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { useExternalArchiveIndexStore } from "#src/spaces/useExternalArchiveIndexStore.ts";
import { toast } from "#src/ui/toast.tsx";
import { enterChatSession } from "../enterSession.ts";
import { isUnauthorizedSessionError } from "../forgetSession.ts";
import { externalSourceLabel } from "./sourceLabels.ts";
import { workspacesHere } from "./useImportJobStore.ts";

const openings = singleFlight<void>();

/** Goes on with an imported conversation: in the task that did so before, or in a new one. Says what went wrong. */
export const openExternalArchiveAsConversation = (
  organizationId: string,
  archive: ExternalArchiveRef,
): Promise<void> =>
  openings.run(`${archive.source}:${archive.sourceSessionId}`, async () => {
    // Translated when the run starts, not when the module loads, so it follows the current
    // language.
    const failed = i18n.t("import:conversations.openFailed", "打开外部历史对话失败，请重试");
    try {
      const sessionId =
        (await standingSession(archive)) ?? (await openArchiveAsSession(organizationId, archive));
      await enterChatSession(null, sessionId, { organizationId, sessionFailureMessage: failed });
    } catch (error) {
      toast.error(failureText(error, failed));
    }
  });

/** The conversation that goes on from an archive, unless the person has deleted it meanwhile. */
async function standingSession({ openedSessionIds }: ExternalArchiveRef): Promise<string | undefined> {
  // Starts from the end of the list, on a reversed copy that leaves the archive's own array as it
  // is, and stops at the first session the server returns.
  for (const sessionId of openedSessionIds.toReversed()) {
    try {
      return (await apiService.call(CHAT.SESSION(sessionId))).id;
    } catch (error) {
      // Only this kind of error moves on to the next id. A network failure is thrown on, since
      // taking it for a deleted conversation would create a second one.
      if (!isUnauthorizedSessionError(error)) throw error;
    }
  }
  return undefined;
}

async function openArchiveAsSession(organizationId: string, archive: ExternalArchiveRef): Promise<string> {
  const { source, sourceSessionId, title, workspaceId } = archive;
  const spaces = workspacesHere(organizationId);
  // its workspace may have been deleted from another device
  const space = spaces.find(({ id }) => id === workspaceId) ?? spaces.find(({ is_default }) => is_default);
  const session = await apiService.call(CHAT.QUICK_START, {
    body: {
      organization_id: organizationId,
      workspace_id: space?.id ?? workspaceId,
      imported_from: {
        source,
        source_session_id: sourceSessionId,
        title: title || externalSourceLabel(source),
        device_id: useDeviceStore.getState().currentDevice?.id ?? "",
      },
    },
  });
  // before anybody can say a word in it
  await norvane()?.import?.bindOpenedSession?.({
    organizationId,
    source,
    sourceSessionId,
    sessionId: session.id,
  });
  // The bump follows the binding, so that queries keyed by the version read an archive that
  // already lists this session.
  useChatStore.getState().upsertSessionInSpace(session.space_id, session);
  useExternalArchiveIndexStore.getState().bump();
  return session.id;
}
