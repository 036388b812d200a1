import { failuresOf } from "../core/failure.ts";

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
});
