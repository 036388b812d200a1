import type { CollabRight } from "../core/collaborationDesk.ts";
import type { Identity, Sessions } from "../core/session.ts";

/** The organisation that a document's name says it belongs to, if any. */
export const organizationOf = (documentName: string): string | undefined =>
  /^org\/([^/]+)\/./.exec(documentName)?.[1];

/**
 * Judges documents that belong to no area of their own: their name says whose they are, as in
 * "org/<organization id>/notes". Members edit them, viewers read them, and they exist once somebody opens them.
 */
export function judgeByOrganization(sessions: Sessions) {
  return ({ userId }: Identity, documentName: string): CollabRight => {
    const organizationId = organizationOf(documentName);
    if (!organizationId) return "DOCUMENT_NOT_FOUND";
    const role = sessions.roleIn(organizationId, userId);
    if (!role) return "PERMISSION_DENIED";
    return role === "viewer" ? "read" : "write";
  };
}
