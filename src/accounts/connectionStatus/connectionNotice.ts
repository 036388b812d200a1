/*
 * Turns a snapshot of all connection states into the single notice that the indicator shows. The
 * selection asks one function per concern in order of importance, and the first that answers wins;
 * each returns undefined to pass the question on. Nothing here keeps state or waits: grace periods
 * arrive as the armed and suppressed flags, and the actions come in as callbacks. Two small
 * builders shape the notices, one for those without a button and one for those that offer a
 * reconnect.
 */
import type { TFunction } from "i18next";
import type { CollabServiceSummary } from "#src/realtime/collabServices.ts";
import type { ConnectionPhase } from "#src/realtime/connectionState.ts";
import type { IMConnectionStatus } from "#src/realtime/imStatus.ts";
import { VAIN_RENEWALS_LIMIT } from "./constants.ts";

/** What the connection indicator says: nothing while all is well, or while a new window has heard from nobody yet. */
export type ConnectionNotice =
  | { kind: "connected" }
  | { kind: "connecting" }
  | { kind: "informational"; tone: NoticeTone; pulse: boolean; message: string }
  | {
      kind: "actionable";
      tone: NoticeTone;
      pulse: boolean;
      message: string;
      actionLabel: string;
      onAction(): void;
      actionDisabled: boolean;
    };

export type NoticeTone = "warning" | "destructive";

export interface ConnectionInputs {
  /** Whether the workbench is moving to an organisation that it can reach. */
  isSwitchingOrganization: boolean;
  isOrganizationBlocked: boolean;
  /**
   * Null or empty makes the notice use a general word for the organisation.
   */
  blockedOrganizationName: string | null;
  isSignInExpired: boolean;
  /** How many renewals have failed since the sign-in expired. */
  failedRenewals: number;
  phase: ConnectionPhase;
  isOnline: boolean;
  isGatewayReady: boolean;
  /** Whether failures of the network are told; false while a window that has just opened may still be connecting. */
  networkAlertsArmed: boolean;
  imStatus: IMConnectionStatus;
  imAlertsArmed: boolean;
  imAlertsSuppressed: boolean;
  /**
   * Null when there is no document to report on.
   */
  collab: CollabServiceSummary | null;
  isActionRunning: boolean;
  renewSignIn(): void;
  reconnect(): void;
}

/** What matters most speaks; nothing while the indicator is off. */
export function selectConnectionNotice(
  inputs: ConnectionInputs | null,
  t: TFunction,
): ConnectionNotice | null {
  if (!inputs) return null;
  // The order is the ranking. With a blocked organisation and an expired sign-in, the first call
  // answers and the sign-in is not even looked at. A function must return undefined or null to let
  // the next one speak.
  return (
    organizationNotice(inputs, t) ??
    signInNotice(inputs, t) ??
    networkNotice(inputs, t) ??
    messagingNotice(inputs, t) ??
    collabNotice(inputs, t) ?? { kind: "connected" }
  );
}

/** What a notice says in words, also where the indicator needs none. */
export function summaryOf(notice: ConnectionNotice, t: TFunction): string {
  if (notice.kind === "connected") return t("common:ws.connectedSummary", "连接正常");
  return notice.kind === "connecting" ? t("common:ws.connectingSummary", "正在连接…") : notice.message;
}

/** What the open collaborative documents have to say, if it concerns the user. */
function toCollabNotice(
  { tone, detail }: CollabServiceSummary,
  t: TFunction,
): { tone: NoticeTone; message: string } | null {
  if (tone === "warning") {
    // The detail arrives as translated text, so it is recognised by translating the same keys
    // again. This holds only while both sides use the same language and the same keys and
    // fallbacks; a detail that matches none gets the general message.
    const known = [
      t("common:ws.serviceCollabFieldRestricted", "受限字段，使用兼容同步"),
      t("common:ws.serviceCollabTableFallback", "表格协作降级（兼容同步）"),
      t("common:ws.serviceCollabSlideFallback", "演示文稿协作降级（兼容同步）"),
      t("common:ws.serviceCollabFallback", "Norvane文档 协作降级（本地编辑）"),
      t("common:ws.serviceCollabAccessVerificationUnavailable", "暂时无法验证表格协作权限"),
    ];
    const general = t("common:ws.collabRecovering", "协作文档正在连接或同步");
    return { tone, message: known.includes(detail) ? detail : general };
  }
  if (tone === "destructive") {
    // Has a message of its own, since the general one below promises that edits synchronise after
    // a reconnect, while a closed document must be opened again.
    if (detail === t("common:collab.statusForceClosed", "连接已断开"))
      return { tone, message: t("common:ws.collabClosed", "有协作文档已被关闭，重新打开后才能继续编辑") };
    const known = [
      t("common:ws.serviceCollabStuckConnecting", "连接异常，持续重试中（建议重启应用）"),
      t("common:ws.serviceCollabPermissionDenied", "无权限访问表格协作"),
      t("common:collab.statusEditsRefused", "仅可查看，你的修改未保存"),
    ];
    const general = t("common:ws.collabDisconnected", "部分协作文档连接异常，编辑将在重连后同步");
    return { tone, message: known.includes(detail) ? detail : general };
  }
  return null;
}

