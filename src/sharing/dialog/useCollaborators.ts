/*
 * Loads the collaborators of one resource and offers the calls that change them. Each change goes
 * to the server first and then triggers a refetch, so the list shown is the server's answer and
 * not a local guess. Approved access requests and access events for the same resource trigger that
 * refetch as well.
 */
import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import {
  type CollaboratorList,
  type InviteAnswer,
  RESOURCE_SHARING,
  type ResourceType,
  type SharedRole,
} from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { onResourceEvent } from "#src/spaces/resourceEvents.ts";
import { useResourceAccessRequestStore } from "../useResourceAccessRequestStore.ts";

/** The people with whom a resource is shared by name. What the changes throw, their caller says. */
export function useCollaborators(type: ResourceType, id: string) {
  // Read only as a signal: a new value reruns the effect below.
  const approvals = useResourceAccessRequestStore((state) => state.approvals);
  const {
    data: people,
    error,
    refetch,
  } = useQuery<CollaboratorList>({
    queryKey: ["collaborators", type, id],
    queryFn: () => apiService.call(RESOURCE_SHARING.COLLABORATORS(type, id)),
    gcTime: 0,
  });
  const reload = () => void refetch();
  useEffect(() => {
    // Zero is skipped, so a first mount doesn't fetch on top of the query's own request.
    if (approvals > 0) void refetch();
  }, [approvals, refetch]);
  // What onResourceEvent returns becomes the effect's cleanup, so another type or id drops the old
  // subscription.
  useEffect(
    () =>
      onResourceEvent(type, ({ type: change, resource_id }) => {
        // this person may do more now, or less
        if (resource_id === id && change.startsWith("resource_access_")) void refetch();
      }),
    [type, id, refetch],
  );

  return {
    /** The people who have the thing; nothing until they are known. */
    people,
    error,
    reload,
    async invite(userIds: readonly string[], permission: SharedRole): Promise<InviteAnswer> {
      const body = { user_ids: userIds, permission };
      const answer = await apiService.call(RESOURCE_SHARING.INVITE(type, id), { body });
      // Not awaited: the caller has its answer before the list is renewed. A failed call throws
      // above and skips this.
      reload();
      return answer;
    },
    async updatePermission(userId: string, permission: SharedRole): Promise<void> {
      const request = { method: "PATCH", body: { permission } } as const;
      await apiService.call(RESOURCE_SHARING.UPDATE_COLLABORATOR(type, id, userId), request);
      reload();
    },
    async remove(userId: string): Promise<void> {
      await apiService.call(RESOURCE_SHARING.REMOVE_COLLABORATOR(type, id, userId), { method: "DELETE" });
      reload();
    },
  };
}
