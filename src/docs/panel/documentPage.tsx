/*
 * Lays out one open document as bar, cover, icon, title, body, comments and history, and wires
 * them to a session that the caller hands in. What shows comes from the session's store; changes
 * to icon and cover go back through its update, which reports failures as toasts. Text lives in
 * the session's editor, which body, navigation and pane actions share. The store's generation keys
 * body, navigation and portals, so a new generation mounts these afresh while the page around them
 * stays. Once mounted, the body may take the caret to the title and write there what was typed
 * ahead.
 */
import type { Editor } from "@tiptap/core";
import { ImageIcon } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { useTranslation } from "react-i18next";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import type { UpdateDocumentRequest } from "#protocol/api/document.ts";
import { failureText } from "#src/services/failureText.ts";
import { useSpaceContextTabsStore } from "#src/shell/useSpaceContextTabsStore.ts";
import { DocumentVersionPreview } from "#src/versions/documentVersionPreview.tsx";
import { useResourceVersionPanel } from "#src/versions/useResourceVersionPanel.tsx";
import { Button } from "#src/ui/button.tsx";
import { mayTakeFocus } from "#src/ui/focus.ts";
import { printable } from "#src/ui/print.ts";
import { toast } from "#src/ui/toast.tsx";
import { takeTypedAhead } from "#src/ui/typedAhead.ts";
import { useKeptScroll } from "#src/ui/useKeptScroll.ts";
import "../blocks/blocks.css";
import { chooseFiles } from "../blocks/chooseFiles.ts";
import { addHtmlFiles } from "../blocks/html/htmlBlock.ts";
import { addPictures, reuploadOfflineImages, tellSent } from "../blocks/images/addImages.ts";
import { ImageTools } from "../blocks/images/imageTools.tsx";
import { CanEdit } from "../blocks/paneState.ts";
import { TablePicker } from "../blocks/tables/tablePicker.tsx";
import { CommentRail } from "../comments/commentRail.tsx";
import { DocumentCommentThreadsSection } from "../comments/documentCommentThreadsSection.tsx";
import { SendToChatButton, StartCommentButton } from "../comments/selectionButtons.tsx";
import { useDocumentComments, type WantedComment } from "../comments/useDocumentComments.ts";
import { DocumentBody } from "../editor/documentBody.tsx";
import { DocumentNavigation } from "../editor/documentNavigation.tsx";
import { usePaneActions } from "../editor/paneActions.ts";
import { DocumentPortals, type DocumentSession } from "../session/session.ts";
import { DocumentBar } from "./documentBar.tsx";
import { DocumentCover } from "./documentCover.tsx";
import { DocumentIcon } from "./documentIcon.tsx";
import { DocumentTitle, useWayToTitle } from "./documentTitle.tsx";
import { CoverUploadError, uploadDocumentCover } from "./uploadCover.ts";
import { useReveal } from "./useReveal.ts";

export interface DocumentPageProps extends WantedComment {
  session: DocumentSession;
  isReadonly: boolean;
  focusTitle: boolean;
  /** Whether the history shows at once, as somebody came to see what the document was. */
  showHistory: boolean;
}

