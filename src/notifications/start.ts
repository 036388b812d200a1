import { onDevicePresenceChange } from "#src/accounts/deviceStore.ts";
import { setMembershipNoticeKeeper } from "#src/accounts/membershipNotices.ts";
import { setStorageQuotaNotice } from "#src/services/directUpload.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { setFullStorageNotice } from "#src/services/persist.ts";
import { notifyDevicePresenceChange } from "./devicePresence.ts";
import { showFullStorageNotice } from "./fullStorage.ts";
import { followInvitationNotices } from "./invitationNotices.ts";
import { followKeptNotices } from "./keptNotices.ts";
import { notificationEmitter } from "./notificationEmitter.ts";
import { showStorageQuotaNotice } from "./storageQuota.ts";
import { followWithSystemNotices } from "./systemNotices.ts";

/** Called once, when the window starts. */
export function start(): void {
  followInvitationNotices();
  followKeptNotices();
  followWithSystemNotices();
  setMembershipNoticeKeeper(notificationEmitter.membership);
  setStorageQuotaNotice(showStorageQuotaNotice);
  setFullStorageNotice(showFullStorageNotice);
  onDevicePresenceChange(async (event) => {
    await loadTexts(["space"]);
    notifyDevicePresenceChange(event);
  });
}
