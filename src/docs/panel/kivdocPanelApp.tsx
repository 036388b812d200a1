/*
 * Opens a document for a pane and decides what the pane shows of it. The outer component finds the
 * session for the document and organisation, passes on the passage a link led to, and provides
 * link handling and pane state to everything below. The inner one follows the session's store and
 * chooses between the page, a spinner and the notices for documents that can't be shown. Until
 * there is a session, nothing is rendered.
 */
import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from "react";
import { useStore } from "zustand";
import { useOpenLink } from "#src/opening/useOpenLink.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { RemovedFromResourceOverlay, useHasUnsent } from "#src/sharing/removedFromResourceOverlay.tsx";
import { UnopenedResource } from "#src/sharing/unopenedResource.tsx";
import { TrashedResource } from "#src/sharing/trashedResource.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { PaneState } from "../blocks/paneState.ts";
import type { WantedComment } from "../comments/useDocumentComments.ts";
import { type DocumentReveal, useKivDocRevealStore } from "../useKivDocRevealStore.ts";
import { useDocumentSession } from "../session/useDocumentSession.ts";
import { DocumentPage, type DocumentPageProps } from "./documentPage.tsx";
import { useDocumentRuntime } from "./useDocumentRuntime.ts";
import { useHolder } from "./useHolder.ts";

export interface KivdocPanelAppProps extends WantedComment {
  appId?: string;
  spaceId?: string | null;
  documentId: string;
  isPaneActive?: boolean;
  isVisible?: boolean;
  isReadonly?: boolean;
  /** The document's organisation; by default the one in which the workbench acts. */
  organizationIdOverride?: string | null;
  focusTitle?: boolean;
  initialShowVersionHistory?: boolean;
  /** Where a link led, at the time `openedAt`. */
  passage?: DocumentReveal;
}

/** A document in a pane. */
export function KivdocPanelApp({
  documentId,
  organizationIdOverride,
  isPaneActive = false,
  isVisible = true,
  isReadonly = false,
  focusTitle = false,
  initialShowVersionHistory: showHistory = false,
  passage,
  commentId,
  openedAt,
}: KivdocPanelAppProps) {
  // Follows the workbench's organisation as it changes. It is used whenever the override is null
  // or undefined.
  const current = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const session = useDocumentSession(documentId, organizationIdOverride ?? current);
  // Kept as one object until a flag changes, so that readers of the context don't render again
  // each time this component does.
  const paneState = useMemo(() => ({ isPaneActive, isVisible }), [isPaneActive, isVisible]);
  const openLink = useOpenLink();
  const showPassage = useEffectEvent(() => {
    // A passage with neither blocks nor text has nothing to reveal and leaves the store alone.
    if (passage?.blockIds?.length || passage?.fullText)
      useKivDocRevealStore.getState().setPendingReveal(documentId, passage);
  });
  // openedAt is what makes a second click on the same link count: the passage is equal, but the
  // time is new, so it is revealed again. A changed passage alone doesn't run this.
  useEffect(() => showPassage(), [documentId, openedAt]);
  return (
    session && (
      <LinkContext value={openLink}>
        <PaneState value={paneState}>
          <OpenDocument
            {...{ session, isVisible, isReadonly, focusTitle, showHistory, commentId, openedAt }}
          />
        </PaneState>
      </LinkContext>
    )
  );
}

/**
 * The order of the cases matters. Denied access comes before all else; then an opened document
 * keeps its page, even when its status changes; only what never opened, or is an old copy, reaches
 * the notices below. All hooks stand before the first return, as React needs them in the same
 * order at every render.
 */
function OpenDocument({ session, isVisible, ...rest }: DocumentPageProps & { isVisible: boolean }) {
  const { status, failure, generation, document, saveState } = useStore(session.store);
  const isGone = status === "gone";
  const hasUnsent = useHasUnsent("kivdoc", session.documentId, isGone);
  const isHolder = useHolder(session, isVisible);
  useDocumentRuntime(session);
  if (status === "denied")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay
          type="kivdoc"
          id={session.documentId}
          resourceTitle={document?.title ?? ""}
        />
      </div>
    );
  // what is written stays in sight, whatever else has become of the document; nobody needs an old copy of one that is gone
  const isOldCopy = isGone && !document && saveState === "idle" && !hasUnsent;
  // A generation above 0 means there is content to show. With status "gone" and unsaved text the
  // page therefore stays; with no document, an idle save state and nothing unsent it gives way. A
  // pane that isn't the holder renders nothing here.
  if (generation > 0 && !isOldCopy) return isHolder && <DocumentPage session={session} {...rest} />;
  if (status === "loading") return <Spinner size={20} late className="m-auto text-muted" />;
  // Only somebody who may manage the document gets the view for trashed ones; for others it falls
  // through to the general notice, which offers a retry.
  if (document?.trashed_at && document.can_manage)
    return <TrashedResource type="kivdoc" id={session.documentId} title={document.title} />;
  return (
    <UnopenedResource type="kivdoc" id={session.documentId} title={failure} onRetry={() => session.retry()} />
  );
}
