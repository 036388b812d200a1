import { useCallback, useSyncExternalStore } from "react";
import { type DocumentSession, findOpenDocument, openDocument } from "./session.ts";

/** The document's session for as long as the pane is there; nothing before it has begun. */
export function useDocumentSession(
  documentId: string,
  organizationId: string | null,
): DocumentSession | undefined {
  const hold = useCallback(
    () => (organizationId ? openDocument(documentId, { organizationId }).release : () => undefined),
    [documentId, organizationId],
  );
  return useSyncExternalStore(hold, () => findOpenDocument(documentId));
}
