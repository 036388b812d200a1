/*
 * Fetches a version's preview and a piece of a conversation. Both go through ask, which sends the
 * token and renews it once if it is refused, and through dataIn, which unwraps the envelope.
 * Failures are logged and end as null.
 */
import { CHAT, type ConversationSegment } from "#protocol/api/chat.ts";
import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import { withQuery } from "#protocol/api/path.ts";
import { VERSION, type VersionPreviewData } from "#protocol/api/version.ts";
import { apiService } from "#src/services/api.ts";
import { API_BASE_URL } from "#src/services/apiConfig.ts";
import { createLogger } from "#src/services/log.ts";

/** What the panel asks for while somebody looks through versions. Neither request fails: null stands for nothing. */

export const COLLAB_API_BASE = `${API_BASE_URL}/collab/v1`;
export const CHAT_API_BASE = `${API_BASE_URL}/chat`;

export async function fetchVersionPreview(
  collabApiBase: string,
  versionId: string,
  token: string,
): Promise<VersionPreviewData | null> {
  const log = createLogger("VersionPreview");
  try {
    const answer = await ask(collabApiBase + below("/collab/v1", VERSION.PREVIEW(versionId)), token);
    // Awaited here, so that a body that is no JSON ends in the catch below and not with the
    // caller.
    if (answer.ok) return await dataIn(answer);
    log.warn(`HTTP ${answer.status} for version ${versionId}`);
  } catch (error) {
    log.warn("fetch failed:", error);
  }
  return null;
}

/** Some messages around one of them. A conversation that isn't there, or not for this person, counts as archived. */
export async function fetchConversationSegment(
  chatApiBase: string,
  sessionId: string,
  anchorMessageId: string,
  token: string,
  { before = 3, after = 2 }: { before?: number; after?: number } = {},
): Promise<ConversationSegment | null> {
  const log = createLogger("ConversationSegment");
  // The two counts are sent as they are, three before and two after unless the caller says
  // otherwise.
  const path = withQuery(below("/chat", CHAT.CONVERSATION_SEGMENT(sessionId)), {
    around_message_id: anchorMessageId,
    before,
    after,
  });
  try {
    const answer = await ask(chatApiBase + path, token);
    if (answer.ok) return await dataIn(answer);
    // An answer of its own, not null, so that a caller can tell an archived conversation from a
    // failed request.
    if (answer.status === 404) return GONE;
    log.warn(`HTTP ${answer.status} for session ${sessionId}`);
  } catch (error) {
    log.warn("fetch failed:", error);
  }
  return null;
}

/**
 * One object for all callers, so none of them may change it.
 */
const GONE: ConversationSegment = {
  messages: [],
  has_more_before: false,
  has_more_after: false,
  session_archived: true,
};

/**
 * Cuts by length and doesn't compare: the path has to begin with this base, or the wrong
 * characters go. For "/chat" the first five are dropped, and the caller's own base takes their
 * place.
 */
const below = (base: string, path: string) => path.slice(base.length);

async function ask(url: string, token: string): Promise<Response> {
  const send = (valid: string) =>
    fetch(url, { headers: { Authorization: `Bearer ${valid}`, "Content-Type": "application/json" } });
  const answer = await send(token);
  // False unless the answer was 401. The second answer is returned whatever it is, so a token that
  // is refused again starts no loop.
  const renewed = answer.status === 401 && (await apiService.tryRefreshTokens());
  return renewed ? send(renewed) : answer;
}

const dataIn = async <Data>(answer: Response) => ((await answer.json()) as ApiEnvelope<Data>).data ?? null;
