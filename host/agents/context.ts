import { APPROVAL_MODES, type ApprovalMode, type ModelParamOverrides } from "#protocol/agent/operations.ts";
import type { HostTurnState } from "#protocol/host/agentEngine.ts";
import { type Ceilings, strictest } from "./ceilings.ts";
import type { Modes, SessionRef } from "./contracts.ts";

interface SessionContext {
  approvalMode?: ApprovalMode;
  overrides?: ModelParamOverrides | null;
  /** Where the person is. */
  place?: Record<string, unknown>;
  /** Whether nobody sits in the conversation: it goes on wherever the person works. */
  isAutomated?: boolean;
}

/** What the pages have told of the person, their place and what they allow. */
export function createContext(ceilings: Pick<Ceilings, "of">) {
  const sessions = new Map<string, SessionContext>();
  /** The mode in which each person usually works. */
  const usualModes = new Map<string, ApprovalMode>();
  let organizationId: string | undefined;
  let turn: HostTurnState = {};
  const of = (sessionId: string) => sessions.get(sessionId) ?? {};
  /** The mode that the person has chosen, whatever the limits say. */
  const approvalMode = (sessionId: string) => of(sessionId).approvalMode ?? "always_ask";

  const modes: Pick<Modes, "approvalMode"> = {
    approvalMode: (session: SessionRef) => strictest(approvalMode(session.sessionId), ceilings.of(session)),
  };

  return {
    modes,
    approvalMode,
    /** The mode that somebody has chosen; nothing where nobody has since Norvane's start. */
    chosenMode: (sessionId: string) => of(sessionId).approvalMode,
    /**
     * The mode in which the person has last let an agent begin on this computer; full access is for one conversation
     * alone.
     */
    usualMode: (userId: string) => usualModes.get(userId) ?? "always_ask",
    noteUsualMode: (userId: string, mode: ApprovalMode) =>
      void usualModes.set(userId, strictest(mode, "auto")),
    overrides: (sessionId: string) => of(sessionId).overrides,
    place: (sessionId: string) => of(sessionId).place,
    isAutomated: (sessionId: string) => of(sessionId).isAutomated === true,
    turn: (): Readonly<HostTurnState> => turn,

    /** Lowers what was chosen in a conversation with the limits around it; it stays there. */
    lower(sessionId: string, stands: (choice: ApprovalMode) => ApprovalMode) {
      const { approvalMode: chosen } = of(sessionId);
      if (chosen) this.change(sessionId, { approvalMode: stands(chosen) });
    },

    change(sessionId: string, change: SessionContext) {
      sessions.set(sessionId, { ...of(sessionId), ...change });
    },

    /** Answers in which organisation the person works from now on; null after they signed out. */
    identify(next: string | undefined): string | null {
      if (next !== organizationId) turn = {};
      organizationId = next;
      return next ?? null;
    },

    changeTurn(change: HostTurnState) {
      turn = { ...turn, ...change };
    },
  };
}

export const asApprovalMode = (mode: string): ApprovalMode | undefined =>
  APPROVAL_MODES.find((known) => known === mode);
