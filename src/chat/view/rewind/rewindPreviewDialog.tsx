/*
 * Shows what a rewind would take back and what it would leave alone, and waits for a decision. The
 * messages come from the chat store, the files and records from a preview query that the request
 * may have answered already. Ticks and the typed reason live here and leave only with the
 * confirmation. The dialog also cancels itself when the target message is gone or when nothing is
 * left to take back. It keeps no open state of its own: cancelling and confirming go through the
 * timeline functions.
 */
import { useQuery } from "@tanstack/react-query";
import { History } from "lucide-react";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { isBlock } from "#protocol/agent/messages.ts";
import type { RewindPreview } from "#protocol/agent/timeline.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import {
  goingMessages,
  hasChangedFiles,
  isOwnWord,
  namesOfOutlasting,
  cancelRewindPreview,
  confirmRewindPreview,
  fetchRewindPreview,
  tellMissing,
  textOfFailure,
  type RewindPreviewRequest,
} from "#src/chat/sessions/timeline.ts";
import { listed } from "#src/services/phrases.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
  focusBox,
} from "#src/ui/dialog.tsx";
import { Input } from "#src/ui/input.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";
import { ListRowsSkeleton } from "#src/ui/skeleton.tsx";
import { formatSmartTime } from "#src/ui/times.ts";
import { RewindFiles } from "./rewindFiles.tsx";
import { sentenceGap } from "./sentenceGap.ts";
import { RewindRecords } from "./rewindRecords.tsx";

export interface RewindPreviewDialogProps {
  /**
   * A preview that comes with the request becomes the query's initial data. As that data never
   * goes stale, nothing is fetched until somebody presses for a new check.
   */
  request: RewindPreviewRequest & { preview?: RewindPreview };
  onShowHistory: () => void;
}

