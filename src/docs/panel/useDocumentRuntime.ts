import { use, useEffect, useId } from "react";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { PaneState } from "../blocks/paneState.ts";
import { buildDocRuntimeMetrics, documentRuntimeMonitor } from "./documentRuntime.ts";
import type { DocumentSession } from "../session/session.ts";

/** Tells the monitor of this pane, as long as it is there. */
export function useDocumentRuntime(session: DocumentSession): void {
  const instanceId = useId();
  const spaceId = use(PanePlace)?.spaceId ?? null;
  const { isVisible, isPaneActive } = use(PaneState);
  useEffect(() => {
    const { documentId, store } = session;
    const publish = () => {
      const state = store.getState();
      documentRuntimeMonitor.updateHost(instanceId, {
        documentId,
        title: state.document?.title ?? "",
        tabKey: contextRegistry.buildTabKey("kivdoc", documentId) ?? "",
        isLoading: state.status === "loading",
        hasError: state.status === "failed" || state.saveState === "error",
      });
      documentRuntimeMonitor.publishMetrics(instanceId, buildDocRuntimeMetrics(state, session.draft));
    };
    publish();
    const end = store.subscribe(publish);
    return () => {
      end();
      documentRuntimeMonitor.unregisterHost(instanceId);
    };
  }, [session, instanceId]);
  useEffect(() => {
    documentRuntimeMonitor.updateHost(instanceId, { spaceId, isVisible, isPaneActive });
  }, [session, instanceId, spaceId, isVisible, isPaneActive]);
}
