/*
 * Wires the composer into the rest of the app when the window starts. It subscribes to the chat
 * store to settle sends whose messages turn up, registers the composer's actions and the voice
 * settings, and may put a first task into a draft. The subscription for arrivals stays for the
 * life of the window, while the one for the first task ends itself at the first selected space.
 */
import { Mic } from "lucide-react";
import { registerChatActions } from "#src/chat/runtime/chatActions.ts";
import { changeComposer, composerContent, isBlank, settleArrived } from "#src/chat/runtime/composerState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import type { TextKey } from "#src/locales/textKey.ts";
import { buildEnvironment } from "#src/services/buildEnvironment.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { draftScopeKey } from "#src/shell/conversationScopes.ts";
import { registerSettingsSections } from "#src/shell/settingsSections.ts";
import { useSpaceStore } from "#src/spaces/useSpaceStore.ts";
import { preloadable } from "#src/ui/preloadable.tsx";
import { focusComposer, writeBehind } from "./focusComposer.ts";
import { installComposerPresetApi } from "./presets/presetEvents.ts";
import { sendMessage } from "./send/sendMessage.ts";
import { stopFromComposer } from "./send/stopFromComposer.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  followArrivals();
  installComposerPresetApi();
  // The cast is unchecked: the build has to supply an existing text key.
  if (buildEnvironment.BUILD_FIRST_TASK) offerTask(buildEnvironment.BUILD_FIRST_TASK as TextKey);
  registerChatActions({ sendMessage, abortStreamFromComposer: stopFromComposer, focusComposer, writeBehind });
  registerSettingsSections({
    group: "device",
    category: "device",
    section: "voice",
    titleKey: "settings:sections.voiceHabits",
    icon: Mic,
    Panel: preloadable(() => import("./voice/voiceSettingsPanel.tsx")),
  });
}

/** Offers a task in the workspace that the window enters first, unless something stands there. */
function offerTask(textKey: TextKey): void {
  // The callback uses `end`, so it must not run before subscribe has returned.
  const end = useSpaceStore.subscribe(async ({ selectedSpace }) => {
    if (!selectedSpace) return;
    // Ends before the first await; otherwise another change of the store during the loading would
    // offer the task again.
    end();
    await loadTexts(["chat"]);
    const scopeKey = draftScopeKey(selectedSpace.id);
    // Looked at only after the texts have loaded, because the person may have begun to type in the
    // meantime.
    if (isBlank(composerContent(scopeKey))) changeComposer(scopeKey, { text: i18n.t(textKey) });
  });
}

/** A message whose answer was lost may have arrived: its conversation then shows it. */
function followArrivals(): void {
  // Lists are compared by identity, so only sessions whose array was replaced are settled. A list
  // changed in place would go unnoticed.
  useChatStore.subscribe(({ messagesBySessionId, hostPendingSendsBySessionId }, before) => {
    for (const [sessionId, messages] of Object.entries(messagesBySessionId))
      if (messages !== before.messagesBySessionId[sessionId]) settleArrived(sessionId, idsOf(messages));
    // Messages that wait at the host count as arrived, just like those in the conversation.
    for (const [sessionId, waiting] of Object.entries(hostPendingSendsBySessionId))
      if (waiting !== before.hostPendingSendsBySessionId[sessionId])
        settleArrived(sessionId, idsOf(waiting.map(({ userMessage }) => userMessage)));
  });
}

const idsOf = (messages: readonly { id: string }[]) => messages.map(({ id }) => id);
