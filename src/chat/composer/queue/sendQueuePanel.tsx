/*
 * Lists the messages that wait in a session and lets people edit, promote or remove each one. The
 * rows come from the chat store; a click calls queuedMessages.ts, which asks the session's
 * controller and writes the outcome to the store, and that redraws the list. The panel itself
 * remembers only at what length it was folded.
 */
import { ArrowUpToLine, ChevronDown, ListEnd, Pencil, X } from "lucide-react";
import { useId, useState } from "react";
import { useTranslation } from "react-i18next";
import { wordsOfPreset } from "#src/chat/runtime/presets.ts";
import { useSessionBusy } from "#src/chat/runtime/runState.ts";
import type { ChatMessage, HostPendingSend } from "#src/chat/runtime/types.ts";
import { useChatRuntimeStore } from "#src/chat/runtime/useChatRuntimeStore.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { IconButton } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import {
  editHostPendingSend,
  cancelHostPendingSend,
  interruptAndPromoteHostPending,
} from "./queuedMessages.ts";
import { listed } from "#src/services/phrases.ts";

/**
 * One shared list, so that the selector below returns the same reference each time. A new [] at
 * each call would look like a change to the store's hook and could make it render without end.
 */
const NONE: readonly HostPendingSend[] = [];

/** The messages that wait until the agent has finished with the running one, next first. */
export function SendQueuePanel({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation("chat");
  const listId = useId();
  const waiting = useWaitingMessages(sessionId);
  const isBusy = useSessionBusy(sessionId);
  // Either sign of a running turn is enough for the heading to say that messages are queued; with
  // neither, it says that they haven't been sent yet.
  const isCondensed = useChatRuntimeStore((state) => state.statusLineBySessionId[sessionId]?.isRunning);
  // a list that was folded opens again with the next change
  const [foldedCount, setFoldedCount] = useState<number | null>(null);
  // Has to stay below the hooks, since React needs them to run in the same order at each render,
  // also when nothing waits.
  if (waiting.length === 0) return null;
  // With 2 waiting, a click stores 2 and the list closes; when a third arrives, 2 no longer equals
  // 3 and it opens.
  const isOpen = foldedCount !== waiting.length;
  return (
    <section className="rounded-sheet border border-line">
      <button
        type="button"
        aria-expanded={isOpen}
        aria-controls={listId}
        onClick={() => setFoldedCount(isOpen ? waiting.length : null)}
        className="flex h-8 w-full items-center gap-2 rounded-sheet px-3 text-left text-muted"
      >
        <ListEnd size={14} aria-hidden className="shrink-0" />
        <span className="flex-1">
          {isBusy || isCondensed
            ? t("queue.count", "{{count}} 条消息排队中", { count: waiting.length })
            : t("queue.held", "{{count}} 条消息还没有发送", { count: waiting.length })}
        </span>
        <ChevronDown
          size={14}
          aria-hidden
          className={cx("transition-transform duration-(--motion-fast)", isOpen && "rotate-180")}
        />
      </button>
      {isOpen && (
        <ol id={listId} className="max-h-40 overflow-y-auto px-1 pb-1">
          {waiting.map((send, place) => (
            <QueuedRow key={send.runId} send={send} position={place + 1} />
          ))}
        </ol>
      )}
    </section>
  );
}

/**
 * Takes null from callers that have no session. Where the store has no list, the answer is NONE
 * and not undefined, so callers can read its length at once.
 */
export const useWaitingMessages = (sessionId: string | null): readonly HostPendingSend[] =>
  useChatStore((state) => state.hostPendingSendsBySessionId[sessionId ?? ""] ?? NONE);

function QueuedRow({ send, position }: { send: HostPendingSend; position: number }) {
  const { t } = useTranslation("chat");
  // The message's own words come first, then those of the first preset block that has some, then
  // the names of its files. If all are empty, the row shows a placeholder.
  const text = wordsIn(send.userMessage);
  // The buttons are transparent until the row is hovered or holds the focus, but they stay in the
  // layout and in the tab order, so the keyboard reaches them.
  return (
    <li className="group flex h-7 items-center gap-1 rounded-control pl-2 focus-within:bg-hover hover:bg-hover">
      <span aria-hidden className="mr-1 min-w-3.5 shrink-0 text-faint tabular-nums">
        {position}
      </span>
      <span className="min-w-0 flex-1 truncate" title={text}>
        {text || t("queue.pendingUntitled", "（无正文）")}
      </span>
      <span className="flex opacity-0 group-focus-within:opacity-100 group-hover:opacity-100">
        <IconButton
          size="small"
          label={t("queue.edit", "撤回重新编辑")}
          onClick={() => void editHostPendingSend(send)}
        >
          <Pencil size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={t("queue.sendNow", "立即发送（插队）")}
          onClick={() => void interruptAndPromoteHostPending(send)}
        >
          <ArrowUpToLine size={14} />
        </IconButton>
        <IconButton
          size="small"
          label={t("queue.remove", "移除")}
          onClick={() => void cancelHostPendingSend(send)}
        >
          <X size={14} />
        </IconButton>
      </span>
    </li>
  );
}

/** A filled-in form or files may say everything. */
const wordsIn = ({ content, content_blocks_json: blocks = [], attachments_json: files = [] }: ChatMessage) =>
  content?.trim() ||
  blocks.flatMap((block) => wordsOfPreset(block) ?? [])[0] ||
  listed(files.map(({ filename }) => filename));
