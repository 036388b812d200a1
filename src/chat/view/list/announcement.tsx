import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { plainWords } from "#protocol/plainWords.ts";
import { blocksOf, textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import { describeRunError } from "../runErrors.ts";

/** Tells those who hear the window what came of a turn: its last words, or why there are none. */
export function Announcement({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const isBusy = useSessionBusy(sessionId);
  const wasBusy = useRef(isBusy);
  const [told, setTold] = useState("");
  useEffect(() => {
    if (isBusy === wasBusy.current) return;
    wasBusy.current = isBusy;
    const last = useChatStore.getState().messagesBySessionId[sessionId]?.at(-1);
    const error = describeRunError(last?.error_info_json);
    const said = last?.role === "assistant" ? textOfBlocks(blocksOf(last).map(({ block }) => block)) : "";
    const words = error ? t(error.title) : plainWords(said) || t("card.completed", "已完成");
    setTold(isBusy ? "" : words);
  }, [isBusy, sessionId, t]);
  return <Spoken words={told} />;
}
