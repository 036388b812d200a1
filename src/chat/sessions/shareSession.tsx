import { create } from "zustand";
import type { ChatSession } from "#protocol/api/chat.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";

const ShareSessionDialog = late(() => import("./share/shareSessionDialog.tsx"));

const useShareSessionStore = create<{ session: ChatSession | null }>()(() => ({ session: null }));

registerStoreReset("share-session", useShareSessionStore);

/** Asks with whom a task shall be shared, and how. */
export const openShareSession = (session: ChatSession): void => useShareSessionStore.setState({ session });

/** Stands in the window's frame, since rows and headers open it alike. */
export function ShareSessionHost() {
  const { session } = useShareSessionStore();
  if (!session) return null;
  return (
    <LateParts>
      <ShareSessionDialog
        key={session.id}
        session={session}
        onClose={() => useShareSessionStore.setState({ session: null })}
      />
    </LateParts>
  );
}

/**
 * Whether a session can be shared: nobody else belongs to a personal account, and a group's agent is asked in the
 * group.
 */
export const canShareSession = (
  session: ChatSession | undefined,
  { organizations } = useOrganizationStore.getState(),
): boolean =>
  organizations.some(({ id, type }) => id === session?.organization_id && type === "team") &&
  !session?.is_of_group;

export const useCanShareSession = (session: ChatSession | undefined): boolean =>
  useOrganizationStore((state) => canShareSession(session, state));