/** A document to read and to write: one quiet bar, below it the page. */
export function DocumentPage({
  session,
  isReadonly,
  focusTitle,
  showHistory,
  ...wantedComment
}: DocumentPageProps) {
  const { t } = useTranslation(["kivdoc", "collab"]);
  // The selector builds a new object at each call. Comparing it shallowly keeps the page from
  // rendering again when other parts of the state change, such as the save state.
  const {
    document,
    generation,
    canEdit: mayEdit,
  } = useStore(
    session.store,
    useShallow(({ document, generation, canEdit }) => ({ document, generation, canEdit })),
  );
  // Two conditions meet here: what the session allows and what this pane is for. Everything below
  // goes by this value, not by mayEdit alone.
  const canEdit = mayEdit && !isReadonly;
  useReadonly(session, isReadonly);
  // This one ref is handed to the comments, the body and the navigation as well, so all of them
  // work with the same scrolling element.
  const scroller = useKeptScroll(`kivdoc/${session.documentId}`);
  const title = useRef<HTMLTextAreaElement>(null);
  // The history gets the combined right, so a pane that only shows the document can't change it
  // from there either. An empty title gets the same fallback name as a missing one.
  const history = useResourceVersionPanel({
    resourceType: "kivdoc",
    resourceId: session.documentId,
    resourceName: document?.title || t("untitledDocument", "未命名文档"),
    isReadonly: !canEdit,
    DiffPreview: DocumentVersionPreview,
    isWanted: showHistory,
  });
  // The order matters: the version is kept only after the session has settled. If that fails or
  // takes longer than SAVE_MS, keep is never reached and the person sees the failure as a toast.
  const saveVersion = async () => {
    try {
      await session.settled(SAVE_MS);
      await history.keep();
    } catch (error) {
      toast.error(failureText(error, t("collab:version.saveVersionFailed", "保存版本失败")));
    }
  };
  // Without the right to edit, the action is passed as undefined instead of a function that would
  // fail. Body registers the remaining actions for the same editor.
  usePaneActions(session.editor, { saveVersion: canEdit ? () => void saveVersion() : undefined });
  useTabLook(session.documentId, document?.title, document?.icon);
  const comments = useDocumentComments(session, session.editor, scroller, wantedComment);

  // Returns nothing to wait for, so the cover and icon controls can call it straight from their
  // events. A rejected update ends here as a toast.
  const change = (fields: UpdateDocumentRequest) =>
    void session
      .update(fields)
      .catch((error: unknown) => toast.error(failureText(error, t("saveFailed", "保存失败"))));
  // Serves both the button that adds a first cover and the cover's own control for choosing
  // another.
  const pickCover = () =>
    chooseFiles("image/*", ([file]) => {
      // The list of chosen files can be empty, in which case there is nothing to upload.
      if (!file) return;
      uploadDocumentCover(session, file).catch((error: unknown) => {
        // Only a CoverUploadError of stage "save" means that the document couldn't take the cover.
        // Every other error, of whatever class, is told as a failed picture upload.
        const failed =
          error instanceof CoverUploadError && error.stage === "save"
            ? t("coverSaveFailed", "封面保存失败")
            : t("imageUploadFailed", "图片上传失败");
        toast.error(failed, { title: failed, description: failureText(error, file.name) });
      });
    });

  return (
    <div className="relative flex min-h-0 flex-1 flex-col bg-surface">
      <DocumentBar
        session={session}
        canEdit={canEdit}
        titleRef={title}
        comments={{ isOpen: comments.isOpen, onToggle: () => comments.setOpen(!comments.isOpen) }}
        onHistory={history.open}
      />
      <div className="@container/pane relative flex min-h-0 flex-1">
        <div className="relative min-h-0 min-w-0 flex-1">
          <div ref={scroller} className="relative h-full overflow-auto px-14 [scrollbar-gutter:stable]">
            <div ref={printable} className="mx-auto max-w-[720px] pt-2">
              {document && (
                <div className="group/head">
                  <DocumentCover
                    document={document}
                    pictures={session.scope.pictures}
                    canEdit={canEdit}
                    onChange={change}
                    onPick={pickCover}
                  />
                  <div className="flex min-h-8 items-end gap-1 pt-2">
                    {document.icon && (
                      <DocumentIcon
                        icon={document.icon}
                        canEdit={canEdit}
                        onChange={(icon) => change({ icon })}
                      />
                    )}
                    {canEdit && (
                      <div className="-ml-2 flex flex-wrap gap-1 opacity-0 transition-opacity duration-(--motion-fast) focus-within:opacity-100 group-hover/head:opacity-100 has-data-[state=open]:opacity-100">
                        {!document.icon && (
                          <DocumentIcon icon="" canEdit onChange={(icon) => change({ icon })} />
                        )}
                        {!document.cover_image && (
                          <Button
                            variant="quiet"
                            size="small"
                            icon={<ImageIcon size={14} />}
                            onClick={pickCover}
                          >
                            {t("addCover", "添加封面")}
                          </Button>
                        )}
                      </div>
                    )}
                  </div>
                  <DocumentTitle session={session} canEdit={canEdit} titleRef={title} />
                </div>
              )}
              <Body
                key={generation}
                {...{ session, focusTitle, canEdit }}
                canComment={comments.canComment}
                scrollerRef={scroller}
                titleRef={title}
              />
            </div>
            <DocumentCommentThreadsSection comments={comments} />
          </div>
          <DocumentNavigation key={generation} editor={session.editor} scrollerRef={scroller} />
        </div>
        <CommentRail comments={comments} />
      </div>
      <CanEdit value={canEdit}>
        <DocumentPortals key={`portals ${generation}`} portals={session.portals} />
      </CanEdit>
      {history.panel}
    </div>
  );
}

interface BodyProps {
  session: DocumentSession;
  focusTitle: boolean;
  canEdit: boolean;
  canComment: boolean;
  scrollerRef: React.RefObject<HTMLDivElement | null>;
  titleRef: React.RefObject<HTMLTextAreaElement | null>;
}

/**
 * DocumentPage keys this by generation, so the hooks and effects below start anew with each
 * generation, including the choice of whether to take the focus.
 */
