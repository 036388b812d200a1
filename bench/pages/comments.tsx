/*
 * Shows the comments panel with a made-up discussion, all of it held in the page's memory. `say`
 * builds the scene through `stored`, which takes the part of the server, and `Panel` starts from
 * that scene and answers each action by changing its own state. Language, texts, profiles and the
 * signed-in user are set up before the first render. Comments sent from the panel go through
 * `stored` too, so they have the same shape as the prepared ones.
 */
import { useState } from "react";
import { createRoot } from "react-dom/client";
import type { CommentRecord, CreateCommentRequest } from "#protocol/api/comment.ts";
import { newId } from "#protocol/ids.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { fillAccountsPort } from "#src/services/accountsPort.ts";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { CommentsSection, type CommentsSectionProps } from "#src/sharing/commentsSection.tsx";
import { mentionCandidate } from "#src/sharing/mentionCandidate.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";

/** Comments without host and backend: `npx vite`, then /bench/pages/comments.html?theme=dark&language=de-DE */
const query = new URLSearchParams(location.search);
document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

/**
 * The defaults only satisfy the types, since each pair is complete.
 */
const people = [
  ["tom", "Tom Okafor"],
  ["jonas", "Jonas Weber"],
  ["anna", "Anna Keller"],
  ["mira", "Mira Sandoval"],
  ["zhang", "张伟"],
].map(([id = "", nickname = ""]) => ({ id, nickname, username: id, avatar: "", revision: 1 }));
for (const person of people) useUserProfileCache.getState().upsertProfile(person);
// The panel's user is `jonas` in three places that must agree: here, in `can_delete`, and as the
// author of what is submitted.
fillAccountsPort({ userId: () => "jonas" });

/** A comment as the server would answer it. */
const stored = (
  author: string,
  request: CreateCommentRequest,
  before: readonly CommentRecord[],
): CommentRecord => {
  const id = newId();
  // Looks only among the comments given, so a parent must be stored before its replies. Without a
  // match the comment begins a thread of its own.
  const parent = before.find((comment) => comment.id === request.parent_id);
  const now = new Date().toISOString();
  // A reply takes over its parent's thread, not the parent's id. So Anna's answer to Jonas, who
  // answered Tom, still carries the id of Tom's comment as its thread. The author has to be one of
  // `people`, or the name lookup throws.
  return {
    id,
    thread_id: parent?.thread_id ?? id,
    parent_id: parent?.id ?? null,
    thread_status: "open",
    author_type: "user",
    author_user_id: author,
    author_name: people.find((person) => person.id === author)!.nickname,
    author_avatar: "",
    author_account_name: "",
    attachments: [],
    authorization_subject_name: null,
    agent_run_id: null,
    body: request.body,
    mention_user_ids: request.mention_user_ids ?? [],
    selected_text: "",
    reply_to: parent ? { author_name: parent.author_name, body: parent.body, is_deleted: false } : null,
    is_deleted: false,
    can_delete: author === "jonas",
    can_resolve: true,
    can_reopen: true,
    client_request_id: request.client_request_id ?? null,
    created_at: now,
    updated_at: now,
  };
};

const scene: CommentRecord[] = [];
/**
 * `more` overrides fields in the scene only; the comment returned is the one before that. Callers
 * use just its id to reply, which is the same in both.
 */
const say = (author: string, body: string, parent?: CommentRecord, more: Partial<CommentRecord> = {}) => {
  const comment = stored(author, { body, ...(parent && { parent_id: parent.id }) }, scene);
  scene.push({ ...comment, ...more });
  return comment;
};
const first = say(
  "tom",
  "The form works. I can’t test the dates: the calendar says the account has expired.",
);
const second = say("jonas", "@Anna Keller can you renew it? It’s the one in the shared safe.", first, {
  mention_user_ids: ["anna"],
});
say("anna", "Asked them. They promise it for Monday.", second);
say("tom", "Three steps, then?", first);
say("mira", "Should the second step show the price already? See https://example.org/prices.", undefined, {
  selected_text: "a single question at a time",
});
// The overrides turn a person's comment into one by an agent that acts for Mira.
say("mira", "已核对 12 条价格，@张伟 请确认。", undefined, {
  author_type: "agent",
  author_name: "Pellor",
  authorization_subject_name: "Mira Sandoval",
  agent_run_id: "run-7",
  mention_user_ids: ["zhang"],
});

function Panel() {
  const [comments, setComments] = useState(scene);
  const [filter, setFilter] = useState<NonNullable<CommentsSectionProps["filter"]>["value"]>("open");
  // Every comment carries the state of its thread, so all of them change together; otherwise the
  // filter would tear a thread apart.
  const change = (threadId: string, thread_status: CommentRecord["thread_status"]) =>
    setComments((now) => now.map((one) => (one.thread_id === threadId ? { ...one, thread_status } : one)));
  // A comment that reads `offline` is refused, which shows the panel's failure state. Deleting
  // only marks a comment, so its replies keep their parent. The count of 3 matches the threads the
  // scene opens with.
  return (
    <aside className="flex h-full w-[330px] flex-col border-r border-line bg-surface p-3">
      <CommentsSection
        comments={comments.filter(({ thread_status }) => filter === "all" || thread_status === filter)}
        candidates={people.map(mentionCandidate)}
        draftKey="record:bench"
        onSubmit={async (request) => {
          if (request.body === "offline") throw new Error("offline");
          setComments((now) => [...now, stored("jonas", request, now)]);
        }}
        onDelete={(id) =>
          setComments((now) => now.map((one) => (one.id === id ? { ...one, is_deleted: true } : one)))
        }
        onResolve={(threadId) => change(threadId, "resolved")}
        onReopen={(threadId) => change(threadId, "open")}
        filter={{ value: filter, onChange: setFilter, openCount: 3 }}
      />
    </aside>
  );
}

createRoot(document.getElementById("root")!).render(
  <TooltipProvider>
    <Panel />
  </TooltipProvider>,
);
