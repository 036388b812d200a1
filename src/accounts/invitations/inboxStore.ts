import { create } from "zustand";
import { failureText } from "#src/services/failureText.ts";
import { latestOnly } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";
import { type OrganizationInvitation, OrganizationInvitationApi } from "../invitationApi.ts";

interface InvitationInboxState {
  /** Invitations to organisations that the signed-in user has not answered. */
  pending: readonly OrganizationInvitation[];
  /** The one that is open for an answer. */
  activeInvitation: OrganizationInvitation | null;
  listOpen: boolean;
  isLoading: boolean;
  /** Whether the person came from the list, to which they then go back. */
  cameFromList: boolean;
  /** The new list, or the old one when it could not be loaded. Never fails. */
  refreshPending(): Promise<readonly OrganizationInvitation[]>;
  selectInvitation(invitation: OrganizationInvitation): void;
  /** Opens an invitation, also one that has arrived since the last load. */
  openByInvitationId(invitationId: string): Promise<void>;
  openFromNotification(notification: { target: { id: string } }): Promise<void>;
  closeResponse(): void;
  closeList(): void;
  /** Called when the active invitation has its answer. */
  onResponded(): void;
}

const EMPTY = { pending: [], activeInvitation: null, listOpen: false, isLoading: false, cameFromList: false };

const log = createLogger("InvitationInbox");
const loads = latestOnly();

export const useInvitationInboxStore = create<InvitationInboxState>()((set, get) => {
  /** An emptied list closes, or it would come back by itself with the next invitation. */
  const take = (pending: readonly OrganizationInvitation[]) =>
    set(({ listOpen }) => ({ pending, listOpen: listOpen && pending.length > 0 }));

  async function load(): Promise<readonly OrganizationInvitation[]> {
    const isLatest = loads.start();
    set({ isLoading: true });
    try {
      const pending = await OrganizationInvitationApi.listMyPendingInvitations();
      if (isLatest()) take(pending);
    } finally {
      if (isLatest()) set({ isLoading: false });
    }
    return get().pending;
  }

  return {
    ...EMPTY,

    async refreshPending() {
      try {
        return await load();
      } catch (error) {
        log.warn("the invitations could not be loaded:", error);
        return get().pending;
      }
    },

    selectInvitation: (activeInvitation) =>
      set(({ listOpen }) => ({ activeInvitation, cameFromList: listOpen, listOpen: false })),

    async openByInvitationId(invitationId) {
      const find = () => get().pending.find(({ id }) => id === invitationId);
      try {
        if (!find()) await load();
      } catch (error) {
        const whatFailed = i18n.t("organization:invitation.errors.listFailed");
        return void toast.error(failureText(error, whatFailed));
      }
      const invitation = find();
      if (invitation) get().selectInvitation(invitation);
      else tellHandled();
    },

    openFromNotification: ({ target }) => get().openByInvitationId(target.id),
    closeResponse: () =>
      set(({ cameFromList, pending }) => ({
        activeInvitation: null,
        listOpen: cameFromList && pending.length > 0,
      })),
    closeList: () => set({ listOpen: false }),

    onResponded() {
      const answered = get().activeInvitation;
      get().closeResponse();
      take(get().pending.filter(({ id }) => id !== answered?.id));
      void get().refreshPending();
    },
  };
});

export function resetInvitationInbox(): void {
  loads.cancel();
  useInvitationInboxStore.setState(EMPTY);
}

function tellHandled(): void {
  const title = i18n.t("common:notification.invitation.alreadyHandledTitle");
  toast.info(i18n.t("common:notification.invitation.alreadyHandledDescription"), { title });
}

registerResetAction("invitation-inbox", "reset", resetInvitationInbox);
registerResetAction("invitation-inbox", "reconnected", async () => {
  await useInvitationInboxStore.getState().refreshPending();
});
