import type { FeishuRegion } from "#protocol/api/feishu.ts";

/** Where Feishu answers requests, and where people sign in. */
export interface FeishuAddresses {
  api: string;
  accounts: string;
}

export const FEISHU_ADDRESSES: Record<FeishuRegion, FeishuAddresses> = {
  feishu: { api: "https://open.feishu.cn", accounts: "https://accounts.feishu.cn" },
  lark: { api: "https://open.larksuite.com", accounts: "https://accounts.larksuite.com" },
};

/** The rights that are asked for at Feishu: all of them read, and the last one lets the sign-in last. */
export const FEISHU_SCOPES = [
  "drive:drive:readonly",
  "wiki:wiki:readonly",
  "docx:document:readonly",
  "sheets:spreadsheet:readonly",
  "bitable:app:readonly",
  "offline_access",
];
