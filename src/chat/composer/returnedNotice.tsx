/*
 * Shows the composer's returned messages as rows, each with a button to restore and one to discard
 * it. The rows come straight from the composer state of the scope, and both buttons hand the
 * message object back to that state, so the component keeps nothing of its own. wordsOf picks the
 * line by which a row is known.
 */
import { Undo2 } from "lucide-react";
import { useTranslation } from "react-i18next";
import {
  discardReturned,
  type MessageContent,
  restoreReturned,
  useComposerContent,
} from "#src/chat/runtime/composerState.ts";
import { presetTitle } from "#src/chat/runtime/presets.ts";
import { Button } from "#src/ui/button.tsx";
import { listed } from "#src/services/phrases.ts";

/** Messages that came back while something else was being written, the latest first. */
export function ReturnedNotice({ scopeKey }: { scopeKey: string }) {
  const { t } = useTranslation("chat");
  const returned = useComposerContent(scopeKey, (content) => content.returned);
  // This stands after both hooks, since React needs the same hooks to run on every render.
  if (returned.length === 0) return null;
  // Keys count from the oldest: of three rows the latest has key 3 and the oldest key 1. A fourth
  // message gets key 4, and the rows already there keep theirs.
  return (
    <div className="max-h-32 overflow-y-auto border-b border-line py-1 pr-1 pl-3 text-sm">
      <div className="text-muted">{t("input.interruptedMessageSaved", "未发送的消息已为你保留")}</div>
      {returned.toReversed().map((message, place) => (
        <div key={returned.length - place} className="flex items-center gap-1">
          <span dir="auto" className="min-w-0 flex-1 truncate" title={message.text}>
            {wordsOf(message)}
          </span>
          <Button
            size="small"
            variant="ghost"
            icon={<Undo2 size={14} />}
            onClick={() => restoreReturned(scopeKey, message)}
          >
            {t("input.restoreInterruptedMessage", "恢复")}
          </Button>
          <Button size="small" variant="quiet" onClick={() => discardReturned(scopeKey, message)}>
            {t("input.discardInterruptedMessage", "丢弃")}
          </Button>
        </div>
      ))}
    </div>
  );
}

/** The words of a returned message; without any, what goes along. */
const wordsOf = ({ text, attachments, contextRefs, preset, expert }: MessageContent): string =>
  text.trim() ||
  listed([
    ...(preset ? [presetTitle(preset)] : []),
    ...attachments.map(({ filename }) => filename),
    ...contextRefs.map(({ label }) => label),
    ...(expert ? [expert.name] : []),
  ]);
