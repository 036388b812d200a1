import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { plainWords } from "#protocol/plainWords.ts";
import { blocksOf, textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import { describeRunError } from "../runErrors.ts";

/** Tells those who hear the window what the agent says, as it goes on, or why a turn has no last words. */
export function Announcement({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const isBusy = useSessionBusy(sessionId);
  const openWords = useChatRuntimeStore((state) =>
    wordsOf(Object.values(state.openMessagesBySessionId[sessionId] ?? {}).at(-1)?.blocks),
  );
  const listedWords = useChatStore((state) => lastWords(state.messagesBySessionId[sessionId]));
  const said = openWords || listedWords;
  const before = useRef({ isBusy, said });
  const [told, setTold] = useState("");
  useEffect(() => {
    const { isBusy: wasBusy, said: saidBefore } = before.current;
    before.current = { isBusy, said };
    // what was there already, or is read again from the backend, is no news
    if (!(isBusy || wasBusy) || (isBusy === wasBusy && said === saidBefore)) return;
    const last = useChatStore.getState().messagesBySessionId[sessionId]?.at(-1);
    const error = !isBusy && describeRunError(last?.error_info_json);
    setTold(error ? t(error.title) : plainWords(said) || (isBusy ? "" : t("card.completed", "已完成")));
  }, [isBusy, said, sessionId, t]);
  return <Spoken words={told} />;
}

/** Of words that still come, nobody wants to hear the halves. */
const wordsOf = (blocks: readonly ContentBlockEntry[] = []): string =>
  textOfBlocks(blocks.filter(({ finalized }) => finalized).map(({ block }) => block));

/** The agent's last words since it was asked. */
function lastWords(messages: readonly ChatMessage[] = []): string {
  for (const message of messages.toReversed()) {
    if (message.role === "user") return "";
    const words = message.role === "assistant" && wordsOf(blocksOf(message));
    if (words) return words;
  }
  return "";
}
