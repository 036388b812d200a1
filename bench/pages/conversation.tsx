import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { useAuthStore } from "#src/accounts/authStore.ts";
import { getSessionController } from "#src/chat/runtime/sessionController.ts";
import { attachMainStream } from "#src/chat/runtime/sessionStreams.ts";
import { setSessionMessageSource } from "#src/chat/runtime/sessionMessages.ts";
import { userMessage } from "#src/chat/runtime/testing/recordedTurns.ts";
import { createStandInEngine } from "#src/chat/runtime/testing/standInEngine.ts";
import { Turn, type TurnScript } from "#src/chat/runtime/testing/turn.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import i18n, { loadAllTexts } from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { useAgentStore } from "#src/spaces/useAgentStore.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import "#src/ui/styles.css";
import { MessageView } from "#src/chat/view/messageView.tsx";
import { longConversation, SCENES, WITH_EVERYTHING } from "./conversationScenes.ts";
import { stepScene } from "./stepScenes.ts";

/**
 * Conversations without host and backend, played by recorded turns: `npx vite`, then
 * /bench/pages/conversation.html?scene=markdown&theme=dark&language=de-DE&pace=20
 * or …?steps=files for an agent's steps in all their states: commands, records, talk and drawings, too.
 */
const query = new URLSearchParams(location.search);
const steps = query.get("steps");
/**
 * `steps` switches off the default scene `work`, but a scene named explicitly is still played. An
 * unknown name gives an empty list, and nothing runs.
 */
const exchanges = SCENES[query.get("scene") ?? (steps ? "" : "work")] ?? [];

document.documentElement.classList.toggle("dark", query.get("theme") === "dark");
document.documentElement.removeAttribute("style");
await i18n.changeLanguage(query.get("language") ?? "en-US");
await loadAllTexts();

useAuthStore.setState({ user: { id: "jonas", nickname: "Jonas Weber" } as never });
useAgentStore.setState({ selectedAgent: { id: "g1", name: "Pellor" } as never });
setSessionMessageSource(async () => ({ newCount: 0, changed: false }));

/**
 * A script is found by the exact text of its message. Two exchanges with the same text would both
 * play the first one's script, and a text from no exchange throws.
 */
const engine = createStandInEngine({
  scriptFor: (message) => exchanges.find((exchange) => exchange.message === message)!.script,
  paceMs: Number(query.get("pace") ?? 0),
});
window.Norvane = { ...window.Norvane, agentEngine: engine.operations };

const root = createRoot(document.getElementById("root")!);

/**
 * Shows a conversation of this many messages; answers how long it took to get onto the screen. Older ones than the
 * newest `loaded` come when somebody scrolls up to them.
 */
async function open(sessionId: string, messageCount = 0, loaded = messageCount): Promise<number> {
  const messages = longConversation(messageCount);
  const before = firstRow();
  // Starts after the messages are made, so their making is not part of the time.
  const started = performance.now();
  const { messagesBySessionId, applyLoadedMessages } = useChatStore.getState();
  // A session that already has messages keeps them, so opening it again times the display alone.
  // Of 1,000 messages with 50 loaded, those from 950 on are put in, and the flag says that older
  // ones remain.
  if (!messagesBySessionId[sessionId]?.length)
    applyLoadedMessages(sessionId, messages.slice(messageCount - loaded), loaded < messageCount);
  attachMainStream(sessionId);
  root.render(
    <QueryClientProvider client={queryClient}>
      <TooltipProvider>
        <div className="flex h-full flex-col bg-surface">
          <MessageView sessionId={sessionId} onLoadMore={() => void loadMore(sessionId, messages)} />
        </div>
      </TooltipProvider>
    </QueryClientProvider>,
  );
  // The rows of the previous conversation may still be on screen, so a first row counts only if it
  // is another element. With messages expected, the session must therefore differ from the one
  // shown, or the wait goes on. An empty one is done after a frame.
  const isShown = () => messageCount === 0 || (firstRow() !== null && firstRow() !== before);
  do await nextFrame();
  while (!isShown());
  // the picture with it
  await nextFrame();
  return performance.now() - started;
}

async function loadMore(sessionId: string, all: readonly ChatMessage[]): Promise<void> {
  const { messagesBySessionId, setLoadingMore, prependOlderMessages } = useChatStore.getState();
  setLoadingMore(sessionId, true);
  await new Promise((resolve) => setTimeout(resolve, ANSWER_MS));
  // What the session holds must be the end of `all`. With 50 of 1,000 there, `rest` is 950 and the
  // messages 900 to 949 come next; once `first` reaches 0, nothing older is left.
  const rest = all.length - messagesBySessionId[sessionId]!.length;
  const first = Math.max(0, rest - PAGE);
  prependOlderMessages(sessionId, all.slice(first, rest), first > 0);
  setLoadingMore(sessionId, false);
}

/**
 * These constants are set when the module gets here, so the first `open` has to stay below them.
 */
const PAGE = 50;
/** How long an answer takes: as long as the backend needs for a page. */
const ANSWER_MS = 30;

const firstRow = () => document.querySelector("[data-message-enter-key]");

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** An answer in small pieces, so many a second, after what it `begins` with. */
async function stream(sessionId: string, text: string, piecesPerSecond: number, begins = ""): Promise<void> {
  // Cuts into six code units at most, line breaks included: `Hello world` becomes `Hello ` and
  // `world`. Empty text matches nothing and gives no pieces.
  const pieces = text.match(/[\s\S]{1,6}/g) ?? [];
  const turn = new Turn({
    sessionId,
    runId: "r",
    user: userMessage("u", "Tell me everything"),
    clock: Date.now(),
  });
  function* script(): TurnScript {
    yield* turn.begin();
    yield* turn.startMessage();
    yield* turn.say(...(begins ? [begins] : []), ...pieces);
    yield* turn.endMessage();
    yield* turn.end();
  }
  const started = performance.now();
  let told = 0;
  for (const message of script()) {
    engine.emit(message);
    // Each message is due by the start and not by the one before, so delays do not add up: at 50 a
    // second the 100th is due after 2,000 ms, and late ones follow without a wait. The messages
    // that open and close the turn count as well.
    const due = started + (++told / piecesPerSecond) * 1_000;
    if (due > performance.now()) await new Promise((resolve) => setTimeout(resolve, due - performance.now()));
  }
}

const probe = { open, stream, longConversation, chat: useChatStore };
declare global {
  interface Window {
    conversation: typeof probe;
  }
}
window.conversation = probe;

// Has to come first, because it attaches the stream on which the runs below are shown. `given` and
// `steps` then replace the session's messages, and if both are set, `steps` wins.
await open("s", Number(query.get("messages") ?? 0));
if (query.has("given")) useChatStore.getState().setSessionMessages("s", [WITH_EVERYTHING]);
if (steps) useChatStore.getState().setSessionMessages("s", stepScene(steps));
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
