import type { ChatSession } from "#protocol/api/chat.ts";
import type { Backend } from "../core/backend.ts";
import { dropGivenFiles } from "./givenFiles.ts";
import { forgetSharing } from "./sharing/routes.ts";
import { tellSessionChanged } from "./tellSession.ts";

/** Deletes a session for good. What was handed over of it stays with whoever got it. */
export function deleteSession(backend: Backend, userId: string, session: ChatSession): void {
  const { db } = backend;
  const { id } = session;
  db.transaction(() => {
    forgetSharing(backend, id);
    db.run`UPDATE chat_sessions SET forked_from_id = NULL, fork_point_message_id = NULL
      WHERE forked_from_id = ${id}`;
    db.run`DELETE FROM chat_sessions WHERE id = ${id}`;
    dropGivenFiles(backend);
  });
  tellSessionChanged(backend, userId, session, "deleted");
}
