import { useEffect, useState } from "react";
import {
  type Collaborator,
  type InviteAnswer,
  RESOURCE_SHARING,
  type ResourceType,
  type SharedRole,
} from "#protocol/api/resource.ts";
import { apiService } from "#src/services/api.ts";
import { useResourceAccessRequestStore } from "../useResourceAccessRequestStore.ts";

interface People {
  owner: Collaborator | null;
  collaborators: readonly Collaborator[];
}

/** With whom a resource is shared by name. What the changes throw, their caller says. */
export function useCollaborators(type: ResourceType, id: string) {
  const [people, setPeople] = useState<People>();
  const [error, setError] = useState<unknown>();
  const [reads, setReads] = useState(0);
  const approvals = useResourceAccessRequestStore((state) => state.approvals);
  useEffect(() => {
    let isCurrent = true;
    apiService.call(RESOURCE_SHARING.COLLABORATORS(type, id)).then(
      (answer) => {
        if (!isCurrent) return;
        setPeople(answer);
        setError(undefined);
      },
      (reason: unknown) => isCurrent && setError(reason),
    );
    return () => {
      isCurrent = false;
    };
  }, [type, id, reads, approvals]);
  const reload = () => setReads((count) => count + 1);

  return {
    /** Nothing until they are known. */
    people,
    error,
    reload,
    async invite(userIds: readonly string[], permission: SharedRole): Promise<InviteAnswer> {
      const body = { user_ids: userIds, permission };
      const answer = await apiService.call(RESOURCE_SHARING.INVITE(type, id), { body });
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
