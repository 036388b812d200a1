/*
 * Lets the person sign in to ChatGPT through the host and shows the resulting status. The
 * readings, be they from mounting, a notice of the host, the poll or a finished action, all pass
 * through `take`, which stores the status and decides whether a wait is over. `isAwaited` tells a
 * sign-in begun in this panel from one made elsewhere: only the former calls `onConnected` or
 * shows a problem. `signIn` begins the wait; `take`, `cancel`, `signOut` or a failure ends it.
 */
import { Check } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import type { CodexStatus, OpenaiCodexOperations } from "#protocol/host/openaiCodex.ts";
import { norvane } from "#src/bridge/host.ts";
import { failureText } from "#src/services/failureText.ts";
import { createLogger } from "#src/services/log.ts";
import { Button } from "#src/ui/button.tsx";
import { StatusNotice } from "#src/ui/notices.tsx";

interface CodexLoginPanelProps {
  disabled?: boolean;
  /**
   * Leaves out only the introductory sentence of the signed-out view; the buttons stay.
   */
  hideIntro?: boolean;
  /** Called when a sign-in that was begun here has come to its end. */
  onConnected?: (status: CodexStatus) => unknown;
}

/**
 * The poll runs beside the host's notices, because `onStatusChanged` is treated as optional and
 * may be absent.
 */
const POLL_MS = 2_000;
const log = createLogger("ChatGPT");

