/*
 * Holds the failures of connectors, GitHub and Feishu, each with its HTTP status and its text in
 * two languages, from which `failuresOf` makes the function that callers throw with.
 */
import { failuresOf } from "../core/failure.ts";

/**
 * Texts with {reason} need `values: { reason }` from the caller. The keys also steer behaviour:
 * renewing a Feishu token signs the person out on FEISHU_REFUSED but passes FEISHU_UNREACHABLE on,
 * so exchanging one for the other changes who has to connect again.
 */
export const integrationFailure = failuresOf({
  MCP_CONNECTION_NAME_CONFLICT: {
    status: 409,
    zh: "组织内已存在相同名称的连接器",
    en: "The organization already has a connector with this name.",
  },
  MCP_CONNECTION_ENDPOINT_CONFLICT: {
    status: 409,
    zh: "组织内已存在相同 endpoint 的连接器",
    en: "The organization already has a connector with this endpoint.",
  },
  GITHUB_NOT_SET_UP: {
    status: 501,
    zh: "此 Norvane 未设置 GitHub 登录，请改用访问令牌",
    en: "GitHub sign-in isn’t set up here. Use an access token instead.",
  },
  GITHUB_REFUSED: { status: 502, zh: "GitHub 拒绝了授权：{reason}", en: "GitHub refused: {reason}" },
  FEISHU_NOT_SET_UP: {
    status: 409,
    zh: "此组织尚未设置飞书应用，请联系管理员",
    en: "Feishu isn’t set up for this organization. Ask an admin.",
  },
  FEISHU_SIGNED_OUT: {
    status: 409,
    zh: "飞书授权已失效，请重新连接",
    en: "Your connection to Feishu has ended. Please connect again.",
  },
  FEISHU_SIGN_IN_OVER: {
    status: 400,
    zh: "授权已过期，请在 Norvane 中重新连接",
    en: "This has expired. Please connect again in Norvane.",
  },
  FEISHU_UNREACHABLE: { status: 502, zh: "无法连接飞书：{reason}", en: "Feishu can’t be reached: {reason}" },
  FEISHU_REFUSED: { status: 502, zh: "飞书拒绝了请求：{reason}", en: "Feishu refused: {reason}" },
  FEISHU_NO_RIGHT: {
    status: 403,
    zh: "你在飞书中没有读取权限",
    en: "You may not read this in Feishu.",
  },
  FEISHU_GONE: { status: 404, zh: "飞书中的内容已被删除", en: "This was deleted in Feishu." },
  FEISHU_FILE_TOO_LARGE: { status: 413, zh: "文件过大", en: "The file is too large." },
  FEISHU_RECORDS_REFUSED: {
    status: 422,
    zh: "部分记录无法写入表格",
    en: "Some records don’t fit into a table.",
  },
});
