/*
 * Gives each refusal of the channel API its HTTP status and its wording in Chinese and English, so
 * that the routes throw `channelFailure` with nothing but a code.
 */
import type { ChannelErrorCode } from "#protocol/api/channel.ts";
import { failuresOf } from "../core/failure.ts";

export const channelFailure = failuresOf<ChannelErrorCode>({
  CHANNEL_UNAVAILABLE: {
    status: 501,
    zh: "此平台无法从当前安装连接",
    en: "This platform can’t be connected from this installation.",
  },
  CHANNEL_TOKEN_REFUSED: {
    status: 400,
    zh: "平台不接受此 Token，请检查后重试",
    en: "The platform doesn’t accept this token. Please check it.",
  },
  CHANNEL_UNREACHABLE: {
    status: 502,
    zh: "暂时无法连接到平台，请稍后重试",
    en: "The platform can’t be reached right now. Please try again later.",
  },
  CHANNEL_ALREADY_BOUND: {
    status: 409,
    zh: "此账号已连接到 Norvane",
    en: "This account is already connected to Norvane.",
  },
});