function Body({ session, focusTitle, canEdit, canComment, scrollerRef, titleRef }: BodyProps) {
  const { t } = useTranslation("kivdoc");
  const { editor, element, scope } = session;
  const document = useStore(session.store, (state) => state.document);
  useWayToTitle(editor, titleRef);
  useReveal(session.documentId, editor);
  usePaneActions(editor, {
    // Success is told only when the session has settled within SAVE_MS; a rejection, a late one
    // included, shows the failure instead.
    save: () =>
      void session.settled(SAVE_MS).then(
        () => toast.success(t("saveSaved", "已保存")),
        (error: unknown) => toast.error(failureText(error, t("saveFailed", "保存失败"))),
      ),
    addImages: (files, position) => addPictures(scope, files, position),
    // Chosen pictures take the same way as those handed to addImages. The position is the one
    // given when the chooser was opened.
    pickImage: (position) => chooseFiles("image/*", (files) => addPictures(scope, files, position)),
    pickPage: (position) => chooseFiles(".html,.htm", (files) => void addHtmlFiles(scope, files, position)),
  });
  // An effect event reads the latest canEdit and focusTitle without making them dependencies.
  // Otherwise a change of rights while somebody is writing could pull the caret to the title.
  const begin = useEffectEvent(() => {
    // New means that both text and title are empty. Such a document gets the caret even without
    // focusTitle, but then only if mayTakeFocus agrees. A document with a title and no text is not
    // new.
    const isNew = editor.isEmpty && !session.store.getState().document?.title;
    if (!canEdit || !(focusTitle || isNew)) return;
    // one that only comes back with the window takes the keyboard from nobody
    if (!focusTitle && !mayTakeFocus()) return;
    // The focus has to come first, because the typed text is inserted into whichever element has
    // it.
    titleRef.current?.focus();
    writeTypedAhead(editor);
  });
  // Runs after mounting and again only if the scope changes. Pictures left from an offline time
  // are sent whether or not the title took the focus, as begin returning early doesn't stop this.
  useEffect(() => {
    begin();
    void reuploadOfflineImages(scope).then(tellSent);
  }, [scope]);
  return (
    <div className="mt-3">
      <DocumentBody
        editor={editor}
        element={element}
        scrollerRef={scrollerRef}
        selectionTools={
          <>
            {canComment && <StartCommentButton editor={editor} />}
            {document && <SendToChatButton editor={editor} document={document} />}
          </>
        }
        imageTools={
          <>
            <ImageTools editor={editor} />
            {canComment && <StartCommentButton editor={editor} />}
          </>
        }
      />
      <TablePicker editor={editor} organizationId={document?.organization_id ?? null} />
    </div>
  );
}

/**
 * The longest wait, in milliseconds, for the session to settle, both for a plain save and before a
 * version is kept.
 */
const SAVE_MS = 10_000;

/** Into the title, where the caret is; further lines are the text's. */
function writeTypedAhead(editor: Editor): void {
  // Splitting yields at least one part. "Plan\nfirst\nsecond" gives the title "Plan" and the lines
  // "first" and "second"; with nothing typed, title is empty, lines has no entries, and neither
  // step below does anything.
  const [title, ...lines] = takeTypedAhead().split("\n");
  // as if it were typed now: the title hears of it, and it can be taken back
  if (title) window.document.execCommand("insertText", false, title);
  // From here on the keyboard belongs to the text, so that what is typed next follows the last
  // line and doesn't land in the title.
  if (lines.length > 0) editor.view.focus();
  for (const [at, line] of lines.entries()) {
    // The first line goes where the selection already is; each later one gets a block of its own.
    // An empty line between two others thus leaves an empty block.
    if (at > 0) editor.commands.splitBlock();
    // The state is read anew at each turn, since a transaction must start from the view's current
    // document and both the split and the previous insertion have changed it.
    editor.view.dispatch(editor.state.tr.insertText(line));
  }
}

/** Keeps a pane from being written in that only shows the document, whatever the person may do elsewhere. */
function useReadonly({ store, editor }: DocumentSession, isReadonly: boolean): void {
  const canEdit = useStore(store, (state) => state.canEdit);
  // canEdit is a dependency so that the editor is shut again when the session regains the right to
  // edit while this pane is open. The second argument keeps setEditable from emitting an update,
  // as no content has changed.
  useEffect(() => {
    if (!isReadonly || !canEdit) return undefined;
    editor.setEditable(false, false);
    // On leaving, the editor goes back to what the store says at that moment, not to the value
    // from when the effect ran. If the right was lost meanwhile, the editor stays shut.
    return () => editor.setEditable(store.getState().canEdit, false);
  }, [store, editor, isReadonly, canEdit]);
}

/** Has the document's tabs bear its name and sign, whoever has changed them. */
function useTabLook(id: string, title: string | undefined, icon: string | undefined): void {
  // Undefined means that no document is there yet, so the tab keeps the look it has. An icon that
  // was removed is told by a call without the icon field.
  useEffect(() => {
    const { syncOpenResourceTabTitle, syncOpenResourceTabIcon } = useSpaceContextTabsStore.getState();
    if (title !== undefined) syncOpenResourceTabTitle({ type: "kivdoc", id, title });
    if (icon !== undefined) syncOpenResourceTabIcon({ type: "kivdoc", id, ...(icon && { icon }) });
  }, [id, title, icon]);
}
