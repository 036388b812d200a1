/*
 * Finds the conversation that belongs to a project, sees to it that the store holds it, and shows
 * the chat panel for it. The query keeps only the id; the conversation is read from the store, so
 * changes made there reach this page.
 */
import { useQuery } from "@tanstack/react-query";
import { useTranslation } from "react-i18next";
import { IM } from "#protocol/api/im.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { LoadFailure } from "#src/ui/notices.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import { KivChatPanel } from "../kivChatPanel.tsx";
import { useConversation } from "../useConversations.ts";
import { useIMStore } from "../useIMStore.ts";

/** What the members of a project say to each other, on the project's own page. */
export default function ProjectDiscussion({
  projectId,
  isInSight,
}: {
  projectId: string;
  isInSight: boolean;
}) {
  const { t } = useTranslation("project");
  const { data, error, refetch, isFetching } = useQuery({
    queryKey: ["project-conversation", projectId],
    // The id is handed out only after the store's own call has ended, so a failure of either step
    // shows the same notice, and its retry runs both again.
    queryFn: async () => {
      const { conversation_id: id } = await apiService.call(IM.OF_PROJECT(projectId), { method: "POST" });
      await useIMStore.getState().ensureConversation(id);
      return id;
    },
    staleTime: Infinity,
  });
  const conversation = useConversation(data ?? null);
  if (error)
    return (
      <div className="p-5">
        <LoadFailure
          title={failureText(error, t("discussionFailed", "讨论加载失败"))}
          onRetry={() => void refetch()}
          isRetrying={isFetching}
        />
      </div>
    );
  // Covers the wait for the id as well as an id for which the store has no conversation.
  if (!conversation) return <Spinner late className="m-auto" />;
  return <KivChatPanel conversationId={conversation.id} isInSight={isInSight} />;
}
