/*
 * Holds the controls for a single note: a bar of actions, an inline editor and a confirmation for
 * forgetting. The bar and the form keep no data of their own and report to callbacks, while
 * useMemoryInlineEdit owns the draft and the saving flag that the form shows. Forgetting runs over
 * the list's forgetTarget, which opens the dialog when it is set.
 */
import { MessageSquare, Pencil, ThumbsUp, Trash2 } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { MEMORY_LENGTH, type MemoryRecord } from "#protocol/api/memory.ts";
import { enterChatSession } from "#src/chat/sessions/enterSession.ts";
import { Button, IconButton } from "#src/ui/button.tsx";
import { ConfirmDialog } from "#src/ui/confirmDialog.tsx";
import { Textarea } from "#src/ui/input.tsx";
import type { AgentMemoryList } from "./useAgentMemoryList.ts";

interface MemoryActionBarProps {
  memo: MemoryRecord;
  busy: boolean;
  onUseful: () => void;
  onEdit: () => void;
  onForget: () => void;
}

/** What can be done with a note; shows under the pointer and for the keyboard. */
export function MemoryActionBar({ memo, busy, onUseful, onEdit, onForget }: MemoryActionBarProps) {
  const { t } = useTranslation("agentMemory");
  // Without a session id there is no button to the conversation. A message id is passed along just
  // when there is one. That button ignores busy, since opening a conversation changes nothing in
  // the note.
  const { session_id: sessionId, message_id: messageId } = memo;
  return (
    <>
      {sessionId && (
        <IconButton
          size="small"
          label={t("actions.openConversation", "打开对话")}
          onClick={() => void enterChatSession(null, sessionId, messageId ? { messageId } : {})}
        >
          <MessageSquare size={14} />
        </IconButton>
      )}
      <IconButton size="small" label={t("actions.useful", "有用")} disabled={busy} onClick={onUseful}>
        <ThumbsUp size={14} />
      </IconButton>
      <IconButton size="small" label={t("actions.correct", "纠正")} disabled={busy} onClick={onEdit}>
        <Pencil size={14} />
      </IconButton>
      <IconButton size="small" label={t("actions.forget", "忘记")} disabled={busy} onClick={onForget}>
        <Trash2 size={14} />
      </IconButton>
    </>
  );
}

/** A failure leaves the editor open, with what was typed. */
export function useMemoryInlineEdit(
  { id, content }: MemoryRecord,
  correct: (memoryId: string, content: string) => Promise<void>,
) {
  // Undefined means that the editor is closed; an empty string means that it is open with
  // everything deleted. Testing the draft for truth instead would close the editor as soon as the
  // last letter is gone.
  const [draft, setDraft] = useState<string>();
  const [saving, setSaving] = useState(false);
  const cancel = () => setDraft(undefined);
  return {
    editing: draft !== undefined,
    draft: draft ?? content,
    setDraft,
    saving,
    startEdit: () => setDraft(content),
    cancel,
    async save() {
      const next = draft?.trim();
      // A blank or unchanged text closes the editor without a request. With the content "Ada", a
      // draft of " Ada " is trimmed to "Ada" and counts as unchanged.
      if (!next || next === content) return cancel();
      setSaving(true);
      try {
        // The correct callback has to reject on failure, because only a rejection skips the cancel
        // below and so keeps the draft.
        await correct(id, next);
        cancel();
      } catch {
        // a toast has said why
      } finally {
        setSaving(false);
      }
    },
  };
}

/**
 * Takes what useMemoryInlineEdit returns, except the two members with which the caller decides
 * whether the form is shown at all.
 */
export function MemoryEditForm({
  draft,
  saving,
  setDraft,
  cancel,
  save,
}: Omit<ReturnType<typeof useMemoryInlineEdit>, "editing" | "startEdit">) {
  const { t } = useTranslation(["agentMemory", "common"]);
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-2">
      <Textarea
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person has just asked to write here
        autoFocus
        autoGrow
        rows={1}
        aria-label={t("actions.correct", "纠正")}
        value={draft}
        maxLength={MEMORY_LENGTH}
        disabled={saving}
        onChange={({ target }) => setDraft(target.value)}
        onEscape={cancel}
        onKeyDown={(event) => {
          // Enter alone still makes a new line; with Ctrl or Cmd it saves, and the default is
          // prevented so that the key adds no break to the draft.
          if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey)) return;
          event.preventDefault();
          void save();
        }}
      />
      <div className="flex justify-end gap-2">
        <Button size="small" variant="ghost" disabled={saving} onClick={cancel}>
          {t("actions.cancel", "取消")}
        </Button>
        <Button size="small" loading={saving} onClick={() => void save()}>
          {t("common:save", "保存")}
        </Button>
      </div>
    </div>
  );
}

/**
 * Shows whichever note stands in forgetTarget, so one dialog serves the whole list. Each change of
 * the open state clears the target, which is what closes it.
 */
export function ForgetDialog({
  list: { forgetTarget, setForgetTarget, doForget },
  title,
}: {
  list: AgentMemoryList;
  title: string;
}) {
  const { t } = useTranslation("agentMemory");
  return (
    <ConfirmDialog
      open={forgetTarget !== undefined}
      onOpenChange={() => setForgetTarget(undefined)}
      variant="destructive"
      title={title}
      description={t(
        "diary.forgetDesc",
        "忘记后，TA 之后不会再用到这条记忆，也不会在这里显示。此操作不可撤销。",
      )}
      confirmText={t("actions.forget", "忘记")}
      cancelText={t("actions.cancel", "取消")}
      onConfirm={() => forgetTarget && doForget(forgetTarget.id)}
    />
  );
}
