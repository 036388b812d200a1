import { use, useCallback, useEffect, useSyncExternalStore } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { useOpenLink } from "#src/opening/useOpenLink.ts";
import { useAwarenessPeers } from "#src/realtime/collabDocument.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { Button } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { Spinner } from "#src/ui/progress.tsx";
import { useFontsIn } from "../fonts/useFontsIn.ts";
import { SlideEditorView } from "../frame/slideEditorView.tsx";
import { DeckScope, markDeckUsed } from "../store/deckScope.tsx";
import { findDeck, type OpenDeck, openDeck } from "../sync/session.ts";
import { DeckActions } from "./deckActions.tsx";
import { useTabTitle } from "./slideTitles.ts";

export interface SlideEditorHostProps {
  projectId: string;
  /** By default the one in which the workbench acts. */
  organizationId?: string | undefined;
  isPaneActive?: boolean;
}

/** A deck in a tab. */
export function SlideEditorHost({ projectId, organizationId, isPaneActive = false }: SlideEditorHostProps) {
  const current = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const opened = useOpenDeck(projectId, organizationId ?? current);
  const openLink = useOpenLink();
  return (
    opened && (
      <LinkContext value={openLink}>
        <DeckScope deck={opened.deck}>
          <OpenedDeck {...opened} isPaneActive={isPaneActive} />
        </DeckScope>
      </LinkContext>
    )
  );
}

/** The deck as this pane has it, for as long as the pane is there. */
function useOpenDeck(projectId: string, organizationId: string | null): OpenDeck | undefined {
  const scope = use(PanePlace)?.tabScopeKey ?? "";
  const paneKey = `${scope} ${projectId}`;
  const hold = useCallback(
    () => (organizationId ? openDeck(paneKey, projectId, organizationId) : () => undefined),
    [paneKey, projectId, organizationId],
  );
  return useSyncExternalStore(hold, () => findDeck(paneKey));
}

function OpenedDeck({ deck, session, isPaneActive }: OpenDeck & { isPaneActive: boolean }) {
  const { t } = useTranslation("kivslide");
  const presentation = useStore(deck.store, (state) => state.presentation);
  const { status, failure, project, canEdit, document } = useStore(session.store);
  const fonts = useFontsIn(document);
  const peers = useAwarenessPeers(session.people() ?? null);
  useTabTitle(session.projectId, presentation?.name);
  useEffect(() => {
    if (isPaneActive) markDeckUsed(deck);
  }, [deck, isPaneActive]);

  // what was made stays in sight, whatever has become of the deck
  if (presentation)
    return (
      <div
        className="relative flex min-h-0 min-w-0 flex-1"
        onPointerDownCapture={() => markDeckUsed(deck)}
        onFocusCapture={() => markDeckUsed(deck)}
      >
        <SlideEditorView
          data={presentation}
          canEdit={canEdit}
          fonts={fonts}
          remotePeers={peers}
          topBarActions={<DeckActions session={session} name={presentation.name} />}
        />
        {status === "denied" && (
          <RemovedFromResourceOverlay
            type="kivslide"
            id={session.projectId}
            resourceTitle={presentation.name}
          />
        )}
      </div>
    );
  if (status === "loading" || status === "ready")
    return <Spinner size={20} late className="m-auto text-muted" />;
  if (status === "denied")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay type="kivslide" id={session.projectId} />
      </div>
    );
  return (
    <EmptyState
      className="m-auto"
      icon="file"
      title={failure || project?.name}
      action={<Button onClick={() => session.retry()}>{t("common:retry")}</Button>}
    />
  );
}
