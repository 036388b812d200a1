/*
 * Renders a read-only transcript of a session from the frozen snapshot inside a handoff reference,
 * without loading anything further. The dialog walks through the turns in order and gives each one
 * to Turn, which draws the role line, the Markdown text, the tool badges and the attachments. An
 * attachment that is an object goes on to FrozenFile, which turns it into a button that opens the
 * file. The tab scope key travels down this whole path unchanged, so that links and files open in
 * the scope the dialog was given.
 */
import { ChevronRight, File, MessagesSquare } from "lucide-react";
import { useTranslation } from "react-i18next";
import type { FrozenTurn, HandoffReference } from "#protocol/api/sessionShare.ts";
import { getToolDisplayName } from "#src/chat/runtime/toolCards.tsx";
import { MarkdownRenderer } from "#src/chat/view/markdownRenderer.tsx";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { serializeSelfFormat } from "#src/opening/resourcePointer.ts";
import { formatFileSize } from "#src/services/fileSize.ts";
import { Badge } from "#src/ui/badge.tsx";
import { Button } from "#src/ui/button.tsx";
import { cx } from "#src/ui/className.ts";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogScrollBody,
  DialogTitle,
} from "#src/ui/dialog.tsx";

interface HandoffTranscriptDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  reference: HandoffReference;
  /** Who handed the task over; empty when it isn't known. */
  initiatorName: string;
  tabScopeKey: string | null;
}

/** A conversation with an agent, as it stood when it was handed over. */
export function HandoffTranscriptDialog({
  open,
  onOpenChange,
  reference: { frozen_snapshot: snapshot },
  initiatorName,
  tabScopeKey,
}: HandoffTranscriptDialogProps) {
  const { t } = useTranslation("kivchat");
  // A reference without a snapshot counts as one without turns: the dialog still opens, with the
  // fallback title and the note that there is nothing to show.
  const turns = snapshot?.turns ?? [];
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-w-[520px] flex-col gap-4 overflow-hidden">
        <DialogHeader icon={<MessagesSquare />}>
          <DialogTitle>{snapshot?.title || t("handoffRefSession", "Agent 会话记录")}</DialogTitle>
          <DialogDescription>
            {t("handoffTranscriptHint", "交接时的只读快照，不含思考过程与工具参数")}
          </DialogDescription>
        </DialogHeader>
        <DialogScrollBody className="flex flex-col gap-3">
          {turns.length === 0 && (
            <p className="text-muted">{t("handoffTranscriptEmpty", "没有可显示的会话内容。")}</p>
          )}
          {turns.map((turn, place) => (
            <Turn key={place} turn={turn} initiatorName={initiatorName} tabScopeKey={tabScopeKey} />
          ))}
          {snapshot?.truncated && (
            <p className="text-center text-sm text-muted">
              {t("handoffTranscriptTruncated", "（会话较长，仅展示前一部分）")}
            </p>
          )}
        </DialogScrollBody>
      </DialogContent>
    </Dialog>
  );
}

interface TurnProps {
  turn: FrozenTurn;
  initiatorName: string;
  tabScopeKey: string | null;
}

/**
 * Draws one turn. Attachments come in two shapes: a plain string is shown as muted text, while an
 * object is spread into FrozenFile and can be opened.
 */
function Turn({ turn: { role, text, tools, attachments }, initiatorName, tabScopeKey }: TurnProps) {
  const { t } = useTranslation("kivchat");
  const isPerson = role === "user";
  // An empty turn keeps its role line but gets no body. Without this check a person's empty turn
  // would still draw a padded, coloured box with nothing in it.
  const isEmpty = !text && tools.length === 0 && attachments.length === 0;
  return (
    <div>
      <div className="mb-1 text-sm text-muted">
        {isPerson ? initiatorName || t("forwardSessionRoleUser", "我") : t("forwardSessionRoleAI", "AI")}
      </div>
      {!isEmpty && (
        <div className={cx("flex flex-col gap-2", isPerson && "rounded-card bg-hover px-3 py-2")}>
          {text && <MarkdownRenderer text={text} tabScopeKey={tabScopeKey} />}
          {tools.length > 0 && (
            <div className="flex flex-wrap gap-1">
              {tools.map(({ label }, place) => (
                <Badge key={place}>{getToolDisplayName(label)}</Badge>
              ))}
            </div>
          )}
          {attachments.map((attachment, place) =>
            typeof attachment === "string" ? (
              <span key={place} className="text-sm text-muted">
                {attachment}
              </span>
            ) : (
              <FrozenFile key={place} {...attachment} tabScopeKey={tabScopeKey} />
            ),
          )}
        </div>
      )}
    </div>
  );
}

interface FrozenFileProps {
  /**
   * Without an id the file can only be named: the button is disabled and loses its arrow.
   */
  file_id?: string;
  filename: string;
  /**
   * A size of 0 is not shown, so the button then carries the name alone.
   */
  size: number;
  tabScopeKey: string | null;
}

function FrozenFile({ file_id: fileId, filename, size, tabScopeKey }: FrozenFileProps) {
  // The assertion on fileId holds because the button is disabled without an id, so a click can't
  // get here. Whoever calls this from elsewhere has to check the id first.
  const open = () =>
    void openResourceUrlInSpace(
      serializeSelfFormat({ type: "file", id: fileId!, meta: { title: filename } }),
      tabScopeKey,
    );
  return (
    <Button disabled={!fileId} onClick={open} icon={<File size={14} aria-hidden />} className="self-start">
      <span className="min-w-0 truncate">{filename}</span>
      {size > 0 && <span className="text-sm text-muted">{formatFileSize(size)}</span>}
      {fileId && <ChevronRight size={14} aria-hidden />}
    </Button>
  );
}
