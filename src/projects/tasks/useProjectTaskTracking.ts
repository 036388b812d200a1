import { useEffect } from "react";
import { PROJECT_EVENT, projectTopic } from "#protocol/api/project.ts";
import { PROJECT_TASK_EVENT } from "#protocol/api/projectTask.ts";
import { useGatewayTopicSubscription } from "#src/realtime/topics.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { PROJECT_FEED, PROJECT_PEOPLE } from "../queries.ts";
import { useProjectTaskStore } from "./useProjectTaskStore.ts";

/** Keeps a project's tasks and members as the server has them, for as long as it is in sight. */
export function useProjectTaskTracking(projectId: string | null): void {
  useEffect(() => {
    if (!projectId) return;
    const { trackProject, fetchTasks, fetchInbox } = useProjectTaskStore.getState();
    trackProject(projectId);
    void fetchTasks(projectId);
    void fetchInbox(projectId);
    // nobody has told this window what happened meanwhile
    readPeopleAndFeed(projectId);
  }, [projectId]);

  const readAgain = () => {
    void useProjectTaskStore.getState().revalidateProject(projectId!);
    readPeopleAndFeed(projectId!);
  };
  useGatewayTopicSubscription({
    topic: projectId && projectTopic(projectId),
    onEvent({ type, payload = {} }) {
      if (type === PROJECT_TASK_EVENT.INVALIDATED) useProjectTaskStore.getState().applyInvalidation(payload);
      if (type === PROJECT_EVENT.MEMBERS_CHANGED)
        void queryClient.invalidateQueries({ queryKey: [PROJECT_PEOPLE, projectId] });
      // whatever happens to a project is told in its feed, too
      void queryClient.invalidateQueries({ queryKey: [PROJECT_FEED, projectId] });
    },
    onReconnected: ({ complete }) => complete || readAgain(),
    logPrefix: "ProjectTasks",
  });
}

function readPeopleAndFeed(projectId: string): void {
  for (const kind of [PROJECT_PEOPLE, PROJECT_FEED])
    void queryClient.invalidateQueries({ queryKey: [kind, projectId] });
}
