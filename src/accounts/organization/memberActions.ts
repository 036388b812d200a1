/*
 * Reads and changes an organisation's members and keeps the store's `members` in step for the
 * selected one. Loads go through `loads`, keyed by organisation, and write the list only if that
 * organisation is still selected when the answer comes. Role changes and removals show at once and
 * are undone or checked with the server if the request fails; an addition waits for the server and
 * then loads the list. A failed change is thrown to the caller, unless a removal turns out to have
 * worked.
 */
import type { OrganizationRole } from "#protocol/api/organization.ts";
import { singleFlight } from "#src/services/flow.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { MemberApiService, type OrganizationMember } from "../memberApi.ts";
import { log, messageOf, selections } from "./account.ts";
import type { MemberActions, OrganizationStore } from "./state.ts";

const loads = singleFlight<void>();

export function forgetMemberLoads(): void {
  loads.forget();
}

export function memberActions(store: OrganizationStore): MemberActions {
  const { get, change } = store;
  const isSelected = (organizationId: string) => get().selectedOrganization?.id === organizationId;

  return {
    loadMembers: (organizationId) => loads.run(organizationId, () => load(store, organizationId)),

    async addMember(organizationId, userId, role) {
      change({ isLoadingMembers: true, error: null });
      try {
        await MemberApiService.addMember(organizationId, { user_id: userId, role });
        log.info("Member added");
      } catch (error) {
        const message = messageOf(error, "Failed to add member");
        log.error("Failed to add member:", message);
        change({ error: message, isLoadingMembers: false });
        throw error;
      }
      // a load that began before doesn't know them yet
      if (loads.isRunning(organizationId)) await get().loadMembers(organizationId);
      // Asks again after any earlier load has ended, so the answer can include the new member. A
      // failure of this load lands in `error` and doesn't make the addition fail.
      await get().loadMembers(organizationId);
    },

    async updateMemberRole(organizationId, userId, role) {
      // Holds the old record only when the list on show is this organisation's; otherwise there is
      // nothing to change ahead or to put back.
      const before = isSelected(organizationId) && findMember(get().members, userId);
      if (before) change(withRole(userId, role));
      try {
        await MemberApiService.updateMemberRole(organizationId, userId, { role });
        log.info("Member role updated");
      } catch (error) {
        log.error("Failed to update member role:", error);
        // Puts back just the role, into the list as it is now, so other changes made meanwhile
        // survive. The selection is checked again because it may have moved during the request.
        if (before && isSelected(organizationId)) change(withRole(userId, before.role));
        throw error;
      }
    },

    applyMemberProfile: ({ id, nickname, username, avatar }) =>
      change(({ members }) => ({
        members: members.map((member) =>
          member.user_id === id
            ? { ...member, user: { ...member.user, nickname, username, avatar } }
            : member,
        ),
      })),

    async removeMember(organizationId, userId) {
      const isNewest = selections.watch();
      // The id alone isn't enough: after leaving and coming back it matches again, though the list
      // may have been loaded anew.
      const isCurrent = () => isNewest() && isSelected(organizationId);
      const removed = isCurrent() ? findMember(get().members, userId) : undefined;
      // Compares by object, so exactly the record kept in `removed` goes, and that same record can
      // be put back later.
      if (removed) change(({ members }) => ({ members: members.filter((member) => member !== removed) }));
      try {
        await MemberApiService.removeMember(organizationId, userId);
        log.info("Member removed");
      } catch (error) {
        log.error("Failed to remove member:", error);
        if (await isGoneAfterAll(userId)) return log.info("Member removal confirmed after request error");
        throw error;
      }

      /** Whether a member is gone although the request failed: it may have worked, and its answer got lost. */
      async function isGoneAfterAll(userId: string): Promise<boolean> {
        try {
          const { members } = await MemberApiService.getMembers(organizationId);
          // The server's list replaces the whole local one. If the member is still there, this
          // also undoes the early removal, and the original error is then thrown.
          if (isCurrent()) change({ members });
          return !findMember(members, userId);
        } catch (error) {
          log.warn("Failed to confirm member removal:", error);
          // Neither request gave an answer to rely on, so the member returns, at the end of the
          // list rather than in the old place. The search avoids a duplicate if another load has
          // brought them back already.
          if (removed && isCurrent() && !findMember(get().members, userId))
            change(({ members }) => ({ members: [...members, removed] }));
          return false;
        }
      }
    },
  };
}

async function load({ get, change }: OrganizationStore, organizationId: string): Promise<void> {
  const isSameAccount = watchAccount();
  change({ isLoadingMembers: true, error: null });
  try {
    const { members, total } = await MemberApiService.getMembers(organizationId);
    if (!isSameAccount()) return;
    const isSelected = get().selectedOrganization?.id === organizationId;
    // Spreading `false` adds nothing, so the answer for an organisation that is no longer selected
    // lowers the loading flag but leaves `members` alone.
    change({ ...(isSelected && { members }), isLoadingMembers: false });
    log.info("Members loaded:", total);
  } catch (error) {
    if (!isSameAccount()) return;
    const message = messageOf(error, "Failed to load members");
    log.error("Failed to load members:", message);
    change({ error: message, isLoadingMembers: false });
  }
}

const findMember = (members: readonly OrganizationMember[], userId: string) =>
  members.find(({ user_id }) => user_id === userId);

export const withRole =
  (userId: string, role: OrganizationRole) =>
  ({ members }: { members: readonly OrganizationMember[] }) => ({
    members: members.map((member) => (member.user_id === userId ? { ...member, role } : member)),
  });
