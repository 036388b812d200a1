import { useQuery } from "@tanstack/react-query";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { PROJECT_TASK, type ProjectTaskRecord } from "#protocol/api/projectTask.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { toast } from "#src/ui/toast.tsx";
import { useProjectTaskStore } from "./useProjectTaskStore.ts";

const TASK = "project-task";

/** A task as a whole. What the board has of it shows meanwhile, and goes on showing when the rest can't be read. */
export function useTask(projectId: string, taskId: string) {
  const listed = useProjectTaskStore((state) =>
    state.byProjectId[projectId]?.tasks.find(({ id }) => id === taskId),
  );
  // each change that the window hears of is another question
  const version = useProjectTaskStore((state) => state.appliedVersionByTaskId[taskId]);
  const query = useQuery({
    queryKey: [TASK, projectId, taskId, version],
    queryFn: () => apiService.call(PROJECT_TASK.DETAIL(projectId, taskId)),
    placeholderData: (before) => (before?.id === taskId ? before : undefined),
  });
  const { data } = query;
  return { ...query, task: data && data.version >= (listed?.version ?? 0) ? data : (listed ?? data) };
}

/** What somebody does with a task. A failure is told in a toast; the answer is the task as it is then, or null. */
export function useTaskAction() {
  const { t } = useTranslation("project");
  const [busyKey, setBusyKey] = useState<string | null>(null);
  const act = async (
    key: string,
    request: () => Promise<ProjectTaskRecord>,
    success?: string,
  ): Promise<ProjectTaskRecord | null> => {
    if (busyKey) return null;
    setBusyKey(key);
    try {
      const task = await request();
      useProjectTaskStore.getState().takeIn(task);
      void queryClient.invalidateQueries({ queryKey: [TASK, task.project_id, task.id] });
      if (success) toast.success(success);
      return task;
    } catch (error) {
      toast.error(failureText(error, t("task.actionFailed", "操作失败，请重试")));
      return null;
    } finally {
      setBusyKey(null);
    }
  };
  return { busyKey, act };
}
