import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { Backend } from "../../core/backend.ts";
import { failure } from "../../core/failure.ts";
import { isoTime } from "../../core/time.ts";
import { putMessage, writtenIn } from "../messages.ts";
import type { ShareRow } from "./schema.ts";

/** A colleague changes what they have written, unless somebody else has done so meanwhile. */
export function editGuestMessage(
  backend: Backend,
  { session_id: sessionId, grantee_id: userId }: ShareRow,
  messageId: string,
  { content, old_content: before }: { content: string; old_content: string },
) {
  const { db, now } = backend;
  const row = db.get<{ message: string }>`SELECT message FROM chat_messages
    WHERE session_id = ${sessionId} AND id = ${messageId} AND rewind_id IS NULL`;
  const message = row && (JSON.parse(row.message) as StoredMessage);
  if (!message || message.metadata?.asker?.userId !== userId) throw failure("NOT_FOUND");
  const written = writtenIn(message);
  if (written !== before) throw failure("VERSION_CONFLICT");
  const { content_blocks_json: blocks, metadata } = message;
  const forModel = metadata["model_text"];
  putMessage(backend, sessionId, {
    ...message,
    content,
    ...(blocks && {
      content_blocks_json: [{ type: "text", text: content }, ...blocks.filter(({ type }) => type !== "text")],
    }),
    metadata: {
      ...metadata,
      edited_at: isoTime(now()),
      // their words stand behind all that the agent is told with them
      ...(typeof forModel === "string" && {
        model_text: forModel.endsWith(written)
          ? forModel.slice(0, -written.length || undefined) + content
          : content,
      }),
    },
  });
}
