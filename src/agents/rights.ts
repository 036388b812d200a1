import { useAuthStore } from "#src/accounts/authStore.ts";
import { useHasRole } from "#src/accounts/ownRole.ts";
import type { Agent } from "#src/spaces/useAgentStore.ts";

export const useHasEditorRole = (): boolean => useHasRole("editor");

export const useMayCreateAgents = useHasEditorRole;

/** What holds for everybody who works with an agent, its maker, admins and owners change. */
export function useMayChangeAgent({ user_id }: Pick<Agent, "user_id">): boolean {
  const userId = useAuthStore((state) => state.user?.id);
  const isLeading = useHasRole("admin");
  return (user_id !== null && user_id === userId) || isLeading;
}
