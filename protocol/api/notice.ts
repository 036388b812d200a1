import type { ResourceType } from "./resource.ts";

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
 * File in the data folder, readable by its user alone, with the key by which the local backend knows the host. It
 * authorises the subscription as `Authorization: Bearer <key>`, and stands in `HOST_KEY_HEADER` of every request that
 * the host sends: who has neither this key nor a token of the backend gets next to nothing from it.
 */
export const HOST_KEY_FILE = "host-key";
export const HOST_KEY_HEADER = "X-Norvane-Key";

/**
 * Names the agent's run for which the host asks, and its conversation: "<run> <session>". It counts only beside the
 * host's key.
 */
export const AGENT_RUN_HEADER = "X-Norvane-Agent-Run";

/**
 * The host sets it on every request that it carries for a page, whatever the page says: what is for the host alone, such
 * as people's keys, isn't answered to these.
 */
export const FOR_PAGE_HEADER = "X-Norvane-For-Page";

/** The `data` of each server-sent event. */
export interface LocalNotice {
  title: string;
  body: string;
  /** The verification code alone, so that it can be copied. */
  code?: string;
  /** The token of an invitation link that was opened in a browser and wants to go on in the window. */
  invitation?: string;
  /** A shared resource whose link wants to go on in the window. */
  resource?: { type: ResourceType; id: string; organizationId: string };
}
