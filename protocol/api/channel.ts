import type { AgentReplyUpdate } from "./im.ts";
import { get, patch, post, put, remove } from "./path.ts";

/** Chat platforms on which people write to an organisation's agents. */
export const CHANNEL = {
  /** The kinds of channels that this backend can run. */
  KINDS: get<{ items: ChannelKind[] }>`/channel/kinds`,
  ACCOUNTS: get<
    { items: ChannelAccount[] },
    { organization_id: string; channel?: string | undefined }
  >`/channel/accounts`,
  CREATE: post<ChannelAccount, CreateChannelAccountRequest>`/channel/accounts`,
  UPDATE: (accountId: string) =>
    patch<ChannelAccount, UpdateChannelAccountRequest>`/channel/accounts/${accountId}`,
  DELETE: (accountId: string) => remove`/channel/accounts/${accountId}`,
  /** Makes a code that lets one person in, once; for whoever connected the account. */
  PAIR: (accountId: string) => post<ChannelPairing>`/channel/accounts/${accountId}/pairings`,
  REMOVE_PERSON: (accountId: string, personId: string) =>
    remove`/channel/accounts/${accountId}/people/${personId}`,
  RUNTIME: get<{ items: ChannelRuntimeStatus[] }, { organization_id: string }>`/channel/runtime/status`,
  /** An agent's answer to a message from a channel, sent by the host where the agent works, as for groups. */
  AGENT_REPLY: (messageRef: string) => put<null, AgentReplyUpdate>`/channel/replies/${messageRef}`,

  WEIXIN_START: post<unknown, WeixinRequest>`/channel/weixin/qr-login/start`,
  WEIXIN_STATUS: post<unknown, WeixinRequest>`/channel/weixin/qr-login/status`,
  WEIXIN_REFRESH: post<unknown, WeixinRequest>`/channel/weixin/qr-login/refresh`,
} as const;

export const CHANNEL_KINDS = ["telegram"] as const;
export type ChannelKind = (typeof CHANNEL_KINDS)[number];

export interface ChannelAccount {
  id: string;
  organization_id: string;
  channel: ChannelKind;
  /** The account's name for the person; at first the one that it has on the platform. */
  name: string;
  /** The name by which people find the account on the platform. */
  handle: string;
  enabled: boolean;
  agent_id: string;
  agent_name: string;
  /** The workspace of whoever connected the account, on whose device the agent works. */
  workspace_id: string;
  workspace_name: string;
  owner_user_id: string;
  /** The people who may write to the account. */
  people: ChannelPerson[];
  created_at: string;
}

export interface ChannelPerson {
  id: string;
  name: string;
  added_at: string;
}

export interface CreateChannelAccountRequest {
  organization_id: string;
  channel: string;
  /** The token of the bot. Nobody ever reads it again. */
  token: string;
  agent_id: string;
  workspace_id: string;
}

export interface UpdateChannelAccountRequest {
  name?: string;
  enabled?: boolean;
  token?: string;
  agent_id?: string;
  workspace_id?: string;
}

export interface ChannelPairing {
  code: string;
  /** The address that opens the platform with the code in it. */
  link: string;
  expires_at: string;
}

export interface ChannelRuntimeStatus {
  channel: ChannelKind;
  account_id: string;
  status: "starting" | "running" | "stopped" | "failed";
  last_error: ChannelProblem | null;
}

/** The token is wrong or was revoked; something else fetches the messages, too; the platform doesn't answer. */
export type ChannelProblem = "token_refused" | "used_elsewhere" | "unreachable";

export interface WeixinRequest {
  account_id: string;
  organization_id: string;
}

export type ChannelErrorCode =
  | "CHANNEL_UNAVAILABLE"
  | "CHANNEL_TOKEN_REFUSED"
  | "CHANNEL_UNREACHABLE"
  | "CHANNEL_ALREADY_BOUND";
