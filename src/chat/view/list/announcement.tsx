import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { plainWords } from "#protocol/plainWords.ts";
import { blocksOf, textOfBlocks } from "#src/chat/runtime/messageBlocks.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { Spoken } from "#src/ui/spoken.tsx";
import { describeRunError } from "../runErrors.ts";

/** Tells those who hear the window what the agent says, message by message, or why a turn has no last words. */
export function Announcement({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const isBusy = useSessionBusy(sessionId);
  const last = useChatStore((state) => state.messagesBySessionId[sessionId]?.at(-1));
  const before = useRef({ isBusy, last });
  const [told, setTold] = useState("");
  useEffect(() => {
    const { isBusy: wasBusy, last: lastBefore } = before.current;
    before.current = { isBusy, last };
    // what was there already, or is read again from the backend, is no news
    if (!(isBusy || wasBusy) || (isBusy === wasBusy && last === lastBefore)) return;
    const said = last?.role === "assistant" ? textOfBlocks(blocksOf(last).map(({ block }) => block)) : "";
    const error = !isBusy && describeRunError(last?.error_info_json);
    setTold(error ? t(error.title) : plainWords(said) || (isBusy ? "" : t("card.completed", "已完成")));
  }, [isBusy, last, sessionId, t]);
  return <Spoken words={told} />;
}
