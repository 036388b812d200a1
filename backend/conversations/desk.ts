import { MESSAGE_TYPE } from "#protocol/api/im.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { profilesIn } from "../organizations/profiles.ts";
import { addMessage, changeMessage } from "./messageLog.ts";
import { openDirect } from "./groups.ts";
import { type MessageRow, seqOf, SPAN } from "./schema.ts";

/** What areas below do in conversations. */
export function offerConversations(backend: Backend) {
  const { db, conversations } = backend;

  Object.assign(conversations, {
    sendCard: ({ userId, toUserId, organizationId }, { ref, card, content = "" }) =>
      db.transaction(() => {
        const me = { userId, organizationId };
        const conversationId = openDirect(backend, me, { userId: toUserId, organizationId });
        const { no } = db.get<{ no: number }>`SELECT no FROM conversations WHERE id = ${conversationId}`!;
        const name = profilesIn(db, organizationId, [userId])[0]?.nickname ?? "";
        const row =
          findByRef(ref) ??
          addMessage(backend, no, {
            ref,
            sender: { id: userId, type: "user", name },
            type: MESSAGE_TYPE.CARD,
            content,
            metadata: { card },
          });
        return { conversation_id: conversationId, message_id: seqOf(row.key), message_ref: ref };
      }),

    changeCard: (ref, card) =>
      db.transaction(() => {
        const row = findByRef(ref);
        if (!row) throw failure("NOT_FOUND");
        if (row.recalled_at) return;
        const metadata = JSON.stringify({ ...JSON.parse(row.metadata), card });
        changeMessage(backend, Math.floor(row.key / SPAN), seqOf(row.key), (key) => {
          db.run`UPDATE im_messages SET metadata = ${metadata} WHERE key = ${key}`;
        });
      }),
  } satisfies Partial<typeof conversations>);

  function findByRef(ref: string) {
    return db.get<MessageRow>`SELECT * FROM im_messages WHERE ref = ${ref}`;
  }
}
