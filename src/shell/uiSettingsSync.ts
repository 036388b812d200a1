import { AUTH, type UiSetting } from "#protocol/api/auth.ts";
import { accounts, onOrganizationChange } from "#src/services/accountsPort.ts";
import { apiService } from "#src/services/api.ts";
import { createLogger } from "#src/services/log.ts";
import { PERSIST_KEYS } from "#src/services/persist.ts";
import { registerResetAction } from "#src/services/resets.ts";
import { watchAccount } from "#src/services/watchAccount.ts";

/** Brings what people choose for their windows to all their devices. The later choice wins. */
export interface SyncedSetting<Value> {
  read(): Value;
  /** Another device's choice. What this version doesn't know, it leaves. */
  apply(value: unknown): void;
}

const BATCH_DELAY_MS = 600;
const RETRY_DELAY_MS = 5_000;
const MAX_RETRIES = 5;

const log = createLogger("UiSettings");
const synced = new Map<string, SyncedSetting<unknown>>();
/** Names whose choice is still to be sent, with its time. */
let pending = new Map<string, number>();
let timer: ReturnType<typeof setTimeout> | undefined;
let retries = 0;

export function registerSyncedSetting<Value>(name: string, setting: SyncedSetting<Value>): void {
  synced.set(name, setting);
}

/** Saves a setting that the person has just chosen. */
export function saveUiSetting(name: string): void {
  const time = Date.now();
  keepTimes({ ...changeTimes(), [name]: time });
  queue(name, time);
}

/** Takes over what was chosen elsewhere, and sends what was chosen here later. Fails when the server can't be asked. */
export async function syncUiSettings(): Promise<void> {
  if (!accounts().userId()) return;
  const isSameAccount = watchAccount();
  const { settings } = await apiService.call(AUTH.UI_SETTINGS);
  if (isSameAccount()) for (const name of synced.keys()) reconcile(name, settings[name]);
}

function reconcile(name: string, remote: UiSetting | undefined): void {
  const local = changeTimes()[name];
  if (remote && remote.updatedAt >= (local ?? 0)) {
    synced.get(name)!.apply(remote.value);
    keepTimes({ ...changeTimes(), [name]: remote.updatedAt });
  } else if (local) queue(name, local);
}

function queue(name: string, time: number): void {
  if (!accounts().userId()) return;
  pending.set(name, time);
  sendIn(BATCH_DELAY_MS);
}

function sendIn(delay: number): void {
  clearTimeout(timer);
  timer = setTimeout(() => void send(), delay);
}

async function send(): Promise<void> {
  const batch = pending;
  pending = new Map();
  const isSameAccount = watchAccount();
  const settings = Object.fromEntries(
    [...batch].map(([name, updatedAt]) => [name, { value: synced.get(name)!.read(), updatedAt }]),
  );
  try {
    await apiService.call(AUTH.SAVE_UI_SETTINGS, { method: "PUT", body: { settings } });
    if (isSameAccount()) retries = 0;
  } catch (error) {
    if (!isSameAccount()) return;
    if (retries === MAX_RETRIES) {
      retries = 0;
      // the times are kept: the next start finds that this device knows better
      return log.warn("updateUISettings 连续重试失败，丢弃本批次（下次本地改动会重新触发）", error);
    }
    pending = new Map([...batch, ...pending]);
    retries++;
    sendIn(RETRY_DELAY_MS * retries);
  }
}

function changeTimes(): Record<string, number> {
  try {
    return JSON.parse(localStorage.getItem(PERSIST_KEYS.uiSettingTimes) ?? "{}");
  } catch {
    return {};
  }
}

const keepTimes = (times: Record<string, number>) =>
  localStorage.setItem(PERSIST_KEYS.uiSettingTimes, JSON.stringify(times));

/** Brings people their own settings when they sign in. Called once a window. */
export function followUiSettings(): void {
  let userId: string | null = null;
  const follow = () => {
    if (accounts().userId() === userId) return;
    userId = accounts().userId();
    syncUiSettings().catch((error) => log.warn("the settings could not be read", error));
  };
  onOrganizationChange(follow);
  follow();
}

registerResetAction("ui-settings", "reconnected", syncUiSettings);
// the next person's choices must not lose against the times of the last one's
registerResetAction("ui-settings", "reset", () => {
  clearTimeout(timer);
  pending.clear();
  retries = 0;
  localStorage.removeItem(PERSIST_KEYS.uiSettingTimes);
});
