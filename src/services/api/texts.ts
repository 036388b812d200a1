import type { ApiEnvelope } from "#protocol/api/envelope.ts";
import i18n from "../i18n.ts";

export const apiTexts = {
  hostUnavailable: () =>
    i18n.t("common:errors.hostUnavailable", "桌面环境不可用，请在 Norvane 桌面应用中使用"),
  refreshFailed: () => i18n.t("common:errors.refreshTokenFailed", "登录状态续期失败"),
  requestFailed: () => i18n.t("common:errors.requestFailed", "请求失败"),
  networkError: () => i18n.t("common:errors.networkError", "网络错误"),
  sessionExpired: () => i18n.t("common:errors.authExpired", "登录已过期，请重新登录"),
};

/** Why the server refused: in the language of the window where that knows the reason, else in the server's own words. */
export const refusalText = ({ code, message, values }: Partial<ApiEnvelope>): string | undefined =>
  code ? i18n.t(`common:apiErrors.${code}`, { ...values, defaultValue: message ?? "" }) : message;
