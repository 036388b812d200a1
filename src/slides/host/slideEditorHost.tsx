/*
 * Shows a deck in a tab, from opening it to the editor with its history, agent requests and
 * overlays. SlideEditorHost settles the organisation, useOpenDeck holds the deck for the pane, and
 * DeckScope hands it to everything below. Deck and session live outside the component tree, so the
 * editor can be mounted anew after a crash and find them again. OpenedDeck joins the deck store,
 * which has the content, with the session store, which has status and rights, and decides from
 * both what to draw.
 */
import { ImagePlus, MessageSquareShare } from "lucide-react";
import {
  type ReactNode,
  use,
  useCallback,
  useEffect,
  useEffectEvent,
  useState,
  useSyncExternalStore,
} from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { useOpenLink } from "#src/opening/useOpenLink.ts";
import { useAwarenessPeers } from "#src/realtime/collabDocument.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { contextRegistry } from "#src/shell/contextRegistry.ts";
import { PanePlace } from "#src/shell/panePlace.ts";
import { RemovedFromResourceOverlay } from "#src/sharing/removedFromResourceOverlay.tsx";
import { UnopenedResource } from "#src/sharing/unopenedResource.tsx";
import { TrashedResource } from "#src/sharing/trashedResource.tsx";
import { LinkContext } from "#src/ui/linkContext.ts";
import { ModuleErrorBoundary } from "#src/ui/panelErrorBoundary.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { useResourceVersionPanel } from "#src/versions/useResourceVersionPanel.tsx";
import { ToolbarsShown } from "../elements/elementToolbar.tsx";
import { ensureLatexRendererRegistered } from "../exchange/latexRenderer.ts";
import { SlideEditorView } from "../frame/slideEditorView.tsx";
import { DeckScope, markDeckUsed } from "../store/deckScope.tsx";
import { addPicture } from "../sync/pictures.ts";
import { findDeck, type OpenDeck, openDeck } from "../sync/session.ts";
import { DeckActions } from "./deckActions.tsx";
import { DeckStart } from "./deckStart.tsx";
import { requestSlideAgent } from "./requestSlideAgent.ts";
import { referencePptSelectionToChat } from "./sendToChat.ts";
import { useTabTitle } from "./slideTitles.ts";
import { tellMediaError } from "./tellMediaError.ts";
import { SlideVersionPreview } from "./slideVersionPreview.tsx";
import { useReloadAfterRecovery } from "./useReloadAfterRecovery.ts";

// Runs once when the module loads, and so before any editor from here renders.
ensureLatexRendererRegistered();

export interface SlideEditorHostProps {
  projectId: string;
  /** The deck's organisation; by default the one in which the workbench acts. */
  organizationId?: string | undefined;
  /**
   * False by default: such a host marks its deck as used only when a pointer or the focus enters
   * it.
   */
  isPaneActive?: boolean;
  /** Whether the editor shows; false while another tab lies over it. */
  isVisible?: boolean;
  /** Whether the history shows at once, as somebody came to see what the deck was. */
  showHistory?: boolean;
}

/** A deck in a tab. */
export function SlideEditorHost({
  projectId,
  organizationId,
  isPaneActive = false,
  isVisible = true,
  showHistory = false,
}: SlideEditorHostProps) {
  // Renders again when the person switches organisation. The value counts only where no
  // organizationId was passed in.
  const current = useSyncExternalStore(onOrganizationChange, () => accounts().organizationId());
  const opened = useOpenDeck(projectId, organizationId ?? current);
  const openLink = useOpenLink();
  return (
    opened && (
      <LinkContext value={openLink}>
        <DeckScope deck={opened.deck}>
          <Guarded {...opened}>
            <ToolbarsShown value={isVisible}>
              <OpenedDeck
                {...opened}
                isPaneActive={isPaneActive}
                isVisible={isVisible}
                showHistory={showHistory}
              />
            </ToolbarsShown>
          </Guarded>
        </DeckScope>
      </LinkContext>
    )
  );
}

/** How long whatever has been done before a failure may take to reach the server. */
const SAVE_MS = 10_000;

/** The deck outlives its editor: a failure is told together with what has become of the work. */
function Guarded({ deck, session, children }: OpenDeck & { children: ReactNode }) {
  const { t } = useTranslation("kivslide");
  // Serves as the key of the boundary. A higher number makes React drop the failed tree and mount
  // a fresh one, while deck and session come in from outside and stay as they are.
  const [attempt, setAttempt] = useState(0);
  return (
    <ModuleErrorBoundary
      key={attempt}
      moduleName={deck.store.getState().presentation?.name || t("untitled")}
      onCrash={async () => {
        await session.settled(SAVE_MS);
        return { saved: true };
      }}
      onReload={() => setAttempt(attempt + 1)}
    >
      {children}
    </ModuleErrorBoundary>
  );
}

/** The deck as this pane has it, for as long as the pane is there. */
function useOpenDeck(projectId: string, organizationId: string | null): OpenDeck | undefined {
  // Scope and project together make the key, so two panes with different scopes hold the same deck
  // separately: scope s1 and project p7 give "s1 p7". Outside a pane the scope is empty.
  const scope = use(PanePlace)?.tabScopeKey ?? "";
  const paneKey = `${scope} ${projectId}`;
  // Serves as the subscribe function: React calls it after mounting, which opens the deck, and
  // calls what it returned when the pane goes or the key changes. It must keep its identity
  // between renders, or React would let go of the deck and open it again each time. Without an
  // organisation nothing is opened.
  const hold = useCallback(
    () => (organizationId ? openDeck(paneKey, projectId, organizationId) : () => undefined),
    [paneKey, projectId, organizationId],
  );
  // The listener that React hands to hold isn't used. React reads the snapshot again after
  // subscribing, and that reading finds the deck just opened. findDeck has to return the same
  // object while nothing has changed, or React would keep rendering.
  return useSyncExternalStore(hold, () => findDeck(paneKey));
}

