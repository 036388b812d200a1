/*
 * Checks which one notice wins for a given state of the connections and what its button says. Each
 * case lays a few changes over a state in which all is well, then runs the pure selection without
 * rendering or stores. Cases built on a total outage show which trouble hides the others.
 */
import { beforeAll, expect, test, vi } from "vitest";
import i18n from "#src/services/i18n.ts";
import { type ConnectionInputs, selectConnectionNotice } from "./connectionNotice.ts";

/**
 * All alerts are armed and none is suppressed, so a case needs to change just the input that
 * fails.
 */
const WELL: ConnectionInputs = {
  isSwitchingOrganization: false,
  isOrganizationBlocked: false,
  blockedOrganizationName: null,
  isSignInExpired: false,
  failedRenewals: 0,
  phase: "connected",
  isOnline: true,
  isGatewayReady: true,
  networkAlertsArmed: true,
  imStatus: "connected",
  imAlertsArmed: true,
  imAlertsSuppressed: false,
  collab: null,
  isActionRunning: false,
  renewSignIn: vi.fn(),
  reconnect: vi.fn(),
};
/**
 * Gateway and messages fail together here. On its own this yields the gateway's message, which
 * proves that it goes before the one about messages.
 */
const DOWN = { phase: "reconnecting", isGatewayReady: false, imStatus: "disconnected" } as const;
const collab = (tone: "success" | "warning" | "destructive", detail: string) => ({
  collab: { tone, detail },
});

// The expected texts are Chinese, and the collab details are compared with translated texts too,
// so the language has to be set before the first case.
beforeAll(() => i18n.changeLanguage("zh-CN"));

/**
 * An undefined message stands for the kind "connected". A case without a label also claims that
 * its notice has no button.
 */
const CASES: [
  what: string,
  changes: Partial<ConnectionInputs>,
  message: string | undefined,
  label?: string,
][] = [
  ["all is well", {}, undefined],
  [
    "an organisation switch hides everything else",
    { ...DOWN, isSwitchingOrganization: true, isOnline: false },
    "正在切换到可用组织...",
  ],
  [
    "a blocked organisation without a name",
    { isOrganizationBlocked: true },
    "无法访问组织「组织」，请在左侧选择其他组织",
  ],
  ["an expired sign-in", { ...DOWN, isSignInExpired: true }, "登录已过期，请重新登录", "重试连接"],
  ["tried in vain twice", { isSignInExpired: true, failedRenewals: 2 }, "登录已过期，请重新登录", "重新登录"],
  [
    "trying",
    { isSignInExpired: true, failedRenewals: 2, isActionRunning: true },
    "登录已过期，请重新登录",
    "重试中...",
  ],
  ["the network comes back", { ...DOWN, phase: "recovering" }, "网络恢复中，消息和 Agent 通知可能稍有延迟"],
  ["offline", { ...DOWN, isOnline: false }, "网络已断开，请检查网络连接"],
  [
    "a window that opens offline waits with it",
    { ...DOWN, phase: "connecting", isOnline: false, networkAlertsArmed: false },
    undefined,
  ],
  ["the first connection takes long", { ...DOWN, phase: "connecting" }, "本地 Agent 网关连接中…"],
  ["the gateway is gone", DOWN, "Agent 服务连接已断开，正在尝试重连...", "手动重连"],
  [
    "reconnecting by hand",
    { ...DOWN, isActionRunning: true },
    "Agent 服务连接已断开，正在尝试重连...",
    "重连中...",
  ],
  ["the messages are gone", { imStatus: "disconnected" }, "消息服务连接中断，新消息通知可能延迟", "手动重连"],
  ["the messages come back", { imStatus: "connecting" }, "消息服务重连中，新消息通知可能延迟"],
  ["no messages yet", { imStatus: "disconnected", imAlertsArmed: false }, undefined],
  [
    "a document works in a lesser way",
    collab("warning", "表格协作降级（兼容同步）"),
    "表格协作降级（兼容同步）",
  ],
  ["a document synchronises", collab("warning", "同步中…"), "协作文档正在连接或同步"],
  ["a document is cut off", collab("destructive", "离线"), "部分协作文档连接异常，编辑将在重连后同步"],
  ["a document refused edits", collab("destructive", "仅可查看，你的修改未保存"), "仅可查看，你的修改未保存"],
  [
    "a document was closed",
    collab("destructive", "连接已断开"),
    "有协作文档已被关闭，重新打开后才能继续编辑",
  ],
  ["a document is well", collab("success", "已同步"), undefined],
];

test.each(CASES)("%s", (_what, changes, message, label) => {
  const notice = selectConnectionNotice({ ...WELL, ...changes }, i18n.t);
  // Compares the message alone, so tone and pulse may change without failing a case.
  expect(notice).toMatchObject(message ? { message } : { kind: "connected" });
  expect(notice?.kind === "actionable" ? notice.actionLabel : undefined).toBe(label);
});
