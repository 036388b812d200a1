/*
 * Lists the shares of one conversation, split by the person's part in them. useSessionShares
 * fetches them by the conversation's id; failure, waiting and an empty list each return early, and
 * what remains goes into two groups of cards, received before given.
 */
import { useTranslation } from "react-i18next";
import type { SessionShareDetail } from "#protocol/api/sessionShare.ts";
import { useSessionShares } from "#src/chat/sessions/useSessionShares.ts";
import { EmptyState } from "#src/ui/emptyState.tsx";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { IMConversation } from "../model/conversations.ts";
import { ShareCard } from "./collaborationCard.tsx";

/** The tasks that two people have shared with each other. */
export function ImSharedSessionsPane({ conversation }: { conversation: IMConversation }) {
  const { t } = useTranslation("kivchat");
  const { data: shares, error, refetch } = useSessionShares({ conversation_id: conversation.id });
  // Takes shares as possibly missing because it is declared above the check for them; its calls
  // come after that check.
  const of = (role: SessionShareDetail["role"]) => shares?.filter((share) => share.role === role) ?? [];
  // The failure is tested before the data, so it takes the place of the list even if shares are at
  // hand.
  if (error)
    return <LoadFailure title={t("sharedSessionsLoadFailed", "加载共享任务失败")} onRetry={refetch} />;
  if (!shares) return <Spinner size={20} late className="m-auto text-muted" />;
  // An empty answer is told apart from one still awaited: undefined gives the spinner above, an
  // empty array this hint.
  if (shares.length === 0)
    return (
      <EmptyState
        className="m-auto"
        title={t("sharedSessionsEmpty", "还没有共享任务")}
        description={t("sharedSessionsHint", "你和对方在此共享的任务")}
      />
    );
  return (
    <div className="min-h-0 flex-1 overflow-y-auto">
      <div className="mx-auto flex w-full max-w-190 flex-col gap-5 px-5 py-4">
        <Group title={t("sharedSessionsIncoming", "共享给我的")} shares={of("recipient")} />
        <Group title={t("sharedSessionsOutgoing", "我共享的")} shares={of("owner")} />
      </div>
    </div>
  );
}

function Group({ title, shares }: { title: string; shares: readonly SessionShareDetail[] }) {
  // With shares in one direction only, the other group vanishes together with its heading.
  if (shares.length === 0) return null;
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h2 className="font-semibold">{title}</h2>
      {shares.map(({ id, version, session_title }) => (
        <ShareCard key={id} shareId={id} version={version} title={session_title} />
      ))}
    </section>
  );
}