/**
 * SlideEditorHost has filled in the defaults, so these three are required here.
 */
type OpenedDeckProps = OpenDeck &
  Required<Pick<SlideEditorHostProps, "isPaneActive" | "isVisible" | "showHistory">>;

/**
 * All hooks stand before the first return, as React needs them in the same order on each render.
 * What is drawn is then chosen in steps: a presentation wins over every status, even denied, which
 * only lays an overlay over it. The later branches are reached only while there is no
 * presentation.
 */
function OpenedDeck({ deck, session, isPaneActive, isVisible, showHistory }: OpenedDeckProps) {
  const { t } = useTranslation(["kivslide", "context"]);
  const presentation = useStore(deck.store, (state) => state.presentation);
  const { status, failure, project, canEdit } = useStore(session.store);
  const peers = useAwarenessPeers(session.people() ?? null);
  useTabTitle(session.projectId, presentation?.name);
  // Covers a pane that becomes active without a click or focus inside the editor; the capture
  // handlers below cover those.
  useEffect(() => {
    if (isPaneActive) markDeckUsed(deck);
  }, [deck, isPaneActive]);
  useEffect(() => {
    // others may write there while the person is elsewhere
    if (!isVisible) deck.store.getState().setEditing(null);
  }, [deck, isVisible]);
  const reloads = useReloadAfterRecovery({ hasError: status === "failed" });
  // An effect event sees the latest session without being a dependency. With session in the list,
  // a change of session alone would start a retry.
  const reload = useEffectEvent(() => session.retry());
  useEffect(() => {
    // The effect also runs on mounting; a count of 0 then leaves the session alone.
    if (reloads > 0) reload();
  }, [reloads]);

  const { projectId } = session;
  const title = presentation?.name || t("untitled");
  const place = use(PanePlace);
  const history = useResourceVersionPanel({
    resourceType: "kivslide",
    resourceId: projectId,
    resourceName: title,
    isReadonly: !canEdit,
    DiffPreview: SlideVersionPreview,
    isWanted: showHistory,
  });
  // A request needs the pane's scope. Without a pane this is undefined, and the bars leave their
  // agent buttons out.
  const askAgent = place
    ? () => requestSlideAgent(place, { slideId: projectId, slideTitle: title })
    : undefined;
  // Serves both menu entries. Without an intent the elements are only referenced; with one, an
  // instruction for the agent goes along.
  const mention = (elementIds: readonly string[], intent?: "replace_with_image") => {
    // Read from the store at the click, so it is the page shown then and not the one at the last
    // render. It counts from 0.
    const slideIndex = deck.store.getState().currentPageIndex;
    const selection = { documentId: projectId, title, slideIndex, elementIds, ...(intent && { intent }) };
    const instruction =
      intent && t("selection.replaceInstruction", "请为所选元素生成一张图片，并用它替换这些元素。");
    if (place) void referencePptSelectionToChat(selection, place, instruction);
  };

  // what was made stays in sight, whatever has become of the deck
  if (presentation)
    return (
      <div
        className="relative flex min-h-0 min-w-0 flex-1"
        onPointerDownCapture={() => markDeckUsed(deck)}
        onFocusCapture={() => markDeckUsed(deck)}
      >
        <SlideEditorView
          canEdit={canEdit}
          tabKey={contextRegistry.buildTabKey("kivslide", projectId)!}
          remotePeers={peers}
          onUploadImage={async (...picture) => addPicture(session, ...picture)}
          onImageError={tellMediaError}
          menuEntries={(elementIds) =>
            place
              ? [
                  {
                    label: t("context:tab.menu.addToChat"),
                    icon: <MessageSquareShare size={16} />,
                    onSelect: () => mention(elementIds),
                  },
                  ...(canEdit
                    ? [
                        {
                          label: t("selection.replace", "让 Agent 换成图片"),
                          icon: <ImagePlus size={16} />,
                          onSelect: () => mention(elementIds, "replace_with_image"),
                        },
                      ]
                    : []),
                ]
              : []
          }
          overCanvas={canEdit && <DeckStart onAskAgent={askAgent} />}
          topBarActions={
            <DeckActions
              session={session}
              name={presentation.name}
              onHistory={history.open}
              onAskAgent={askAgent}
            />
          }
        />
        {history.panel}
        {status === "denied" && (
          <RemovedFromResourceOverlay
            type="kivslide"
            id={session.projectId}
            resourceTitle={presentation.name}
          />
        )}
      </div>
    );
  // A session can be ready a moment before the presentation is in the store, so that counts as
  // loading too.
  if (status === "loading" || status === "ready")
    return <Spinner size={20} late className="m-auto text-muted" />;
  if (status === "denied")
    return (
      <div className="relative flex-1">
        <RemovedFromResourceOverlay type="kivslide" id={session.projectId} />
      </div>
    );
  // Stands before the last case, which would offer a retry for a deck that lies in the trash.
  if (project?.trashed_at)
    return <TrashedResource type="kivslide" id={session.projectId} title={project.name} />;
  // Takes whatever is left, such as a failed opening. The reason for the failure goes before the
  // deck's name.
  return (
    <UnopenedResource
      type="kivslide"
      id={session.projectId}
      title={failure || project?.name}
      onRetry={() => session.retry()}
    />
  );
}
