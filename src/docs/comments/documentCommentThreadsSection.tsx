/*
 * Lists the threads with scope "document" under a filter of its own, with a composer for new ones
 * below. It draws on the same `comments` object as the rail and gives way to it while `isOpen` is
 * set.
 */
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { CommentComposer } from "#src/sharing/commentComposer.tsx";
import { ThreadFilter, type ThreadFilterProps } from "#src/sharing/threadFilter.tsx";
import { DocumentCards } from "./documentCards.tsx";
import type { DocumentComments } from "./useDocumentComments.ts";

/**
 * What people say about the document as a whole, below its text. Once all of it is resolved, or while the rail shows it,
 * the page ends with its text.
 */
export function DocumentCommentThreadsSection({ comments }: { comments: DocumentComments }) {
  const { t } = useTranslation("kivdoc");
  const { documentId, threads, isOpen, canComment, create, writing } = comments;
  // The filter lives above the early return, so the choice outlasts a time in which the rail is
  // open and this section draws nothing.
  const [filter, setFilter] = useState<ThreadFilterProps["value"]>("open");
  const listed = threads.filter(
    ({ scope, status }) => scope === "document" && (filter === "all" || status === filter),
  );
  // An empty list hides the section under "open" alone. If somebody picks another filter and
  // nothing matches, the heading and the filter have to stay, or there would be no way to switch
  // back.
  if (isOpen || (filter === "open" && listed.length === 0)) return null;
  return (
    <section
      aria-labelledby={`comments-${documentId}`}
      className="kivdoc-comments mx-auto flex max-w-[720px] flex-col gap-3 border-t border-line pt-6 pb-16"
    >
      <div className="flex items-center justify-between">
        <h2 id={`comments-${documentId}`} className="font-semibold">
          {t("comments.title", "全文评论")}
        </h2>
        <ThreadFilter value={filter} onChange={setFilter} />
      </div>
      <DocumentCards
        comments={comments}
        threads={listed.map(({ id, messages }) => ({ id, comments: messages, quote: "" }))}
      />
      {listed.length === 0 && <p className="text-muted">{t("comments.noneOnDocument", "暂无全文评论")}</p>}
      {canComment && (
        <CommentComposer
          isLow
          draftKey={`kivdoc:${documentId}:document`}
          placeholder={t("comments.new", "添加评论…")}
          onSubmit={(comment) => create(comment, null)}
          {...writing}
        />
      )}
    </section>
  );
}