/** Names everything that goes back, and everything that stays, before anybody presses. */
export default function RewindPreviewDialog({ request, onShowHistory }: RewindPreviewDialogProps) {
  const { t, i18n } = useTranslation("chat");
  const { sessionId, targetMessageId, keep, intent } = request;
  const messages = useChatStore((state) => state.messagesBySessionId[sessionId] ?? NO_MESSAGES);
  // Selects a plain number, so the dialog isn't drawn again for other changes to the session. An
  // unknown session or one without a rollback state counts as 0.
  const openRecords = useChatStore(
    ({ getSessionById }) => getSessionById(sessionId)?.rollback_state?.failed.length ?? 0,
  );
  // One set for both lists: file rows put in their paths, record rows their ids. It starts empty,
  // so everything that can go back is ticked at first.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set());
  const [reason, setReason] = useState("");
  // The intent is not part of the key, so it doesn't tell two previews apart; session, target and
  // keep do.
  const { data, isFetching, refetch } = useQuery({
    queryKey: ["rewind-preview", sessionId, targetMessageId, keep],
    queryFn: () => fetchRewindPreview(request),
    ...(request.preview && { initialData: { success: true, ...request.preview } as const }),
    // the conversation may have changed since it was last asked
    gcTime: 0,
    staleTime: Infinity,
    retry: false,
  });
  // Only this failure closes the dialog. Any other stays on screen as a notice with a button to
  // ask again.
  const isMissing = data?.success === false && data.code === "MESSAGE_GONE";
  // Both calls reach outside the component, so they wait for an effect instead of running while it
  // renders.
  useEffect(() => {
    if (!isMissing) return;
    tellMissing(sessionId);
    cancelRewindPreview();
  }, [isMissing, sessionId]);

  // Worked out from the store on every render, so the title, the count and the quoted words follow
  // messages that arrive or vanish while the dialog is open.
  const going = goingMessages(messages, targetMessageId, keep);
  // another window was faster
  const isBack = going.length === 0 && messages.some(({ id }) => id === targetMessageId);
  // An empty list of going messages is not enough to close: it must also be certain that the
  // target is among the loaded messages. Otherwise a session whose messages aren't loaded would
  // cancel its own dialog.
  useEffect(() => {
    if (isBack) cancelRewindPreview();
  }, [isBack]);
  // further up than the window has loaded, about that time
  const hasEarlier = useChatStore((state) => state.hasMoreBySessionId[sessionId] === true);
  // Relies on the going messages being the tail of the list. Of 10 messages with 3 going, this
  // reads index 6, the last that stays. If all of them go, the index is -1 and gives undefined:
  // then the first going message lends its time if earlier ones exist, and otherwise the title
  // speaks of the start of the conversation.
  const lastToStay = messages[messages.length - going.length - 1] ?? (hasEarlier ? going[0] : undefined);
  // Their number chooses the description: with none, only the agent's writing is said to go. The
  // first one is quoted in the body if it has text.
  const words = going.filter(isOwnWord);
  const preview = data?.success ? data : undefined;
  // Rules both the scrolling body and the button for the conversation alone. Once a preview lists
  // neither files nor records, there is nothing to choose, and both disappear.
  const hasMore = preview !== undefined && preview.files.length + preview.records.length > 0;
  // Set.delete tells whether the key was there, so one call both unticks and ticks. The copy
  // matters: React would skip the update if it got the same set back.
  const toggle = (key: string) => {
    const others = new Set(left);
    if (!others.delete(key)) others.add(key);
    setLeft(others);
  };
  // The assertion on preview holds because one button appears only when the preview lists
  // something, and the other is disabled without a preview. The reason stays empty for edit and
  // resend, as its input shows only for a rollback.
  const confirm = (filesToo: boolean) =>
    void confirmRewindPreview({ preview: preview!, leave: [...left], filesToo, reason });
  // All three titles are built on each render, and the intent picks one. Only the rollback title
  // depends on lastToStay.
  const title = {
    rollback: lastToStay
      ? t("rewind.title", "回到 {{time}}？", { time: formatSmartTime(lastToStay.created_at, i18n.language) })
      : t("rewind.titleStart", "回到对话开始？"),
    edit: t("rewind.simpleTitleEdit", "编辑并重新发送"),
    resend: t("rewind.simpleTitleResend", "重新发送"),
  }[intent];
  return (
    <Dialog open onOpenChange={cancelRewindPreview}>
      <DialogContent className="max-w-[540px]" onOpenAutoFocus={focusBox}>
        <IconButton
          label={t("checkpoint.history", "查看历史")}
          onClick={onShowHistory}
          className="absolute top-3.25 right-11"
        >
          <History size={16} />
        </IconButton>
        <DialogHeader>
          <DialogTitle className="pr-16">{title}</DialogTitle>
          <DialogDescription>
            {words.length > 0
              ? t("rewind.turnsGo", {
                  count: words.length,
                  defaultValue: "{{count}} 条消息及其回答将被收回。",
                })
              : t("rewind.answersGo", "Agent 此后写的内容将被收回。")}
            {sentenceGap(i18n.language)}
            {intent === "rollback"
              ? t("rewind.undoUntilNext", "发送下一条消息之前，你随时可以撤销。")
              : t("rewind.sentAfterwards", "随后会重新发送你的消息，之后无法再撤销。")}
          </DialogDescription>
        </DialogHeader>
        {(!preview || hasMore) && (
          <DialogScrollBody className="flex flex-col gap-4">
            {words[0]?.content?.trim() && (
              <p className="truncate border-l-2 border-line-strong pl-2 text-muted">{words[0].content}</p>
            )}
            {isFetching && <ListRowsSkeleton count={4} compact />}
            {data?.success === false && !isFetching && (
              <StatusNotice
                tone="warning"
                title={t("rewind.previewFailed", "预览加载失败")}
                description={textOfFailure(data, "")}
                actions={
                  <Button size="small" onClick={() => void refetch()}>
                    {t("rewind.editResendRecheck", "重新检查")}
                  </Button>
                }
              />
            )}
            {preview && !isFetching && (
              <>
                <RewindFiles request={request} files={preview.files} left={left} onToggle={toggle} />
                <RewindRecords records={preview.records} left={left} onToggle={toggle} />
              </>
            )}
          </DialogScrollBody>
        )}
        {openRecords > 0 && (
          <StatusNotice
            tone="warning"
            size="sm"
            description={t("rewind.previousRollbackRetryable", {
              count: openRecords,
              defaultValue: "当前会话上一次回退仍有 {{count}} 个资源待重试，建议先处理或查看回退历史。",
            })}
          />
        )}
        {preview && <WhatStays going={going} preview={preview} />}
        {intent === "rollback" && (
          <Input
            boxClassName="shrink-0"
            aria-label={t("rewind.why", "回退原因（选填）")}
            placeholder={t("rewind.why", "回退原因（选填）")}
            maxLength={MAX_REASON}
            value={reason}
            onChange={({ target }) => setReason(target.value)}
          />
        )}
        <DialogFooter>
          {hasMore && (
            <Button variant="ghost" className="mr-auto -ml-3" onClick={() => confirm(false)}>
              {t("rewind.onlyConversation", "仅回退对话")}
            </Button>
          )}
          <Button onClick={cancelRewindPreview}>{t("rewind.cancel", "取消")}</Button>
          <Button variant="primary" disabled={!preview || isFetching} onClick={() => confirm(true)}>
            {intent === "rollback"
              ? t("rewind.confirmRollback", "确认回退")
              : t("rewind.confirmEditAndResend", "确认并重新发送")}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** A line in the notice above the composer. */
const MAX_REASON = 200;
/**
 * One shared array, so that the selector returns the same reference each time for a session
 * without messages. A new literal in its place would look like a changed value at every read.
 */
const NO_MESSAGES: readonly ChatMessage[] = [];

interface WhatStaysProps {
  going: readonly ChatMessage[];
  preview: RewindPreview;
}

/** Agents did something that doesn't go back with the words: in the conversation before the fork, or elsewhere. */
function WhatStays({ going, preview }: WhatStaysProps) {
  const { t } = useTranslation("chat");
  const hadFiles = going.some(hasChangedFiles);
  // Messages without blocks give undefined here, which counts as no steps.
  const hadSteps = going.some(({ content_blocks_json: blocks }) =>
    blocks?.some((block) => isBlock(block, "tool_use")),
  );
  // The first case that fits wins. Steps in a copied conversation come before everything else,
  // even when the preview lists files.
  const explain = () => {
    if (preview.hasCopied && hadSteps)
      return t("rewind.beforeForkStays", "分叉之前 Agent 改动的文件和文档会保持现状。");
    // Nothing needs explaining if no going message changed files, or if the files are listed
    // above. What is left are changes with an empty list, for which the preview says whether the
    // files are out of reach or their versions are missing.
    if (!hadFiles || preview.files.length > 0) return undefined;
    return preview.isWithoutFiles
      ? t("rewind.filesOnOtherDevice", "这个对话的文件在另一台设备上，会保持现状。")
      : t("rewind.filesNotKept", "这台电脑上已没有文件的早期版本，文件会保持现状。");
  };
  const names = namesOfOutlasting(going);
  // Either entry can be missing: explain gives undefined, and an empty list of names gives false.
  // The filter below drops both, so up to two notices appear.
  const explanations = [
    explain(),
    names.length > 0 &&
      t("rewind.helpersStay", "自动化和 Nimlet 会保持现状：{{names}}", { names: listed(names) }),
  ];
  return explanations
    .filter(Boolean)
    .map((explanation) => <StatusNotice key={String(explanation)} size="sm" description={explanation} />);
}
