/*
 * Calls onRequest when a window event names this document, while the component is mounted and
 * enabled.
 */
import { useEffect, useEffectEvent } from "react";

const REQUEST = "norvane:kivdoc-find-request";

export function useDocumentFindRequest({
  documentId,
  enabled,
  onRequest,
}: {
  documentId: string;
  enabled: boolean;
  onRequest(): void;
}): void {
  const hear = useEffectEvent((event: Event) => {
    const { detail } = event as CustomEvent<{ documentId: string }>;
    if (enabled && detail.documentId === documentId) onRequest();
  });
  useEffect(() => {
    // The one listener stays for good; the effect event reads the latest props at each request.
    const listener = (event: Event) => hear(event);
    window.addEventListener(REQUEST, listener);
    return () => window.removeEventListener(REQUEST, listener);
  }, []);
}
