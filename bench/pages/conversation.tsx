import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";
import { MessageView } from "#src/chat/view/messageView.tsx";
import { longConversation, SCENES } from "./conversationScenes.ts";

/**
 * Conversations without host and backend, played by recorded turns: `npx vite`, then
 * /bench/pages/conversation.html?scene=markdown&theme=dark&language=de-DE&pace=20
 */
const query = new URLSearchParams(location.search);
const exchanges = SCENES[query.get("scene") ?? "work"] ?? [];

document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

useAuthStore.setState({ user: { id: "jonas", nickname: "Jonas Weber" } as never });
useAgentStore.setState({ selectedAgent: { id: "g1", name: "Pellor" } as never });
setSessionMessageSource(async () => ({ newCount: 0, changed: false }));

const engine = createStandInEngine({
  scriptFor: (message) => exchanges.find((exchange) => exchange.message === message)!.script,
  paceMs: Number(query.get("pace") ?? 0),
});
window.Norvane = { ...window.Norvane, agentEngine: engine.operations };
useChatStore.getState().setSessionMessages("s", longConversation(Number(query.get("messages") ?? 0)));
Object.assign(window, { chat: useChatStore, longConversation });
attachMainStream("s");

createRoot(document.getElementById("root")!).render(
  <QueryClientProvider client={queryClient}>
    <TooltipProvider>
      <div className="flex h-full flex-col bg-surface">
        <MessageView sessionId="s" />
      </div>
    </TooltipProvider>
  </QueryClientProvider>,
);

for (const { message, blocks } of exchanges) {
  await getSessionController("s").startRun({
    message,
    options: {
      clientMessageId: crypto.randomUUID(),
      organizationId: "o",
      ...(blocks && { userMessageBlocks: blocks }),
    },
  });
}