type Selected = ConnectionNotice | undefined;

function organizationNotice(inputs: ConnectionInputs, t: TFunction): Selected {
  if (inputs.isSwitchingOrganization)
    return passing("warning", t("common:ws.organizationSwitching", "正在切换到可用组织..."));
  if (!inputs.isOrganizationBlocked) return undefined;
  const name = inputs.blockedOrganizationName || t("organization:unnamed", "组织");
  const message = t("common:ws.organizationAccessBlocked", "无法访问组织「{{name}}」，请在左侧选择其他组织", {
    name,
  });
  // The override has to follow the spread, because passing() sets pulse to true.
  return { ...passing("destructive", message), pulse: false };
}

/**
 * The label follows the failed renewals: with a limit of 2, counts 0 and 1 offer a retry and 2
 * offers a new sign-in. The callback is the same in both cases, so whoever supplies renewSignIn
 * must switch at the same limit.
 */
function signInNotice(inputs: ConnectionInputs, t: TFunction): Selected {
  if (!inputs.isSignInExpired) return undefined;
  return {
    kind: "actionable",
    tone: "destructive",
    pulse: false,
    message: t("common:ws.authExpired", "登录已过期，请重新登录"),
    actionLabel: inputs.isActionRunning
      ? t("common:ws.retrying", "重试中...")
      : inputs.failedRenewals >= VAIN_RENEWALS_LIMIT
        ? t("common:ws.relogin", "重新登录")
        : t("common:ws.retry", "重试连接"),
    onAction: inputs.renewSignIn,
    actionDisabled: inputs.isActionRunning,
  };
}

function networkNotice(inputs: ConnectionInputs, t: TFunction): Selected {
  const { phase, isOnline, isGatewayReady, networkAlertsArmed } = inputs;
  // Comes before the arming check, so a recovery is told even in a window that has just opened.
  if (phase === "recovering")
    return passing("warning", t("common:ws.networkRecovering", "网络恢复中，消息和 Agent 通知可能稍有延迟"));
  if (!networkAlertsArmed) return undefined;
  // Goes before the phases: offline, a gateway that is still connecting is not mentioned.
  if (!isOnline) return passing("destructive", t("common:ws.networkOffline", "网络已断开，请检查网络连接"));
  if (phase === "idle" || phase === "connecting")
    return passing("warning", t("common:ws.serviceAgentGatewayConnecting", "本地 Agent 网关连接中…"));
  // Of the phases that get this far, none is idle, connecting or recovering; the gateway's own
  // readiness now decides.
  if (isGatewayReady) return undefined;
  const message = t("common:ws.disconnected", "Agent 服务连接已断开，正在尝试重连...");
  return reconnectable("warning", message, inputs, t);
}

function messagingNotice(inputs: ConnectionInputs, t: TFunction): Selected {
  const { isGatewayReady, imAlertsArmed, imAlertsSuppressed, imStatus } = inputs;
  // While the gateway is not ready, lost messages go unmentioned, even if networkNotice kept
  // silent because its alerts are not armed yet.
  if (!isGatewayReady || !imAlertsArmed || imAlertsSuppressed) return undefined;
  if (imStatus === "connecting")
    return passing("warning", t("common:ws.imReconnecting", "消息服务重连中，新消息通知可能延迟"));
  if (imStatus === "connected") return undefined;
  const message = t("common:ws.imDisconnected", "消息服务连接中断，新消息通知可能延迟");
  return reconnectable("destructive", message, inputs, t);
}

function collabNotice({ collab }: ConnectionInputs, t: TFunction): Selected {
  // Tones other than warning and destructive give null, so a document that is well leaves the
  // indicator quiet.
  const notice = collab && toCollabNotice(collab, t);
  return notice ? passing(notice.tone, notice.message) : undefined;
}

/** A notice that goes by itself. */
function passing(tone: NoticeTone, message: string) {
  return { kind: "informational", tone, pulse: true, message } as const;
}

function reconnectable(
  tone: NoticeTone,
  message: string,
  { isActionRunning, reconnect }: ConnectionInputs,
  t: TFunction,
): ConnectionNotice {
  // The button is disabled while an action runs, which keeps a second click from starting another
  // reconnect.
  return {
    kind: "actionable",
    tone,
    pulse: true,
    message,
    actionLabel: isActionRunning
      ? t("common:ws.reconnecting_short", "重连中...")
      : t("common:ws.manualReconnect", "手动重连"),
    onAction: reconnect,
    actionDisabled: isActionRunning,
  };
}
