import { CHAT, type TakeBackRequest } from "#protocol/api/chat.ts";
import { type AnswerElsewhere, NOT_MINE, type RequestElsewhere } from "#protocol/agent/elsewhere.ts";
import type {
  LeftFile,
  LeftRecord,
  RewindPreview,
  TimelineAnswer,
  Unsaved,
} from "#protocol/agent/timeline.ts";
import { messageOf } from "#src/bridge/values.ts";
import { contentOfMessage, returnToComposer, withdrawFromComposer } from "#src/chat/runtime/composerState.ts";
import { askAgent, askHere } from "#src/chat/runtime/elsewhere.ts";
import { reconcileSessionMessages } from "#src/chat/runtime/sessionMessages.ts";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { apiService } from "#src/services/api.ts";
import { errorCodeOf, failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { fileNameOf } from "#src/services/paths.ts";
import { conversationScopeKey } from "#src/shell/conversationScopes.ts";
import { listUnsavedResources } from "#src/shell/unsavedResources.ts";
import { toast } from "#src/ui/toast.tsx";
import { RESTORE_UNDO_MS } from "../constants.ts";
import { reloadMessages } from "../messageLoading.ts";
import { loadUpTo } from "../messageNavigation.ts";
import { isTaskRunOver } from "../taskRunOver.ts";
import { refreshSession } from "../sessionLists.ts";
import { goingMessages, hasChangedFiles, isOwnWord, namesOfOutlasting } from "./goingMessages.ts";
import {
  type ConfirmRewindOptions,
  type RewindPreviewRequest,
  useTimelineStore,
} from "./useTimelineStore.ts";

const log = createLogger("Timeline");

let answerPending: ((isBack: boolean) => void) | undefined;

/**
 * Goes back to a message, once the person has seen what that changes. To send a message again they are asked only where
 * more than itself and its answer goes. False: all is as it was.
 */
export async function requestRewindPreview(request: RewindPreviewRequest): Promise<boolean> {
  const { sessionId, intent } = request;
  let preview: Awaited<ReturnType<typeof fetchRewindPreview>> | undefined;
  if (intent !== "rollback") {
    if (isTaskRunOver(sessionId)) return false;
    preview = await fetchRewindPreview(request);
    if (!preview.success && preview.code === "MESSAGE_GONE") return tellMissing(sessionId);
    // after a reload, an edited message may stand further up than the window has loaded, with much behind it
    const isSeen = await loadUpTo(sessionId, request.targetMessageId, () => true).catch(() => false);
    const isMore =
      !isSeen ||
      !preview.success ||
      preview.files.length + preview.records.length > 0 ||
      (!preview.hasCopied && leavesFiles(request)) ||
      namesOfOutlasting(goingIn(request)).length > 0;
    if (preview.success && !isMore && ownWordsIn(request).length <= 1)
      return executeRewind(request, { preview, leave: [], filesToo: true });
  }
  return askPerson(request, preview?.success ? preview : undefined);
}

function askPerson(request: RewindPreviewRequest, preview: RewindPreview | undefined): Promise<boolean> {
  answerPending?.(false);
  return new Promise((resolve) => {
    answerPending = resolve;
    useTimelineStore.setState({ rewindPreview: { ...request, ...(preview && { preview }) } });
  });
}

export function cancelRewindPreview(): void {
  useTimelineStore.setState({ rewindPreview: null });
  answerPending?.(false);
  answerPending = undefined;
}

export async function confirmRewindPreview(choice: ConfirmRewindOptions): Promise<void> {
  const { rewindPreview: request } = useTimelineStore.getState();
  if (!request) return;
  const answer = answerPending;
  answerPending = undefined;
  useTimelineStore.setState({ rewindPreview: null });
  answer?.(await executeRewind(request, choice));
}

/** Says that a message can't be gone back to: it was taken back elsewhere, or never stored. */
export function tellMissing(sessionId: string): false {
  toast.warning(
    i18n.t(
      "chat:rewind.targetMissingResynced",
      "该消息已无法回退（可能已被清理或与服务端不同步），已为你刷新对话",
    ),
  );
  void reloadMessages(sessionId);
  return false;
}

export async function fetchRewindPreview(request: RewindPreviewRequest) {
  const { sessionId, targetMessageId: messageId, keep } = request;
  const asked = { messageId, keep, ...unsavedFiles() };
  const answer = await ask("previewRewind", sessionId, asked);
  if (answer.success || answer.code !== "DEVICE_OFFLINE") return answer;
  const ofWords = await ask("previewRewind", sessionId, asked, true);
  return ofWords.success ? { ...ofWords, isWithoutFiles: true } : ofWords;
}

export const readFileChange = (
  { sessionId, targetMessageId, keep }: RewindPreviewRequest,
  file: { folder: string; path: string },
) => ask("readFileChange", sessionId, { messageId: targetMessageId, keep, ...file });

/** An agent that was still at work has changed the conversation by its end: as often as that may be tried again. */
const TRIES = 3;

async function executeRewind(
  request: RewindPreviewRequest,
  choice: ConfirmRewindOptions,
  tries = TRIES,
): Promise<boolean> {
  const { sessionId, targetMessageId, keep, intent } = request;
  const { preview, leave, filesToo, reason = "" } = choice;
  const [firstWord] = ownWordsIn(request);
  const answer = await whileRestoring(sessionId, async () => {
    const { revision, isWithoutFiles } = preview;
    const wishes = { leave, filesToo, reason: reason.trim(), ...unsavedFiles() };
    const asked = { messageId: targetMessageId, keep, revision, ...wishes };
    const answer = await ask("rewindSession", sessionId, asked, isWithoutFiles);
    // within it: who sends a message anew isn't offered for a moment to undo that
    if (answer.success) await Promise.all([reloadMessages(sessionId), refreshSession(sessionId)]);
    return answer;
  });
  if (!answer.success) {
    const next = answer.code === "PREVIEW_STALE" && tries > 1 && (await fetchRewindPreview(request));
    if (next && next.success) {
      // another window was faster
      if (next.messages === 0) return true;
      const isSeen = !filesToo || impactOf(next) === impactOf(preview);
      if (isSeen) return executeRewind(request, { ...choice, preview: next }, tries - 1);
      toast.info(textOfFailure(answer, ""));
      return askPerson(request, next);
    }
    tellFailure(answer, i18n.t("chat:checkpoint.rollbackFailed", "回退失败，请稍后重试"));
    // it shows what has changed
    if (answer.code === "PREVIEW_STALE" || answer.code === "MESSAGE_GONE") void reloadMessages(sessionId);
    return false;
  }
  // the agent would begin anew beside documents that it has changed already
  const isHeldBack = intent !== "rollback" && answer.rewind.failed.length > 0;
  if (isHeldBack)
    toast.warning(
      i18n.t(
        "chat:checkpoint.editResendPausedResourceRestoreFailed",
        "资源未能完整恢复，已暂停自动发送；编辑内容已保留",
      ),
    );
  // what is written anew stands in the composer; a colleague's words never become the person's
  const isWrittenAnew = intent === "rollback" || (intent === "resend" && isHeldBack);
  if (isWrittenAnew && firstWord && !firstWord.metadata?.asker)
    returnToComposer(conversationScopeKey(sessionId), contentOfMessage(firstWord));
  return !isHeldBack;
}

/** What the last rewind took back comes again, except for files that somebody has changed since. */
export async function unrevertSession(sessionId: string): Promise<void> {
  const rewindId = useChatStore.getState().getSessionById(sessionId)?.rollback_state?.rewind_id;
  if (!rewindId) return;
  const asked = { rewindId, ...unsavedFiles() };
  const answer = await whileRestoring(sessionId, async () => {
    const answer = await ask("undoRewind", sessionId, asked);
    if (answer.success || answer.code !== "DEVICE_OFFLINE") return answer;
    const ofWords = await ask("undoRewind", sessionId, asked, true);
    return !ofWords.success && ofWords.code === NOT_MINE ? answer : ofWords;
  });
  if (!answer.success) {
    tellFailure(answer, i18n.t("chat:checkpoint.unrevertFailed", "撤销回退失败，请稍后重试"));
    void refreshSession(sessionId);
    return;
  }
  await Promise.all([readBroughtBack(sessionId), refreshSession(sessionId)]);
  const { left, recordsLeft = [], failed } = answer;
  const description = textOfStayed(left, recordsLeft);
  if (failed.length > 0) tellFailedRecords(sessionId, rewindId);
  if (left.length > 0)
    toast.warning(
      i18n.t("chat:checkpoint.unrevertFilesPartialFailed", {
        count: left.length,
        defaultValue: "撤销回退时 {{count}} 个文件未能还原，请手动检查工作区",
      }),
      { description },
    );
  else if (failed.length === 0)
    toast.success(i18n.t("chat:checkpoint.unrevertSuccess", "已撤销回退，对话已恢复"), { description });
}

/** Reads a conversation whose rewind was undone, here or elsewhere: words that came into its composer stand there again. */
export async function readBroughtBack(sessionId: string): Promise<void> {
  const before = new Set(messagesOf(sessionId).map(({ id }) => id));
  await reconcileSessionMessages(sessionId, { force: true, silentOnError: true, reason: "undone" });
  for (const message of messagesOf(sessionId))
    if (!before.has(message.id) && isOwnWord(message))
      withdrawFromComposer(conversationScopeKey(sessionId), contentOfMessage(message));
}

/** How many names are listed: so many fit into a line or two. */
const NAMED = 4;

/** Names what somebody has changed meanwhile, or wanted to stay; nothing when all went back. */
export function textOfStayed(
  files: readonly LeftFile[],
  records: readonly LeftRecord[] = [],
): string | undefined {
  const namesOf = (partly: boolean) =>
    records.flatMap(({ title, is_partly = false }) => (is_partly === partly ? title : []));
  const whole = listed([...files.map(({ path }) => fileNameOf(path)), ...namesOf(false)]);
  const partly = listed(namesOf(true));
  const sentences = [
    whole && i18n.t("chat:checkpoint.stayed", "保持现状：{{names}}。", { names: whole }),
    partly &&
      i18n.t("chat:checkpoint.stayedPartly", "有人之后改过的部分保持现状：{{names}}。", { names: partly }),
  ];
  return sentences.filter(Boolean).join(" ") || undefined;
}

function listed(names: readonly string[]): string {
  const all = [...new Set(names)];
  const further = all.length > NAMED ? ` +${all.length - NAMED}` : "";
  return new Intl.ListFormat(i18n.language).format(all.slice(0, NAMED)) + further;
}

function tellFailedRecords(sessionId: string, rewindId: string): void {
  toast.warning(i18n.t("chat:checkpoint.unrevertResourcePartialToast", "已恢复部分内容，仍有资源需要处理"), {
    action: {
      label: i18n.t("chat:checkpoint.retryRestoreBtn", "重试恢复"),
      onClick: () => void retryFailedResourceRestore(sessionId, rewindId),
    },
  });
}

/** Documents, tables and decks that could not be taken back, or brought back, once more. */
export async function retryFailedResourceRestore(sessionId: string, rewindId?: string): Promise<void> {
  const whatFailed = i18n.t("chat:checkpoint.retryRestoreFailed", "资源恢复重试失败，请稍后再试");
  try {
    const body = rewindId ? { rewind_id: rewindId } : {};
    const { rewind } = await apiService.call(CHAT.RETRY_RECORDS(sessionId), { body });
    await refreshSession(sessionId);
    const description = textOfStayed([], rewind.records_left);
    if (rewind.failed.length > 0) toast.warning(whatFailed);
    else toast.success(i18n.t("chat:checkpoint.retryRestoreSuccess", "资源恢复重试成功"), { description });
  } catch (error) {
    log.warn("records were not taken back", sessionId.slice(0, 8), error);
    toast.error(failureText(error, whatFailed));
  }
}

/** What agents did to documents, tables and decks in a turn goes back. Words and files stay. */
export const rollbackAgentRun = (sessionId: string, request: TakeBackRequest): Promise<void> =>
  withRecords(sessionId, async () => {
    const { rewind, left } = await apiService.call(CHAT.TAKE_BACK_RECORDS(sessionId), { body: request });
    const description = textOfStayed([], left);
    if (rewind?.failed.length) tellFailedRecords(sessionId, rewind.id);
    else if (rewind)
      toast.success(i18n.t("chat:checkpoint.agentRunRollbackSuccess", "AI 操作已回滚"), {
        description,
        duration: RESTORE_UNDO_MS,
        action: {
          label: i18n.t("common:undo", "撤销"),
          onClick: () => void undoResourceRollback(sessionId, rewind.id),
        },
      });
    else if (left.length > 0)
      toast.info(i18n.t("chat:checkpoint.agentRunAllStayed", "没有撤销：AI 之后又有人改过"), { description });
    else toast.info(i18n.t("chat:checkpoint.agentRunNoChanges", "此次 AI 操作无可回滚的资源变更"));
  });

/** Brings back what was taken back. Possible at any time, from the history of rewinds. */
export const undoResourceRollback = (sessionId: string, rewindId: string): Promise<void> =>
  withRecords(sessionId, async () => {
    const { rewind } = await apiService.call(CHAT.UNDO_REWIND(sessionId, rewindId), { method: "DELETE" });
    const description = textOfStayed([], rewind.records_left);
    if (rewind.failed.length > 0) tellFailedRecords(sessionId, rewindId);
    else toast.success(i18n.t("chat:checkpoint.agentRunBack", "AI 的改动已恢复"), { description });
  });

async function withRecords(sessionId: string, work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    log.warn("a turn's changes of records stay as they are", sessionId.slice(0, 8), error);
    const reason = failureText(error, i18n.t("chat:checkpoint.layerFilesFailed", "恢复失败"));
    toast.error(
      i18n.t("chat:checkpoint.agentRunRollbackFailed", "撤销这次 AI 操作未完成：{{reason}}", { reason }),
    );
  }
}

