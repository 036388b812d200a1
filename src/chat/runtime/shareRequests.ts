import {
  type CreateSessionShareRequest,
  type OversizedFile,
  SESSION_CONTINUATION,
  SESSION_SHARE,
  type SessionContinuationDetail,
  type SessionShareDetail,
  SHARE_LIMITS,
} from "#protocol/api/sessionShare.ts";
import { newId } from "#protocol/ids.ts";
import { isRecord } from "#protocol/values.ts";
import { ApiError, apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";

const log = createLogger("SessionShares");

export interface ShareToCreate {
  sessionId: string;
  granteeUserId: string;
  canFork?: boolean;
  canChat?: boolean;
  accessMode?: string;
  conversationId?: string | undefined;
  /** The request's id: the same one again never makes a second share. */
  clientRequestId?: string;
}

export async function createSessionShare(share: ShareToCreate): Promise<SessionShareDetail> {
  const { accessMode, conversationId, canChat = accessMode === "collaborate", canFork = false } = share;
  const body: CreateSessionShareRequest = {
    session_id: share.sessionId,
    grantee_user_id: share.granteeUserId,
    can_fork: canFork,
    can_chat: canChat,
    card_contract: "session_share_v2",
    client_request_id: share.clientRequestId ?? newId(),
    ...(accessMode && { access_mode: accessMode }),
    ...(conversationId && { conversation_id: conversationId }),
  };
  const created = await apiService.call(SESSION_SHARE.CREATE, { body });
  log.info("a task is shared", { sessionId: share.sessionId, shareId: created.id });
  return created;
}

export interface ContinuationToCreate {
  sourceSessionId: string;
  recipientUserId: string;
  conversationId?: string | undefined;
  clientRequestId: string;
  includeContext?: boolean;
  skipOversizedFiles?: boolean;
}

/** Refused with an `OversizedFile` (`oversizedFileIn`), it can be asked again without such files. */
export const createSessionContinuation = ({
  sourceSessionId,
  recipientUserId,
  conversationId,
  clientRequestId,
  includeContext = true,
  skipOversizedFiles = false,
}: ContinuationToCreate): Promise<SessionContinuationDetail> =>
  apiService.call(SESSION_CONTINUATION.CREATE, {
    body: {
      source_session_id: sourceSessionId,
      recipient_user_id: recipientUserId,
      client_request_id: clientRequestId,
      include_context: includeContext,
      skip_oversized_files: skipOversizedFiles,
      transfer_protocol: 2,
      ...(conversationId && { conversation_id: conversationId }),
    },
  });

/** The file because of which a hand-over was refused; nothing for any other failure. */
export function oversizedFileIn(error: unknown): OversizedFile | undefined {
  if (!(error instanceof ApiError) || error.code !== "FILE_TOO_LARGE") return undefined;
  const data = isRecord(error.data) && isRecord(error.data["data"]) ? error.data["data"] : {};
  const { filename, size_bytes: size, limit_bytes: limit } = data;
  return {
    filename: typeof filename === "string" ? filename : "",
    size_bytes: typeof size === "number" ? size : 0,
    limit_bytes: typeof limit === "number" && limit > 0 ? limit : SHARE_LIMITS.file,
  };
}

/** The colleague's own words in somebody's task. Answers the message that stands in their place. */
export const editSharedMessage = (
  shareId: string,
  messageId: string,
  content: string,
  oldContent: string,
): Promise<{ message_id: string }> =>
  apiService.call(SESSION_SHARE.EDIT_MESSAGE(shareId, messageId), {
    method: "PATCH",
    body: { content, old_content: oldContent },
  });
