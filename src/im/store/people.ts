/*
 * Keeps the store's members and labels in step with the server. Member changes go to the server
 * first and then read the conversation again, while a changed set of labels on a conversation
 * shows at once and is taken back if the call fails. Changes to a label itself wait for the
 * server, then reach the label list and the copies that conversations carry.
 */
import { IM } from "#protocol/api/im.ts";
import { useUserProfileCache } from "#src/accounts/userProfileCache.ts";
import { apiService } from "#src/services/api.ts";
import { latestOnly, singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { type IMConversationMember, type IMLabel, MENTION_LABEL } from "../model/conversations.ts";
import { withConversation } from "./changes.ts";
import type { IMStoreApi, PeopleActions } from "./state.ts";

const log = createLogger("IM");
const memberReadings = singleFlight<void>();
/**
 * One counter for all organizations, so a load for a second one also outdates the first one's
 * answer.
 */
const labelReadings = latestOnly();

export const peopleActions = ({ get, set }: IMStoreApi): PeopleActions => {
  const setLabels = (conversationId: string, labels: readonly IMLabel[]) =>
    set((state) => withConversation(state, conversationId, { labels: [...labels] }));
  const labelsOf = (conversationId: string) =>
    get().conversations.find(({ id }) => id === conversationId)?.labels ?? [];

  // Shows the new labels before the server has them. The error is thrown on after the rollback, so
  // callers still learn of it.
  async function changeLabels(conversationId: string, labels: readonly IMLabel[]): Promise<void> {
    // Must be read before `setLabels` below, or the rollback would restore the new labels.
    const before = labelsOf(conversationId);
    const isSameAccount = watchAccount();
    setLabels(conversationId, labels);
    try {
      // The server gets the whole list, not the difference: adding c to a and b sends a, b, c.
      const body = { label_ids: labels.map(({ id }) => id) };
      const conversation = await apiService.call(IM.MINE(conversationId), { method: "PATCH", body });
      if (isSameAccount()) setLabels(conversationId, conversation.labels);
    } catch (error) {
      if (isSameAccount()) setLabels(conversationId, before);
      throw error;
    }
  }

  return {
    refreshConversationMembers: (conversationId) =>
      memberReadings.runAnew(conversationId, async () => {
        const isSameAccount = watchAccount();
        const { members, ...conversation } = await apiService.call(IM.CONVERSATION(conversationId));
        // Looked up after the answer, as the conversation may have left the list during the call.
        const isHeld = get().conversations.some(({ id }) => id === conversationId);
        if (!isSameAccount() || !isHeld) return;
        nameMembers(members);
        // One `set` for both, so the conversation's fields and its member list change together.
        set((state) => ({
          ...withConversation(state, conversationId, conversation),
          conversationMembers: { ...state.conversationMembers, [conversationId]: members },
        }));
      }),

    async addConversationMembers(conversationId, people) {
      const answer = await apiService.call(IM.ADD_MEMBERS(conversationId), { body: people });
      await get().refreshConversationMembers(conversationId);
      return answer;
    },
    async removeConversationMember(conversationId, memberId) {
      await apiService.call(IM.REMOVE_MEMBER(conversationId, memberId), { method: "DELETE" });
      await get().refreshConversationMembers(conversationId);
    },
    async rebindAgent(conversationId, agentId, workspaceId) {
      const body = { workspace_id: workspaceId };
      await apiService.call(IM.UPDATE_MEMBER(conversationId, agentId), { method: "PATCH", body });
      await get().refreshConversationMembers(conversationId);
    },

    async loadLabels(organizationId, force = false) {
      const isLoaded = get().labelsLoadedOrganizationId === organizationId;
      if (isLoaded && !force) return;
      // Started only past the early return: a call that finds the labels loaded doesn't outdate a
      // forced reload under way.
      const isLatest = labelReadings.start();
      // Another organization's labels and filters go at once, whereas a forced reload keeps the
      // old ones showing. The null id also lets the next call try again after a failure.
      if (!isLoaded) set({ labels: [], activeLabelFilters: [], labelsLoadedOrganizationId: null });
      try {
        const { labels } = await apiService.call(IM.LABELS, { query: { organization_id: organizationId } });
        if (isLatest())
          set({ labels: [MENTION_LABEL, ...labels], labelsLoadedOrganizationId: organizationId });
      } catch (error) {
        // Not thrown on, so `createLabel` still returns its label when the reload fails.
        log.error("Failed to load labels:", error);
      }
    },
    setLabelFilters: (activeLabelFilters) => set({ activeLabelFilters, chosenByFilter: null }),

    async createLabel(body) {
      const label = await apiService.call(IM.CREATE_LABEL, { body });
      // Forced, because a list already loaded for this organization would otherwise stay without
      // the new label.
      await get().loadLabels(body.organization_id, true);
      return label;
    },
    async updateLabel(labelId, body) {
      const label = await apiService.call(IM.UPDATE_LABEL(labelId), { method: "PATCH", body });
      const renewed = (labels: readonly IMLabel[]) =>
        labels.map((held) => (held.id === labelId ? label : held));
      set(({ labels, conversations }) => ({
        labels: renewed(labels),
        conversations: conversations.map((held) => ({ ...held, labels: renewed(held.labels) })),
      }));
    },
    async deleteLabel(labelId) {
      await apiService.call(IM.DELETE_LABEL(labelId), { method: "DELETE" });
      // Applied to the list and to every conversation's copy. The filters hold bare ids and need
      // their own pass, or one would go on asking for a deleted label.
      const left = (labels: readonly IMLabel[]) => labels.filter(({ id }) => id !== labelId);
      set(({ labels, conversations, activeLabelFilters }) => ({
        labels: left(labels),
        conversations: conversations.map((held) => ({ ...held, labels: left(held.labels) })),
        activeLabelFilters: activeLabelFilters.filter((id) => id !== labelId),
      }));
    },
    addLabelsToConversation(conversationId, labelIds) {
      const before = labelsOf(conversationId);
      // Skips system labels, those already held and ids not in the loaded list. With a held, and
      // a, b and an unknown z asked for, a and b are sent.
      const isNew = ({ id, is_system }: IMLabel) =>
        !is_system && labelIds.includes(id) && !before.some((held) => held.id === id);
      return changeLabels(conversationId, [...before, ...get().labels.filter(isNew)]);
    },
    removeLabelFromConversation: (conversationId, labelId) =>
      changeLabels(
        conversationId,
        labelsOf(conversationId).filter(({ id }) => id !== labelId),
      ),
  };
};

/** Gives members the names by which the window knows them, as rows show them. */
function nameMembers(members: readonly IMConversationMember[]): void {
  const { upsertProfileHint, ensureProfiles } = useUserProfileCache.getState();
  // Members without a user id have no profile to name and are left out.
  const people = members.flatMap(({ user_id: id, nickname, username, avatar }) =>
    id ? [{ id, nickname, username, avatar }] : [],
  );
  for (const person of people) upsertProfileHint(person);
  ensureProfiles(people.map(({ id }) => id));
}
