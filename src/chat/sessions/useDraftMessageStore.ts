import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import type { DraftMessage } from "#src/chat/runtime/types.ts";
import { type ById, without } from "#src/services/byId.ts";
import { PERSIST_KEYS, shareBetweenWindows, withPersistSafety } from "#src/services/persist.ts";
import { registerResetAction, registerStoreReset } from "#src/services/resets.ts";
import { windowNumber } from "#src/services/windowNumber.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";

/** What a draft is made for, as far as it is known. */
export type DraftContext = Pick<DraftMessage, "organizationId" | "executionWorkspaceId" | "projectId">;

interface DraftMessageState {
  /** What was chosen for each new task, by the scope of its draft. The text is the composer's. */
  draftMessages: ById<DraftMessage>;
  /** The scope's draft, begun now if there is none. What is known of its context stays. */
  ensureDraftMessage(scopeKey: string, context?: DraftContext): DraftMessage;
  changeDraftMessage(scopeKey: string, change: Partial<DraftMessage>, context?: DraftContext): DraftMessage;
  forgetDraftMessage(scopeKey: string): void;
}

export const useDraftMessageStore = create<DraftMessageState>()(
  persist(
    (set, get) => {
      const write = (draft: DraftMessage) => {
        set(({ draftMessages }) => ({ draftMessages: { ...draftMessages, [draft.draftScopeKey]: draft } }));
        return draft;
      };
      return {
        draftMessages: {},
        ensureDraftMessage(scopeKey, context = {}) {
          const known = get().draftMessages[scopeKey];
          if (known) return hasAll(known, context) ? known : write({ ...context, ...known });
          return write({
            ...context,
            draftMessageId: crypto.randomUUID(),
            draftScopeKey: scopeKey,
            revision: 0,
          });
        },
        changeDraftMessage(scopeKey, change, context) {
          const draft = get().ensureDraftMessage(scopeKey, context);
          return write({ ...draft, ...change, revision: draft.revision + 1 });
        },
        forgetDraftMessage: (scopeKey) =>
          set(({ draftMessages }) => ({ draftMessages: without(draftMessages, scopeKey) })),
      };
    },
    withPersistSafety<DraftMessageState, Pick<DraftMessageState, "draftMessages">>({
      name: PERSIST_KEYS.chatDrafts,
      version: 1,
      // each window begins a new task of its own, and what was chosen for the first one's outlasts a restart
      storage: createJSONStorage(() => (windowNumber() > 1 ? sessionStorage : localStorage)),
      partialize: ({ draftMessages }) => ({ draftMessages }),
    }),
  ),
);

registerStoreReset("draft-messages", useDraftMessageStore);
// one of conversations alone has the first one's
shareBetweenWindows(useDraftMessageStore);
registerResetAction("draft-messages", "spaceGone", (spaceId) =>
  useDraftMessageStore.getState().forgetDraftMessage(draftScopeKey(spaceId)),
);

const hasAll = (draft: DraftMessage, context: DraftContext) =>
  Object.keys(context).every((name) => draft[name as keyof DraftContext] !== undefined);
