/*
 * Connects the sources of notices with what shows them. Some follow the gateway or the store by
 * themselves; others are handed as callbacks to services, which thus need not import this folder.
 */
import { onDevicePresenceChange } from "#src/accounts/deviceStore.ts";
import { setMembershipNoticeKeeper } from "#src/accounts/membershipNotices.ts";
import { setStorageQuotaNotice } from "#src/services/directUpload.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { setFullStorageNotice } from "#src/services/persist.ts";
import { notifyDevicePresenceChange } from "./sources/devicePresence.ts";
import { showFullStorageNotice } from "./sources/fullStorage.ts";
import { followInvitationNotices } from "./sources/invitationNotices.ts";
import { followKeptNotices } from "./sources/keptNotices.ts";
import { notificationEmitter } from "./notificationEmitter.ts";
import { showStorageQuotaNotice } from "./sources/storageQuota.ts";
import { followWithSystemNotices } from "./sources/systemNotices.ts";

/** Makes this room ready. Called once, when the window starts. */
export function start(): void {
  followInvitationNotices();
  followKeptNotices();
  followWithSystemNotices();
  // Passed without its object, which works as long as `membership` doesn't use `this`.
  setMembershipNoticeKeeper(notificationEmitter.membership);
  setStorageQuotaNotice(showStorageQuotaNotice);
  setFullStorageNotice(showFullStorageNotice);
  onDevicePresenceChange(async (event) => {
    // The notice's words are looked up at once when it is made, so the texts must be loaded first.
    await loadTexts(["space"]);
    notifyDevicePresenceChange(event);
  });
}