/** Whether the files stay as they are: what the agent has changed there does, unless the preview names it. */
const leavesFiles = (request: RewindPreviewRequest) => goingIn(request).some(hasChangedFiles);

/** What the person has read of a preview. */
const impactOf = ({ files, records }: RewindPreview) => JSON.stringify([files, records]);

/** An editor's unsaved words count like a change of the file. */
function unsavedFiles(): Unsaved {
  const files = listUnsavedResources().filter(({ type }) => type === "file");
  const texts = files.flatMap(({ id, read }) => (read ? [[id, read()] as const] : []));
  return { unsaved: files.map(({ id }) => id), unsavedTexts: Object.fromEntries(texts) };
}

const messagesOf = (sessionId: string) => useChatStore.getState().messagesBySessionId[sessionId] ?? [];

const ownWordsIn = (request: RewindPreviewRequest) => goingIn(request).filter(isOwnWord);

const goingIn = ({ sessionId, targetMessageId, keep }: RewindPreviewRequest) =>
  goingMessages(messagesOf(sessionId), targetMessageId, keep);

type Operations = "previewRewind" | "readFileChange" | "rewindSession" | "undoRewind";

/**
 * The device with the files is asked; `isHere` has this one do it, for the words alone. Never fails: what can't be done
 * is an answer.
 */
