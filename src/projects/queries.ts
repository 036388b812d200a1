import { useQuery } from "@tanstack/react-query";
import { PROJECT, type ProjectMemberRecord, type ProjectRole } from "#protocol/api/project.ts";
import { apiService } from "#src/services/api.ts";

/** The first parts of the keys under which queries keep what belongs to a project; its id follows. */
export const PROJECT_PEOPLE = "project-people";
export const PROJECT_FEED = "project-feed";

const NOBODY: readonly ProjectMemberRecord[] = [];

export function useProjectMembers(projectId: string) {
  const { data, ...query } = useQuery({
    queryKey: [PROJECT_PEOPLE, projectId, "members"],
    queryFn: async () => (await apiService.call(PROJECT.MEMBERSHIPS(projectId))).memberships,
  });
  return { ...query, members: data ?? NOBODY };
}

/** Whether somebody to whom a task was given belongs to the project no longer. */
export function useHasLeft(projectId: string, userId: string): boolean {
  const { members, isPending } = useProjectMembers(projectId);
  return !isPending && !members.some(({ user_id }) => user_id === userId);
}

/** Whether somebody of this role may make tasks and take them. */
export const mayWork = (role: ProjectRole | null): boolean => role !== null && role !== "viewer";

/** Who may invite people, and name the project. */
export const mayManage = (role: ProjectRole | null): boolean => role === "owner" || role === "admin";

export const nameOfMember = ({ user }: Pick<ProjectMemberRecord, "user">): string =>
  user.nickname || user.username;
