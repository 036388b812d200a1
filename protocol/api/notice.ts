/**
 * What a hosted service would send by SMS or mail: the local backend hands it to the host, which shows it as a
 * notification. The address lies beside the API, not below it: pages have no business here.
 */
export const LOCAL_NOTICES = "/local/notices";

/**
 * Names the host (a random id of its own choosing). On an API request: who asked, so that only this host hears
 * of it. On the subscription: whose notices to stream.
 */
export const HOST_HEADER = "X-Norvane-Host";

/**
 * File in the data folder, readable by its user alone. Its content authorises the subscription as
 * `Authorization: Bearer <content>`; the backend writes a new one at every start.
 */
export const NOTICE_KEY_FILE = "notice-key";

/** The `data` of each server-sent event. */
export interface LocalNotice {
  title: string;
  body: string;
  /** The verification code alone, so that it can be copied. */
  code?: string;
  /** The token of an invitation link that was opened in a browser and wants to go on in the window. */
  invitation?: string;
}
