import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { useShallow } from "zustand/react/shallow";
import { plainWords } from "#protocol/plainWords.ts";
import { blocksOf, textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage, ContentBlockEntry } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Spoken, type SpokenProps } from "#src/ui/spoken.tsx";
import { buildErrorClassInfo } from "../runErrors.ts";

/** Tells those who hear the window what the agent says, as it goes on, or why a turn has no last words. */
export function Announcement({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const isBusy = useSessionBusy(sessionId);
  const openWords = useChatRuntimeStore(
    useShallow((state) => {
      const open = Object.values(state.openMessagesBySessionId[sessionId] ?? {}).at(-1);
      return { words: wordsOf(open?.blocks), of: open?.message.id };
    }),
  );
  const listedWords = useChatStore(useShallow((state) => lastWords(state.messagesBySessionId[sessionId])));
  const { words, of } = openWords.words ? openWords : listedWords;
  const before = useRef({ isBusy, words, of });
  const [told, setTold] = useState<SpokenProps>({ words: "" });
  useEffect(() => {
    const { current: last } = before;
    before.current = { isBusy, words, of };
    // what was there already, or is read again from the backend, is no news
    if (!(isBusy || last.isBusy)) return;
    if (isBusy === last.isBusy && words === last.words && of === last.of) return;
    const { error_info_json } = useChatStore.getState().messagesBySessionId[sessionId]?.at(-1) ?? {};
    const error = !isBusy && buildErrorClassInfo(error_info_json);
    const plain = error ? t(error.titleKey) : plainWords(words);
    const state = isBusy ? t("blockTimeline.thinking.streaming", "思考中…") : t("card.completed", "已完成");
    setTold({ words: plain || state, of });
  }, [isBusy, words, of, sessionId, t]);
  return <Spoken {...told} />;
}

/** The words to read out. Of those that still come, nobody wants to hear the halves. */
const wordsOf = (blocks: readonly ContentBlockEntry[] = []): string =>
  textOfBlocks(blocks.filter(({ finalized }) => finalized).map(({ block }) => block));

/** The agent's last words since it was asked. */
function lastWords(messages: readonly ChatMessage[] = []): SpokenProps {
  for (const message of messages.toReversed()) {
    if (message.role === "user") break;
    const words = message.role === "assistant" && wordsOf(blocksOf(message));
    if (words) return { words, of: message.id };
  }
  return { words: "" };
}
