import { useTranslation } from "react-i18next";
import { AGENT_MODES, type AgentMode } from "#protocol/agent/operations.ts";
import { CHAT } from "#protocol/api/chat.ts";
import { notifyModeSwitched } from "#src/bridge/agentEngine.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { useDraftMessageStore } from "#src/chat/sessions/useDraftMessageStore.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { Button } from "#src/ui/button.tsx";
import { formatKeys } from "#src/ui/keys.tsx";
import { useShortcut } from "#src/ui/shortcuts.ts";
import { toast } from "#src/ui/toast.tsx";
import type { WritingPlace } from "./turnModel.ts";

const log = createLogger("AgentMode");
const steps = keyedQueue();

/** Shift makes another sign of the key on many keyboards. */
const KEYS = ["Mod+Shift+.", "Mod+Shift+>", "Mod+Shift+:"];

/** No agent leads a group yet. */
const OFFERED = AGENT_MODES.filter((mode) => mode !== "group");

/** What the agent may do at all with the next message. The usual mode needs no sign, the others are to be seen. */
export function AgentModeButton(place: WritingPlace) {
  const { t } = useTranslation("chat");
  const mode = useAgentMode(place);
  const isBusy = useSessionBusy(place.sessionId);
  const label = t("input.cycleAgentMode", "切换 Agent 模式");
  const step = () => void stepAgentMode(place);
  useShortcut({ id: "chat.agentMode", keys: KEYS, label: () => label, run: step, isEnabled: () => !isBusy });
  const name = t(`agentMode.${mode}.name`);
  return (
    <span role="status" className="flex">
      {mode !== "agent" && (
        <Button
          variant="quiet"
          size="small"
          disabled={isBusy}
          onClick={step}
          title={`${label} (${formatKeys(KEYS[0]!)})`}
          aria-label={`${label}: ${name}`}
        >
          {name}
        </Button>
      )}
    </span>
  );
}

export function useAgentMode({ scopeKey, sessionId }: WritingPlace): AgentMode {
  const usual = useChatStore((state) => state.agentMode);
  const ofSession = useChatStore((state) => state.getSessionById(sessionId ?? "")?.agent_mode);
  const ofDraft = useDraftMessageStore((state) => state.draftMessages[scopeKey]?.mode);
  return (sessionId ? ofSession : ofDraft) ?? usual;
}

/** Goes on to the next mode, and from the last to the first. Each step waits for the one before. */
export async function stepAgentMode({ scopeKey, sessionId }: WritingPlace): Promise<void> {
  const { agentMode: usual, getSessionById, updateSessionInCaches } = useChatStore.getState();
  if (!sessionId) {
    const { draftMessages, changeDraftMessage } = useDraftMessageStore.getState();
    changeDraftMessage(scopeKey, { mode: modeAfter(draftMessages[scopeKey]?.mode ?? usual) });
    return;
  }
  const isSameAccount = watchAccount();
  try {
    await steps(sessionId, async () => {
      const agent_mode = modeAfter(getSessionById(sessionId)?.agent_mode ?? usual);
      await apiService.call(CHAT.UPDATE(sessionId), { method: "PUT", body: { agent_mode } });
      await notifyModeSwitched({ sessionId, toMode: agent_mode });
      if (isSameAccount()) updateSessionInCaches(sessionId, { agent_mode });
    });
  } catch (error) {
    log.error("a conversation keeps its mode:", error);
    if (isSameAccount())
      toast.error(failureText(error, i18n.t("chat:input.agentModeFailed", "切换模式失败，请稍后重试")));
  }
}

const modeAfter = (mode: AgentMode): AgentMode =>
  OFFERED[(OFFERED.findIndex((offered) => offered === mode) + 1) % OFFERED.length]!;