async function ask<Name extends Operations>(
  name: Name,
  sessionId: string,
  request: RequestElsewhere<Name>,
  isHere = false,
): Promise<AnswerElsewhere<Name>> {
  try {
    return await (isHere ? askHere : askAgent)(sessionId, name, request);
  } catch (error) {
    log.error(`nobody could do "${name}"`, error);
    const code = errorCodeOf(error) || "UNAVAILABLE";
    return { success: false, code, error: messageOf(error) } as AnswerElsewhere<Name>;
  }
}

async function whileRestoring<Answer>(sessionId: string, work: () => Promise<Answer>): Promise<Answer> {
  useTimelineStore.setState({ restoringSessionId: sessionId });
  try {
    return await work();
  } finally {
    useTimelineStore.setState(({ restoringSessionId }) =>
      restoringSessionId === sessionId ? { restoringSessionId: null } : {},
    );
  }
}

export function textOfFailure(
  { code, error }: Extract<TimelineAnswer<object>, { success: false }>,
  whatFailed: string,
): string {
  return code === "UNAVAILABLE"
    ? i18n.t("chat:checkpoint.runtimeRollbackUnavailable", "本地运行时回退能力不可用，无法执行回退")
    : failureText({ code, message: error }, whatFailed);
}

function tellFailure(answer: Extract<TimelineAnswer<object>, { success: false }>, whatFailed: string): void {
  log.warn(`going back in time failed: ${answer.code} ${answer.error}`);
  toast.error(textOfFailure(answer, whatFailed));
}
