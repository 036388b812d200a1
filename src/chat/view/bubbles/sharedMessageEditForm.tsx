/*
 * Lets a guest rewrite a message of their own in a shared conversation. The field holds only the
 * words; references to copied conversations are taken out first and put back in front on saving.
 * Each change goes through messageEdits as well as the state, so an unfinished edit is found again
 * when the form is mounted anew. A save sends the new content along with the content it replaces,
 * then reconciles the session and closes; a version conflict keeps the form open for another try.
 */
import { useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { SHARE_LIMITS } from "#protocol/api/sessionShare.ts";
import { messageOf } from "#src/bridge/values.ts";
import { takeOutReferences } from "#src/chat/runtime/conversationReference.ts";
import { reconcileEditedMessage } from "#src/chat/runtime/guestSessions.ts";
import { editSharedMessage } from "#src/chat/runtime/shareRequests.ts";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { ApiError } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { Textarea } from "#src/ui/input.tsx";
import { focusAfterPress } from "../focusAfterPress.ts";
import { messageEdits } from "./guestWords.ts";

const log = createLogger("SharedTask");

export interface SharedMessageEditFormProps {
  message: ChatMessage;
  sessionId: string;
  shareId: string;
  onCancel: () => void;
}

const wordsOf = (content: string): string => takeOutReferences(content).words;

/** Stands in the place of a colleague's own words while they change them. */
export function SharedMessageEditForm({ message, sessionId, shareId, onCancel }: SharedMessageEditFormProps) {
  const { t } = useTranslation("chat");
  const { id, content = "" } = message;
  // A kept edit wins over the message. Its before is the content from when that edit began, which
  // may differ from what the message holds now, and a save must send that older one for a change
  // in between to be noticed.
  const [{ text, before }, setEdit] = useState(
    () => messageEdits.read(id) ?? { text: wordsOf(content), before: content },
  );
  const [isSaving, setSaving] = useState(false);
  const [failure, setFailure] = useState("");
  /** Refused once because of it, the person replaces what another window has written there. */
  const [knowsOther, setKnowsOther] = useState(false);
  const form = useRef<HTMLFormElement>(null);
  // After a conflict the present content becomes the base, for the comparison and for the
  // references that are kept.
  const replaced = knowsOther ? content : before;
  /** Copied conversations stay with the message, which shows them by their names. */
  const references = takeOutReferences(replaced).found.map(({ rawBlock }) => rawBlock);
  // References first, then the words, with a blank line between; empty parts fall out, so a
  // message of references alone can be saved. The field's limit is reduced by what isn't typed: a
  // reference of 30 characters and two line breaks take 32 from it.
  const written = [...references, text.trim()].filter(Boolean).join("\n\n");
  const canSave = !isSaving && written !== "";

  // State and kept edit are written together; changing one alone would lose or revive words on the
  // next mount.
  const change = (edit: { text: string; before: string }) => {
    setEdit(edit);
    messageEdits.keep(id, edit);
  };
  const close = () => {
    // Without this, the discarded words would come back the next time the form opens for this
    // message.
    messageEdits.keep(id, null);
    // the keys that scroll work again
    if (form.current?.contains(document.activeElement))
      form.current.closest<HTMLElement>("[role=log]")?.focus({ preventScroll: true });
    // Comes last, since the lines above need the form still in the document to see whether it has
    // the focus and to find the log around it.
    onCancel();
  };
  const save = async () => {
    if (!canSave) return;
    // Words that differ in nothing but outer spaces close the form without a request.
    if (text.trim() === wordsOf(replaced).trim()) return close();
    setSaving(true);
    setFailure("");
    try {
      const { message_id: editedId } = await editSharedMessage(shareId, id, written, replaced);
      // saved again, it is compared with this
      change({ text, before: written });
      setKnowsOther(false);
      // Uses the id from the answer, which needn't be the one that was sent.
      await reconcileEditedMessage(sessionId, editedId);
      close();
    } catch (error) {
      log.warn("a message in a shared task was not changed:", error);
      const whatFailed = t("sharedMessageEdit.failed", "修改未能保存，请稍后重试");
      // An ApiError gets the general sentence as its fallback, other errors their own message if
      // they have one.
      setFailure(failureText(error, error instanceof ApiError ? whatFailed : messageOf(error) || whatFailed));
      if (errorCodeOf(error) === "VERSION_CONFLICT") {
        // Fetched before knowsOther is set, so that the next try replaces the newer content. If an
        // edit began from A and B stands there now, the first save sends A and is refused, and the
        // next sends B once it has arrived. A failure here is swallowed, as the conflict is
        // already shown.
        await reconcileEditedMessage(sessionId, id).catch(() => {});
        setKnowsOther(true);
      }
    }
    setSaving(false);
  };

  return (
    <form
      ref={form}
      className="grid w-full gap-1.5"
      onSubmit={(event) => {
        // Stops the browser's own submit, which would load the page anew.
        event.preventDefault();
        void save();
      }}
    >
      <Textarea
        ref={focusAfterPress}
        autoGrow
        rows={1}
        value={text}
        readOnly={isSaving}
        maxLength={SHARE_LIMITS.message - (written.length - text.trim().length)}
        aria-label={t("sharedMessageEdit.label", "编辑共享消息")}
        onChange={({ target }) => change({ text: target.value, before })}
        onEnter={(event) => {
          // Enter without a modifier is left to the field.
          if (!event.ctrlKey && !event.metaKey) return;
          event.preventDefault();
          void save();
        }}
        onEscape={() => {
          // Matches the cancel button, which is disabled during a save: the edit can't be dropped
          // while its request is under way.
          if (!isSaving) close();
        }}
      />
      <div className="flex items-start gap-2">
        <span className="min-w-0 flex-1 text-sm text-muted">
          {t("sharedMessageEdit.hint", "所有人都会看到修改 · Esc 取消 · Ctrl/⌘+Enter 保存")}
        </span>
        <Button size="small" variant="ghost" className="shrink-0" disabled={isSaving} onClick={close}>
          {t("sharedMessageEdit.cancel", "取消")}
        </Button>
        <Button type="submit" size="small" variant="primary" className="shrink-0" disabled={!canSave}>
          {isSaving ? t("sharedMessageEdit.saving", "保存中…") : t("sharedMessageEdit.save", "保存")}
        </Button>
      </div>
      {failure && (
        <p role="alert" className="text-sm text-danger">
          {failure}
        </p>
      )}
    </form>
  );
}
