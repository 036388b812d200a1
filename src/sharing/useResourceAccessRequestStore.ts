/*
 * Keeps the state of the dialog in which a person approves somebody's request for access. A
 * notification fills it through openConfirm, and approve sends the answer to the server, while
 * close only hides the question. The requestId ties them together: approve does nothing without it
 * and compares it afterwards to see whether the same question is still shown. Each success raises
 * approvals, so that views can notice it.
 */
import { create } from "zustand";
import { ACCESS_REQUEST } from "#protocol/api/resource.ts";
import { text } from "#src/bridge/values.ts";
import type { LocalNotification } from "#src/notifications/useNotificationStore.ts";
import { wordsOf } from "#src/notifications/wording.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { registerStoreReset } from "#src/services/resets.ts";
import { toast } from "#src/ui/toast.tsx";

interface ResourceAccessRequestState {
  open: boolean;
  /**
   * Null while the dialog is closed.
   */
  requestId: string | null;
  title: string;
  body: string;
  isApproving: boolean;
  error: string | null;
  /** How many were approved here: what shows who has access reads it again. */
  approvals: number;
  /** Shows what somebody asks for, as the bell told it. */
  openConfirm(notification: Pick<LocalNotification, "type" | "title" | "body" | "metadata">): void;
  /** The request waits on. */
  close(): void;
  /** Lets the person in. Fails after its toast; the question stays for another try. */
  approve(): Promise<void>;
}

const log = createLogger("ResourceAccessRequest");
/** The words stay while the dialog fades. */
const CLOSED = { open: false, requestId: null, isApproving: false, error: null };

/** Somebody asks to see or to change something of this person's. */
export const useResourceAccessRequestStore = create<ResourceAccessRequestState>()((set, get) => ({
  ...CLOSED,
  title: "",
  body: "",
  approvals: 0,
  openConfirm(notification) {
    const { metadata = {} } = notification;
    const requestId = text(metadata["request_id"])?.trim();
    // An id that is missing or blank ends in a toast, and the dialog's state stays untouched.
    if (!requestId) {
      toast.error(i18n.t("common:notification.resourceAccess.missingRequestTitle", "无法打开申请"), {
        description: i18n.t(
          "common:notification.resourceAccess.missingRequestDescription",
          "通知缺少申请编号，请稍后重试或从消息重新申请",
        ),
      });
      return;
    }
    const { title, body } = wordsOf(notification, i18n.t);
    // The role from the notification only picks the fallback wording; any value but "editor" is
    // worded as viewing. It isn't sent along on approval, and the toast that follows names the
    // role from the server's answer.
    const isEdit = metadata["role"] === "editor";
    const question = isEdit
      ? i18n.t("common:notification.resourceAccess.confirmTitleEditor", "确认授予编辑权限？")
      : i18n.t("common:notification.resourceAccess.confirmTitle", "确认授予查看权限？");
    const consequence = isEdit
      ? i18n.t(
          "common:notification.resourceAccess.confirmDescriptionEditor",
          "确认后对方将获得该资源的编辑（editor）权限。取消仅关闭弹窗，申请仍保持待处理。",
        )
      : i18n.t(
          "common:notification.resourceAccess.confirmDescription",
          "确认后对方将获得该资源的查看（viewer）权限。取消仅关闭弹窗，申请仍保持待处理。",
        );
    // CLOSED comes first so that an error or a running approval of an earlier request doesn't
    // carry over; open and requestId then override it. A blank title or body gives way to the
    // fallback text.
    set({
      ...CLOSED,
      open: true,
      requestId,
      title: title.trim() || question,
      body: body.trim() || consequence,
    });
  },
  // An approval already sent runs on after this. Its toast and its count still come.
  close: () => set(CLOSED),
  async approve() {
    const { requestId, isApproving } = get();
    // A second press while the first is under way ends here, which works because isApproving is
    // set before the first await.
    if (!requestId || isApproving) return;
    set({ isApproving: true, error: null });
    // Asks for the current id at each call, since the person may close the dialog or open another
    // during the wait. If "r1" is approved while "r2" has been opened, "r2" stays open and doesn't
    // get the error of "r1".
    const isShown = () => get().requestId === requestId;
    try {
      const { role } = await apiService.call(ACCESS_REQUEST.APPROVE(requestId), { body: {} });
      toast.success(
        role === "editor"
          ? i18n.t("common:notification.resourceAccess.approvedTitleEditor", "已授予编辑权限")
          : i18n.t("common:notification.resourceAccess.approvedTitle", "已授予查看权限"),
      );
      set(({ approvals }) => ({ approvals: approvals + 1, ...(isShown() && CLOSED) }));
    } catch (error) {
      log.warn("approve resource access request failed", requestId, error);
      const failed = i18n.t("common:notification.resourceAccess.approveFailed", "批准失败，请稍后重试");
      // When failureText gives back the general sentence, the toast leaves out its description, so
      // the same words don't stand there twice.
      const reason = failureText(error, failed);
      if (isShown()) set({ isApproving: false, error: reason });
      toast.error(failed, { description: reason === failed ? undefined : reason });
      throw error;
    }
  },
}));

registerStoreReset("resource-access-request", useResourceAccessRequestStore);
