/*
 * Puts a Nimlet's question to the person's agent and returns the agent's last reply as text. The
 * question goes out under a message id made here, and once the run is over that id marks where in
 * the transcript the reply must be sought. A Nimlet has one question open at a time, and failures
 * are given a common prefix before they are thrown on.
 */
import { CHAT } from "#protocol/api/chat.ts";
import type { InstalledNimlet } from "#protocol/api/nimlet.ts";
import { useOrganizationStore } from "#src/accounts/organizationStore.ts";
import { messageOf } from "#src/bridge/values.ts";
import { norvane } from "#src/bridge/host.ts";
import { chatActions } from "#src/chat/runtime/chatActions.ts";
import { isSessionBusy } from "#src/chat/runtime/runState.ts";
import { hearRun } from "#src/chat/runtime/sessionStreams.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";

/** The Nimlets that wait for an answer. */
const asking = new Set<string>();

/**
 * Has the person's agent answer a Nimlet, as it would a stranger: it asks the person at each step, and knows nothing of
 * them. Question and answer stand in a conversation of the Nimlet's own, a new one each day.
 */
export async function askAgent({ id, space_id, nimlet }: InstalledNimlet, text: string): Promise<string> {
  // Compared before anything is sent, so that a question never runs under another organization
  // than the Nimlet's.
  const current = useOrganizationStore.getState().selectedOrganization?.id;
  const { organization_id, name, agent_instructions } = nimlet;
  if (current !== organization_id)
    throw new Error(
      `Nimlet runAgent 被拒绝：organization 不匹配（event=${organization_id}, current=${current ?? "none"}）`,
    );
  // Stands outside the try: a second question that is turned away here must not reach the finally
  // and free the place of the first.
  if (asking.has(id)) throw new Error("The agent still works on this Nimlet's last question.");
  asking.add(id);
  try {
    // An agent selected in another organization isn't used; null is sent instead. The day in the
    // draft id is counted in UTC, so a new conversation may begin at another hour than local
    // midnight.
    const { selectedAgent } = useAgentStore.getState();
    const session = await apiService.call(CHAT.QUICK_START, {
      body: {
        organization_id,
        agent_id: selectedAgent?.organization_id === organization_id ? selectedAgent.id : null,
        workspace_id: space_id,
        draft_message_id: `nimlet:${id}:${new Date().toISOString().slice(0, 10)}`,
      },
    });
    useChatStore.getState().upsertSessionInSpace(space_id, session);
    const messageId = crypto.randomUUID();
    // The Nimlet's instructions come first, then a blank line and the question. Empty instructions
    // are filtered out, leaving the question alone.
    const message = [agent_instructions.trim(), text].filter(Boolean).join("\n\n");
    const sent = await chatActions().sendMessage(session.id, {
      message,
      existingClientMessageId: messageId,
      agentMode: "agent",
      triggeredBy: "nimlet",
      asker: { name, place: "nimlet" },
    });
    if (!sent.accepted) throw new Error(sent.reason);
    await hearRun(session.id);
    const answer = await answerTo(messageId, session.id, organization_id);
    if (!answer) throw new Error("Nimlet runAgent 未产出任何内容");
    return answer;
  } catch (error) {
    const words = messageOf(error);
    // An error that already has the prefix keeps its words, so the prefix doesn't appear twice.
    // The cause keeps the first error.
    throw new Error(words.startsWith("Nimlet runAgent") ? words : `Nimlet runAgent 执行失败：${words}`, {
      cause: error,
    });
  } finally {
    asking.delete(id);
  }
}

/** What the agent says in the end. */
async function answerTo(messageId: string, sessionId: string, organizationId: string): Promise<string> {
  // Goes round again if there is no reply yet but the session has become busy once more.
  for (;;) {
    await whenQuiet(sessionId);
    const read = await norvane()?.agentEngine?.readTranscript?.({ sessionId, organizationId });
    const messages = read?.messages ?? [];
    const asked = messages.findIndex(({ id }) => id === messageId);
    // With the question at index 4 and replies at 5 and 7, the one at 7 is taken. An unknown
    // question gives -1 and would search the whole transcript, which is why the next line also
    // requires asked >= 0.
    const said = messages.slice(asked + 1).findLast(({ role }) => role === "assistant");
    if (asked >= 0 && said) return said.content?.trim() ?? "";
    if (!isSessionBusy(sessionId)) return "";
  }
}

const whenQuiet = (sessionId: string): Promise<void> =>
  new Promise((resolve) => {
    // Checked before subscribing, because a session that is quiet already might bring no further
    // change to wait for.
    if (!isSessionBusy(sessionId)) return resolve();
    const end = useChatRuntimeStore.subscribe(() => {
      if (isSessionBusy(sessionId)) return;
      end();
      resolve();
    });
  });
