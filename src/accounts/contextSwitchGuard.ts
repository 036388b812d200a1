import { delay, singleFlight } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { notify } from "#src/ui/notify.ts";
import { toast } from "#src/ui/toast.tsx";

/** What runs agents on this machine. */
export interface LocalAgentRuns {
  listBusySessionIds(): Promise<string[]>;
  /** Stops an agent; false when nobody could be asked to stop it. */
  abort(sessionId: string): Promise<boolean>;
}

const STOP_DEADLINE_MS = 15_000;
const STOP_CHECK_MS = 250;

const log = createLogger("AgentContextSwitch");
const guards = singleFlight<boolean>();
let runs: LocalAgentRuns | undefined;

export function setLocalAgentRuns(source: LocalAgentRuns): void {
  runs = source;
}

/**
 * Leaves an organisation only when no agent works in it on this machine: asks the user and stops the runs
 * first. False when the switch did not happen. A call while a guard runs shares that guard's answer.
 */
export function guardAgentContextSwitch(kind: string, action: () => Promise<void>): Promise<boolean> {
  return guards.run("switch", async () => {
    try {
      const busy = (await runs?.listBusySessionIds()) ?? [];
      if (busy.length > 0 && !((await confirmStop(switchTexts(busy.length))) && (await stopAll())))
        return false;
      await action();
      log.info("Agent context switch completed", { kind, stopped: busy.length });
      return true;
    } catch (error) {
      log.error("Agent context switch guard failed", kind, error);
      toast.error(i18n.t("common:agentSwitch.unknownState", "无法确认正在运行的 Agent 状态，请稍后重试。"));
      return false;
    }
  });
}

/**
 * Whoever signs out ends the agents that work on this machine: false when they would rather stay. What the agents have
 * done so far reaches the server while the session still counts.
 */
export async function endAgentsToSignOut(): Promise<boolean> {
  try {
    const busy = (await runs?.listBusySessionIds()) ?? [];
    if (busy.length === 0) return true;
    if (!(await confirmStop(signOutTexts(busy.length)))) return false;
    await stopAll();
  } catch (error) {
    // nothing may keep a person signed in
    log.warn("signs out without knowing what runs:", error);
  }
  return true;
}

const confirmStop = (texts: { description: string; confirmLabel: string }): Promise<boolean> =>
  notify.confirm({
    title: i18n.t("common:agentSwitch.stopTitle", "停止正在运行的 Agent？"),
    ...texts,
    destructive: true,
  });

const switchTexts = (count: number) => ({
  description: i18n.t("common:agentSwitch.stopDescription", {
    defaultValue: "切换前需要停止 {{count}} 个正在运行的 Agent 任务。",
    count,
  }),
  confirmLabel: i18n.t("common:agentSwitch.stopConfirm", "停止并切换"),
});

const signOutTexts = (count: number) => ({
  description: i18n.t("common:agentSwitch.signOutDescription", {
    defaultValue: "退出登录会停止 {{count}} 个正在运行的 Agent 任务。",
    count,
  }),
  confirmLabel: i18n.t("common:agentSwitch.signOutConfirm", "停止并退出登录"),
});

/** Stops all agents one after the other, and a session again whose queue goes on with the next message. */
async function stopAll(): Promise<boolean> {
  const deadline = Date.now() + STOP_DEADLINE_MS;
  const listBusy = async () => (await runs?.listBusySessionIds()) ?? [];
  while (Date.now() < deadline) {
    const [sessionId] = await listBusy();
    if (!sessionId) return true;
    // what has ended by itself meanwhile needs no stop
    if (!(await runs?.abort(sessionId)) && (await listBusy()).includes(sessionId)) {
      log.warn("Agent context switch could not request run abort", sessionId.slice(0, 8));
      return false;
    }
    await delay(STOP_CHECK_MS);
  }
  log.warn("Agent context switch timed out waiting for runs to stop", { timeoutMs: STOP_DEADLINE_MS });
  return false;
}
