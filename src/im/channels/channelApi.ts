/*
 * Wraps the channel endpoints in typed calls, one request each, and keeps no state. Lists are
 * brought into one shape here, so callers get an array whichever form the server answers in;
 * failures of a request go through to the caller.
 */
import {
  CHANNEL,
  type ChannelAccount,
  type ChannelRuntimeStatus,
  type CreateChannelAccountRequest,
  type UpdateChannelAccountRequest,
  type WeixinRequest,
} from "#protocol/api/channel.ts";
import { apiService } from "#src/services/api.ts";

/** Some servers answer lists as they are. */
type Listed<Item> = { items?: Item[] } | Item[] | null;

/**
 * Both `{ items: [a] }` and `[a]` give `[a]`; null, or an object without items, gives an empty
 * list.
 */
const itemsOf = <Item>(answer: Listed<Item>): Item[] =>
  Array.isArray(answer) ? answer : (answer?.items ?? []);

const weixin = (account_id: string, organization_id: string): { body: WeixinRequest } => ({
  body: { account_id, organization_id },
});

/** Chat platforms on which people write to an organisation's agents. */
export const channelApi = {
  // Without a channel, or with an empty one, the filter is left out of the query and not sent as
  // undefined.
  listAccounts: async (organization_id: string, channel?: string): Promise<ChannelAccount[]> =>
    itemsOf(
      await apiService.call(CHANNEL.ACCOUNTS, { query: { organization_id, ...(channel && { channel }) } }),
    ),
  createAccount: (body: CreateChannelAccountRequest) => apiService.call(CHANNEL.CREATE, { body }),
  updateAccount: (accountId: string, body: UpdateChannelAccountRequest) =>
    apiService.call(CHANNEL.UPDATE(accountId), { method: "PATCH", body }),
  deleteAccount: (accountId: string) => apiService.call(CHANNEL.DELETE(accountId), { method: "DELETE" }),
  listRuntimeStatus: async (organization_id: string): Promise<ChannelRuntimeStatus[]> =>
    itemsOf(await apiService.call(CHANNEL.RUNTIME, { query: { organization_id } })),
  // This and the next two send the same body and differ only in the endpoint.
  startWeixinQrLogin: (accountId: string, organizationId: string) =>
    apiService.call(CHANNEL.WEIXIN_START, weixin(accountId, organizationId)),
  pollWeixinQrStatus: (accountId: string, organizationId: string) =>
    apiService.call(CHANNEL.WEIXIN_STATUS, weixin(accountId, organizationId)),
  refreshWeixinQrCode: (accountId: string, organizationId: string) =>
    apiService.call(CHANNEL.WEIXIN_REFRESH, weixin(accountId, organizationId)),
};
