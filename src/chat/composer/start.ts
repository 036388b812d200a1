import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { sendMessage } from "./sendMessage.ts";
import { stopFromComposer } from "./stopFromComposer.ts";

/** Once a window. */
export function start(): void {
  registerChatActions({ sendMessage, abortStreamFromComposer: stopFromComposer, focusComposer });
}

function focusComposer(sessionId: string | null): void {
  const selector = `[data-chat-input-textarea="true"][data-session-id="${CSS.escape(sessionId ?? "")}"]`;
  document.querySelector<HTMLTextAreaElement>(selector)?.focus();
}