/** The person signs in to their ChatGPT plan with their browser, and sees what it offers here. */
export function CodexLoginPanel({ disabled = false, hideIntro = false, onConnected }: CodexLoginPanelProps) {
  const { t } = useTranslation("organization");
  const [status, setStatus] = useState<CodexStatus | null>(null);
  const [isSigningIn, setSigningIn] = useState(false);
  const [error, setError] = useState("");
  // A ref and not state, because readings that overlap must see the change at once; with state,
  // two of them could both count as the awaited one before the next render.
  const isAwaited = useRef(false);
  const timer = useRef<ReturnType<typeof setInterval>>(undefined);

  // Flag, timer and button state belong together, so whatever ends a wait goes through here.
  // Without a running timer `clearInterval` does nothing.
  const stopWaiting = () => {
    clearInterval(timer.current);
    isAwaited.current = false;
    setSigningIn(false);
  };
  const take = async (next: CodexStatus) => {
    setStatus(next);
    // A change from elsewhere updates the view and goes no further.
    if (!isAwaited.current) return;
    if (next.connected) {
      // Must come before the `await` below: a reading that arrives while `onConnected` is still at
      // work then finds nothing awaited and doesn't call it again. With neither a connection nor a
      // problem the wait simply goes on.
      stopWaiting();
      await onConnected?.(next);
    } else if (next.problem) {
      stopWaiting();
      setError(
        next.problem === "no_plan"
          ? t("llm.codex.noPlan", "ChatGPT 没有允许在这里使用你的套餐。请重新登录并允许，或改用 API 密钥。")
          : t("llm.codex.loginStartFailed", "无法开始登录 ChatGPT，请重试"),
      );
    }
  };
  const read = async () => take(await codex().getStatus());
  // The effect below runs only on mounting; these effect events let its late callbacks use the
  // current `onConnected` and `t` instead of those of the first render.
  const takeFirst = useEffectEvent(take);
  const readQuietly = useEffectEvent(() =>
    read().catch((failure) => log.warn("the sign-in can't be read:", failure)),
  );
  // Only a failure of the first reading is shown this way; those of the poll and of notices are
  // merely logged, since another reading may follow.
  const tellFailure = useEffectEvent(() =>
    setError(t("llm.codex.statusLoadFailed", "无法读取 ChatGPT 登录状态")),
  );
  useEffect(() => {
    codex()
      .getStatus()
      .then(
        (found) => takeFirst(found),
        () => tellFailure(),
      );
    const forget = norvane()?.openaiCodex?.onStatusChanged?.(() => void readQuietly());
    // Ends the polling and the subscription, but doesn't call `cancelLogin`: a sign-in under way
    // in the browser isn't called off by closing the panel.
    return () => {
      clearInterval(timer.current);
      forget?.();
    };
  }, []);

  const signIn = async () => {
    setError("");
    setSigningIn(true);
    try {
      // A plan still connected has to be signed out first, or the next reading would report the
      // old connection as the new sign-in's success. Clearing the status also switches to the view
      // with the cancel button.
      if (status?.connected) {
        await codex().logout();
        setStatus({ connected: false, models: [] });
      }
      // Set after the logout, so that its notices aren't taken for the outcome, and before
      // `loginBrowser`, so that an outcome arriving during that call counts.
      isAwaited.current = true;
      await codex().loginBrowser();
      // The ref holds one timer; an older one left running could no longer be stopped.
      clearInterval(timer.current);
      timer.current = setInterval(
        () => void read().catch((failure) => log.warn("the sign-in can't be read:", failure)),
        POLL_MS,
      );
      // Looks at once instead of letting the first two seconds pass.
      await read();
    } catch (failure) {
      stopWaiting();
      setError(failureText(failure, t("llm.codex.loginStartFailed", "无法开始登录 ChatGPT，请重试")));
    }
  };
  // The wait ends before the host answers, so the buttons are free immediately; if the host fails
  // to cancel, that is only logged.
  const cancel = () => {
    stopWaiting();
    void codex()
      .cancelLogin()
      .catch((failure) => log.warn("the sign-in goes on by itself:", failure));
  };
  // Reads the status again after the logout, so the view shows what the host reports and not an
  // assumption.
  const signOut = async () => {
    setError("");
    stopWaiting();
    try {
      await codex().logout();
      await read();
    } catch {
      setError(t("llm.codex.logoutFailed", "退出 ChatGPT 失败，请重试"));
    }
  };

  return (
    <div className="flex flex-col gap-3">
      {error && <StatusNotice tone="danger" title={error} />}
      {status?.connected ? (
        <>
          <div className="flex items-start gap-2">
            <Check size={16} aria-hidden className="mt-0.5 shrink-0 text-success" />
            <div>
              <p className="font-semibold">{t("llm.codex.connected", "已连接 ChatGPT")}</p>
              <p className="text-muted">{t("llm.codex.connectedHint", "这些模型只能在当前设备上使用")}</p>
              <p className="text-muted">
                {t("llm.codex.planHint", "用量计入你的 ChatGPT 套餐，可在 ChatGPT 的设置中管理。")}
              </p>
            </div>
          </div>
          {status.models.length > 0 && (
            <div>
              <p className="text-sm text-muted">{t("llm.codex.modelsLabel", "可用模型")}</p>
              <p className="overflow-x-auto whitespace-nowrap">
                {status.models.map(({ displayName }) => displayName).join(" · ")}
              </p>
            </div>
          )}
          <div className="flex gap-2">
            <Button disabled={disabled || isSigningIn} onClick={() => void signIn()}>
              {t("llm.codex.reconnect", "重新登录")}
            </Button>
            <Button variant="quiet" disabled={disabled || isSigningIn} onClick={() => void signOut()}>
              {t("llm.codex.disconnect", "退出登录")}
            </Button>
          </div>
        </>
      ) : (
        <>
          {!hideIntro && (
            <p className="text-muted">
              {t("llm.codex.description", "使用你的 ChatGPT 订阅，在本机调用其模型")}
            </p>
          )}
          <div className="flex gap-2">
            {isSigningIn && (
              <Button disabled={disabled} onClick={cancel}>
                {t("llm.codex.cancelLogin", "取消登录")}
              </Button>
            )}
            <Button
              variant="primary"
              loading={isSigningIn}
              disabled={disabled || isSigningIn}
              onClick={() => void signIn()}
            >
              {t("llm.codex.browserLogin", "在浏览器中登录")}
            </Button>
          </div>
        </>
      )}
    </div>
  );
}

/** The entry is there only where the host has this part. */
const codex = () => norvane()!.openaiCodex as OpenaiCodexOperations;
