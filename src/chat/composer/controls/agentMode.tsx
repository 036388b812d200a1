/*
 * Reads and changes the mode in which an agent works, for a conversation or for a task not yet
 * begun. Stepping and choosing both end in change(), which writes a draft and the agent's habit
 * directly, but sends a conversation's change through a queue to switchAgentMode. useAgentMode
 * reads the same sources back in the same order of preference.
 */
import { Repeat } from "lucide-react";
import { useTranslation } from "react-i18next";
import { AGENT_MODES, type AgentMode } from "#protocol/agent/operations.ts";
import { switchAgentMode } from "#src/chat/runtime/agentMode.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { keepModeHabit, modeHabit, useModeHabit } from "#src/chat/runtime/useModelHabitsStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { agentsOf, useAgentStore } from "#src/spaces/useAgentStore.ts";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import type { WritingPlace } from "./turnModel.ts";

const log = createLogger("AgentMode");
/**
 * Keyed by conversation id, so changes to one conversation run one after another.
 */
const changes = keyedQueue();

/** The keys that change the agent's mode. Shift makes another sign of the key on many keyboards. */
const KEYS = ["Mod+Shift+.", "Mod+Shift+>", "Mod+Shift+:"];

/** The modes that a person may choose from here. Nobody leads a group alone. */
export function offeredModes(agents = useAgentStore.getState().agents): readonly AgentMode[] {
  // The list includes the agent itself, so a group takes at least two.
  const hasOthers = agentsOf(accounts().organizationId(), agents).length > 1;
  return hasOthers ? AGENT_MODES : AGENT_MODES.filter((mode) => mode !== "group");
}

/** The key that goes on to the next mode. */
export function useAgentModeKey(place: WritingPlace): void {
  const { t } = useTranslation("chat");
  const label = t("input.cycleAgentMode", "切换 Agent 模式");
  useShortcut({
    id: "chat.agentMode",
    keys: KEYS,
    label: () => label,
    icon: <Repeat />,
    run: () => void stepAgentMode(place),
  });
}

export function useAgentMode({ scopeKey, sessionId }: WritingPlace): AgentMode {
  const ofSession = useChatStore((state) => state.getSessionById(sessionId ?? "")?.agent_mode);
  const draft = useDraftMessageStore((state) => state.draftMessages[scopeKey]);
  const selectedId = useAgentStore((state) => state.selectedAgent?.id);
  const usual = useModeHabit(draft?.agentId ?? selectedId);
  // A conversation never falls back to the habit: until its mode is known it counts as "agent". A
  // new task takes the draft's mode first, then the habit of its agent.
  return sessionId ? (ofSession ?? "agent") : (draft?.mode ?? usual);
}

/** Chooses the next mode of the agent, and the first after the last. */
export const stepAgentMode = (place: WritingPlace): Promise<void> => change(place, modeAfter);

export const chooseAgentMode = (place: WritingPlace, mode: AgentMode): Promise<void> =>
  change(place, () => mode);

/** Holds at once, also for an agent at work. Each change waits for the one before. */
async function change(
  { scopeKey, sessionId }: WritingPlace,
  next: (mode: AgentMode) => AgentMode,
): Promise<void> {
  if (!sessionId) {
    const { draftMessages, changeDraftMessage } = useDraftMessageStore.getState();
    const { mode: before, agentId = useAgentStore.getState().selectedAgent?.id } =
      draftMessages[scopeKey] ?? {};
    const mode = next(before ?? modeHabit(agentId));
    changeDraftMessage(scopeKey, { mode });
    // Remembered apart from the draft, so the agent's next task begins in this mode.
    if (agentId) keepModeHabit(agentId, mode);
    return;
  }
  const isSameAccount = watchAccount();
  try {
    await changes(sessionId, async () => {
      // Read inside the queue, not at the press: two quick steps from "agent" give "plan", then
      // "ask". Read earlier, both would give "plan".
      const toMode = next(useChatStore.getState().getSessionById(sessionId)?.agent_mode ?? "agent");
      await switchAgentMode(sessionId, toMode);
    });
  } catch (error) {
    log.error("a conversation keeps its mode:", error);
    // After a change of account the failure is only logged.
    if (isSameAccount())
      toast.error(failureText(error, i18n.t("chat:input.agentModeFailed", "切换模式失败，请稍后重试")));
  }
}

function modeAfter(mode: AgentMode): AgentMode {
  const offered = offeredModes();
  // After the last mode the remainder is 0, the first. A mode no longer offered has index -1,
  // which also leads to 0.
  return offered[(offered.indexOf(mode) + 1) % offered.length]!;
}
