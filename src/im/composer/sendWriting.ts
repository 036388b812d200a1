import { MESSAGE_TYPE, type MessageMentions } from "#protocol/api/im.ts";
import { UploadCancelledError, uploadIMAttachment } from "#src/services/directUpload.ts";
import { ApiError } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";
import { showBillingErrorToast } from "#src/shell/billingToast.ts";
import { toast } from "#src/ui/toast.tsx";
import { type MessageToSend, useIMStore } from "../useIMStore.ts";
import { changeWriting, type PendingFile, writingIn } from "./writing.ts";

const log = createLogger("KivChat");
const inTurn = keyedQueue();
const uploads = new Map<string, AbortController>();

registerResetAction("im-writing-uploads", "reset", () => {
  for (const upload of uploads.values()) upload.abort();
});

/**
 * Makes messages of what somebody has written: the words go along with the card or the first file, if there is one,
 * and with the last where an agent is asked. It goes on when they leave the conversation, and always there.
 */
export function sendWriting(conversationId: string, mentions: MessageMentions): Promise<void> {
  const { content: draft, replyTo = null, card, files: all, isHeld } = writingIn(conversationId);
  const files = all.filter((file) => !file.isSending);
  const content = draft.trim();
  if (isHeld || (!content && !card && files.length === 0)) return Promise.resolve();
  const { sendMessage } = useIMStore.getState();

  const words = { convId: conversationId, content, replyTo };
  if (card) void sendMessage({ ...words, messageType: MESSAGE_TYPE.CARD, metadata: { ...mentions, card } });
  else if (files.length === 0) void sendMessage({ ...words, metadata: mentions });
  const isOut = Boolean(card) || files.length === 0;
  if (isOut) changeWriting(conversationId, SENT);
  if (files.length === 0) return Promise.resolve();
  changeWriting(conversationId, (now) => ({
    isHeld: !isOut,
    files: now.files.map((one) =>
      files.includes(one) ? { ...one, isSending: true, hasFailed: false } : one,
    ),
  }));
  const first = isOut ? undefined : { content, replyTo, metadata: mentions };
  return inTurn(conversationId, () => sendFiles(conversationId, files, draft, first));
}

/** What somebody has written on while their words waited for the file. */
const behind = (sent: string, content: string) =>
  content.startsWith(sent) ? content.slice(sent.length) : content;

/** The words that go nowhere yet, and below them what somebody has written on. */
function apart(unsent: string, content: string): string {
  const next = behind(unsent, content);
  return next === content || !next.trim() ? content : `${unsent.trimEnd()}\n${next.trimStart()}`;
}

/** A draft once it has become a message. */
const SENT = { content: "", replyTo: null, card: null, isHeld: false };

type Words = Pick<MessageToSend, "content" | "replyTo" | "metadata">;

/**
 * Sends files one after another. The first that fails waits with all behind it, and with the words when they haven't
 * gone yet.
 */
async function sendFiles(
  conversationId: string,
  files: readonly PendingFile[],
  draft: string,
  first: Words | undefined,
): Promise<void> {
  const isSameAccount = watchAccount();
  let words = first;
  // an agent begins at once, and looks at what is there by then
  const withWords = words?.metadata?.mentioned_agent_ids?.length ? files.length - 1 : 0;
  for (const [place, pending] of files.entries()) {
    if (!writingIn(conversationId).files.some(({ id }) => id === pending.id)) continue;
    const upload = new AbortController();
    uploads.set(pending.id, upload);
    try {
      const show = (fraction: number) =>
        isSameAccount() &&
        changeWriting(conversationId, { progress: overallProgress(place, fraction, files.length) });
      show(0);
      const stored = await uploadIMAttachment(pending.file, conversationId, show, upload.signal);
      if (!isSameAccount()) return;
      // somebody has put the person out meanwhile
      if (!useIMStore.getState().conversations.some(({ id }) => id === conversationId)) break;
      const { access_url: _address, cdn_url: _cdn, ...facts } = stored;
      const said = place >= withWords ? words : undefined;
      void useIMStore.getState().sendMessage({
        convId: conversationId,
        content: said?.content ?? "",
        messageType: pending.isImage ? MESSAGE_TYPE.IMAGE : MESSAGE_TYPE.FILE,
        replyTo: said?.replyTo ?? null,
        metadata: { ...said?.metadata, ...facts },
      });
      if (said) {
        changeWriting(conversationId, (now) => ({ ...SENT, content: behind(draft, now.content) }));
        words = undefined;
      }
      removePendingFile(conversationId, pending.id);
    } catch (error) {
      if (!isSameAccount()) return;
      // somebody has taken this one out: the words go with the next
      if (error instanceof UploadCancelledError) continue;
      log.error("File upload failed:", error);
      if (!showBillingErrorToast(error))
        toast({
          title: i18n.t("kivchat:uploadFailed", "上传失败"),
          description: failureText(error, pending.file.name),
          variant: "destructive",
        });
      changeWriting(conversationId, (now) => ({
        files: now.files.map((one) => (one.id === pending.id ? { ...one, hasFailed: true } : one)),
      }));
      break;
    } finally {
      uploads.delete(pending.id);
    }
  }
  const ids = new Set(files.map(({ id }) => id));
  changeWriting(conversationId, (now) => ({
    progress: null,
    ...(words && { isHeld: false, content: apart(draft, now.content) }),
    files: now.files.map((one) => (ids.has(one.id) ? { ...one, isSending: false } : one)),
  }));
}

/** The message says something else from then on; until the server has said so, the words stay in the field. */
export async function submitEdit(conversationId: string, mentions: MessageMentions): Promise<void> {
  const { editing, isHeld } = writingIn(conversationId);
  const content = editing?.content.trim();
  if (!editing || !content || isHeld) return;
  if (content !== editing.message.content) {
    changeWriting(conversationId, { isHeld: true });
    const isSameAccount = watchAccount();
    try {
      await useIMStore.getState().editMessage(editing.message, {
        mentioned_user_ids: [],
        mention_all: false,
        ...mentions,
        content,
      });
    } catch (error) {
      if (!isSameAccount()) return;
      const title = i18n.t("kivchat:editFailed", "编辑失败，请稍后重试");
      toast({ title: failureText(error, title), variant: "destructive" });
      // the message was recalled meanwhile: the words stay, to be sent anew
      const isGone = error instanceof ApiError && error.status === 404;
      return changeWriting(conversationId, (now) => ({
        isHeld: false,
        ...(isGone && {
          content: [now.content.trimEnd(), content].filter(Boolean).join("\n"),
          editing: null,
        }),
      }));
    }
    if (!isSameAccount()) return;
  }
  changeWriting(conversationId, { editing: null, isHeld: false });
}

export function removePendingFile(conversationId: string, id: string): void {
  changeWriting(conversationId, (now) => ({ files: now.files.filter((one) => one.id !== id) }));
  uploads.get(id)?.abort();
}

/** How far several files are that go one after another, in percent. */
export const overallProgress = (place: number, fraction: number, count: number): number =>
  ((place + fraction) / count) * 100;
