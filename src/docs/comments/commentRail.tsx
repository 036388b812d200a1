/*
 * Draws the side panel of comment threads while `comments.isOpen` is set. The editor's comment
 * marks give the order of the threads that stand in the text, `threads` gives their records, and
 * the two are joined, filtered by status and handed on as cards. Two effects react to requests
 * from outside: a newly active thread is scrolled into view, and a request for the answer field
 * moves the keyboard there.
 */
import { useEditorState } from "@tiptap/react";
import { X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CommentThreadRecord } from "#protocol/api/document.ts";
import type { CommentedPlace } from "#src/sharing/commentCards.tsx";
import { ThreadFilter, type ThreadFilterProps } from "#src/sharing/threadFilter.tsx";
import { Button, IconButton } from "#src/ui/button.tsx";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { threadsInOrder } from "./commentMarks.ts";
import { DocumentCards } from "./documentCards.tsx";
import { LostPlace } from "./lostPlace.tsx";
import { NewComment } from "./newComment.tsx";
import type { DocumentComments } from "./useDocumentComments.ts";

/** What people say, beside the words that it is about and in their order. It needs a pane that is a container. */
export function CommentRail({ comments }: { comments: DocumentComments }) {
  // The open rail is a component of its own, so closing it unmounts its state and effects: the
  // next opening starts with the filter at "open" again.
  return comments.isOpen && <OpenRail comments={comments} />;
}

function OpenRail({ comments }: { comments: DocumentComments }) {
  const { t } = useTranslation(["kivdoc", "record"]);
  const { threads, activeId, highlightedId, canComment, setOpen, isLoading, error, reload } = comments;
  const { focusRequest, returnToText } = comments;
  const [filter, setFilter] = useState<ThreadFilterProps["value"]>("open");
  // Follows the editor, not `threads`, because edits and changed marks can alter the order without
  // any record changing.
  const placed = useEditorState({
    editor: comments.editor,
    selector: ({ editor }) => threadsInOrder(editor.state),
  });
  const byId = new Map(threads.map((thread) => [thread.id, thread]));
  // An id without a record gives an empty array and drops out. With `placed` as b, a and `threads`
  // as a, b, c, this gives b, a; `others` gives c, and the list reads b, a, c.
  const inText = placed.flatMap((id) => byId.get(id) ?? []);
  // Threads on the whole document and those whose words have no place; they keep the order they
  // have in `threads`.
  const others = threads.filter(({ id }) => !placed.includes(id));
  const all = [...inText, ...others];
  const fits = (thread: CommentThreadRecord) => filter === "all" || thread.status === filter;
  // the one that somebody came for shows in any case
  const wanted = all.filter(
    (thread) => !fits(thread) && thread.messages.some(({ id }) => id === highlightedId),
  );
  // Threads in `wanted` fail the filter, so none is listed twice; they come last, even when their
  // words stand further up. The note goes to threads that should have a place in the text but have
  // none.
  const listed = [...all.filter(fits), ...wanted].map((thread): CommentedPlace => ({
    id: thread.id,
    comments: thread.messages,
    quote: thread.selected_text,
    note: thread.scope !== "document" && !placed.includes(thread.id) && (
      <LostPlace comments={comments} thread={thread} />
    ),
  }));

  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // The id goes through `CSS.escape` because it becomes part of a selector, where a quote or
    // backslash would otherwise break the query. A thread that the filter hides has no card, and
    // then nothing scrolls.
    const card = activeId && list.current!.querySelector(`[data-thread-id="${CSS.escape(activeId)}"]`);
    // With "nearest", a card that is already fully visible stays where it is.
    if (card) card.scrollIntoView({ block: "nearest" });
  }, [activeId]);

  useEffect(() => {
    // The effect depends on the request object itself, so asking twice for the same field takes a
    // new object.
    if (focusRequest?.field !== "answer") return;
    // behind one in which a comment is being changed
    const fields = list.current!.querySelectorAll<HTMLElement>("[aria-current] [role=textbox]");
    [...fields].at(-1)?.focus();
  }, [focusRequest]);

  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- its fields have the keyboard
    <aside
      onKeyDown={(event) => {
        // An Escape that something inside the rail has already used, and marked with
        // `preventDefault`, does not also send the person back to the text.
        if (event.key === "Escape" && !event.defaultPrevented) returnToText();
      }}
      aria-label={t("record:comments.title", "评论")}
      className="flex w-[296px] shrink-0 flex-col bg-surface pl-4 @max-[800px]/pane:absolute @max-[800px]/pane:inset-y-0 @max-[800px]/pane:right-0 @max-[800px]/pane:z-(--layer-panel) @max-[800px]/pane:border-l @max-[800px]/pane:border-line @max-[800px]/pane:shadow-floating"
    >
      <header className="flex h-10 shrink-0 items-center pr-2 select-none">
        <h2 className="flex-1 font-semibold">{t("record:comments.title", "评论")}</h2>
        <IconButton label={t("comments.close", "关闭评论")} onClick={() => setOpen(false)}>
          <X size={16} />
        </IconButton>
      </header>
      <ThreadFilter
        value={filter}
        onChange={setFilter}
        openCount={threads.filter(({ status }) => status === "open").length}
      />
      <div ref={list} className="-ml-1 min-h-0 flex-1 overflow-y-auto py-3 pr-4 pl-1">
        {error && (
          <div role="alert" className="mb-3 flex items-center gap-2 text-sm text-danger">
            <span className="min-w-0 flex-1">{error}</span>
            <Button size="small" onClick={() => void reload()}>
              {t("retry", "重试")}
            </Button>
          </div>
        )}
        <DocumentCards comments={comments} threads={listed} />
        {isLoading && <ListRowsSkeleton count={2} leadingShape="avatar" />}
        {listed.length === 0 && !isLoading && !error && (
          <EmptyState
            size="sm"
            title={t("record:comments.empty", "暂无评论")}
            description={canComment && t("comments.emptyHint", "选中文字即可评论")}
          />
        )}
      </div>
      {canComment && <NewComment comments={comments} />}
    </aside>
  );
}
