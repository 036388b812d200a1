/*
 * Draws the right end of a deck's top bar: a notice about the deck's state, then the shared editor
 * actions with the deck's own menu entries. Both components subscribe to the session store, so a
 * change of status or rights redraws them without new props. DeckNotice shows one notice at most
 * and goes through the states in a fixed order.
 */
import { ArchiveRestore, Download, History, Sparkles, Upload } from "lucide-react";
import { use } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import type { SlideExportFormat } from "#protocol/api/slide.ts";
import { AskToEdit } from "#src/sharing/askForAccess.tsx";
import { EditorActions } from "#src/sharing/editorActions.tsx";
import { restoreFromEditor } from "#src/sharing/trashFromEditor.ts";
import { Button } from "#src/ui/button.tsx";
import { SlideAssets } from "../elements/assets.ts";
import { exportOpenDeck } from "../exchange/exportDeck.ts";
import { useDeckFiles } from "../exchange/useDeckFiles.ts";
import { renamePresentation } from "../frame/presentationTitle.tsx";
import { useDeck } from "../store/deckScope.tsx";
import type { SlideSession } from "../sync/session.ts";

export interface DeckActionsProps {
  session: SlideSession;
  name: string;
  onHistory: () => void;
  /**
   * Undefined where the editor stands in no pane; the menu then has no entry for the agent.
   */
  onAskAgent: (() => void) | undefined;
}

/** The right end of the bar: why the deck can't be changed, and what can be done with it as a whole. */
export function DeckActions({ session, name, onHistory, onAskAgent }: DeckActionsProps) {
  const { t } = useTranslation("kivslide");
  // The project can be missing; until it is there, the organisation is undefined and managing
  // counts as not allowed.
  const { project, people, canEdit } = useStore(session.store);
  const deck = useDeck();
  const addressOf = use(SlideAssets);
  // Gives back a handler for one format, so nothing is exported while rendering. The presentation
  // goes along as a function that reads the store when it is called, so edits made since this
  // render are included.
  const exportAs = (format: SlideExportFormat) => () =>
    void exportOpenDeck(
      { session, presentation: () => deck.store.getState().presentation, addressOf },
      format,
    );
  const { openFile, save } = useDeckFiles();
  return (
    <>
      <DeckNotice session={session} />
      <EditorActions
        type="kivslide"
        id={session.projectId}
        title={name}
        organizationId={project?.organization_id}
        people={people}
        canManage={project?.can_manage ?? false}
        onRename={canEdit ? () => renamePresentation(deck) : undefined}
        entries={[
          onAskAgent && {
            label: t("requestAgent.action", "让 Agent 帮忙"),
            icon: <Sparkles size={16} />,
            onSelect: onAskAgent,
          },
          { label: t("versionHistory"), icon: <History size={16} />, onSelect: onHistory },
          { label: t("import.title"), icon: <Upload size={16} />, onSelect: openFile },
          {
            label: t("export.title"),
            icon: <Download size={16} />,
            entries: [
              { label: t("export.pptx"), onSelect: exportAs("pptx") },
              { label: t("export.pdf"), onSelect: exportAs("pdf") },
              { label: t("export.images"), onSelect: exportAs("png") },
              { label: t("file.save", "保存为 Norvane 文件"), onSelect: () => void save() },
            ],
          },
        ]}
      />
    </>
  );
}

function DeckNotice({ session }: { session: SlideSession }) {
  // Keys without a prefix come from this namespace; the others name theirs, as in common:retry.
  const { t } = useTranslation("kivdoc");
  const { status, failure, project, saveStatus, saveMessage } = useStore(session.store);
  const note = (text: string) => <span className="truncate text-muted">{text}</span>;
  // Has to come before the check for ready: a deck that is gone isn't ready either and would
  // otherwise offer a retry in place of restoring. A deck in the trash can still have the status
  // ready, hence the second condition.
  if (status === "gone" || project?.trashed_at)
    return (
      <>
        {note(status === "gone" ? failure : t("context:editorActions.inTrash", { title: project?.name }))}
        <Button
          size="small"
          icon={<ArchiveRestore size={14} />}
          onClick={() => void restoreFromEditor("kivslide", session.projectId)}
        >
          {t("context:library.restore")}
        </Button>
      </>
    );
  if (status !== "ready")
    return (
      <>
        {note(failure)}
        <Button size="small" onClick={() => session.retry()}>
          {t("common:retry")}
        </Button>
      </>
    );
  // From here on the deck is ready. Archived goes before the role, so a viewer of an archived deck
  // isn't invited to ask for editing.
  if (project?.is_archived) return note(t("archived"));
  if (project?.role === "viewer")
    return (
      <>
        {note(t("viewOnly"))}
        <AskToEdit type="kivslide" id={session.projectId} />
      </>
    );
  // Needs both the unsaved status and a message; otherwise the bar stays without a notice.
  return saveStatus === "unsaved" && saveMessage ? note(saveMessage) : null;
}
