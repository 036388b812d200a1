import { create } from "zustand";
import type { AppCenterSnapshot } from "#protocol/host/appCenter.ts";
import { norvane } from "#src/bridge/host.ts";
import { messageOf } from "#src/bridge/values.ts";
import { failureText } from "#src/services/failureText.ts";
import i18n from "#src/services/i18n.ts";
import { registerResetAction } from "#src/services/resets.ts";

export type AppCenterAction = "install" | "cancel" | "uninstall";

interface AppCenterState {
  snapshot: AppCenterSnapshot;
  /** Whether the host has said what there is. */
  loaded: boolean;
  loading: boolean;
  error: string | null;
  /** What went wrong with each app's last action, until its next one. */
  actionErrors: Readonly<Record<string, string | undefined>>;
  pending: Readonly<Record<string, AppCenterAction | undefined>>;
  /** The apps that the person has looked at. */
  seenAppIds: readonly string[];
}

const SEEN_KEY = "norvane:app-center:seen";

export const useAppCenterStore = create<AppCenterState>()(() => ({
  snapshot: { items: [], refreshing: false },
  loaded: false,
  loading: false,
  error: null,
  actionErrors: {},
  pending: {},
  seenAppIds: readSeen(),
}));

registerResetAction("app-center", "reset", () => {
  useAppCenterStore.setState({ ...useAppCenterStore.getInitialState(), seenAppIds: readSeen() }, true);
});

/** What the host tells by itself is newer than what was asked before. */
let told = 0;
let asked = 0;
let waiting = 0;
let users = 0;
let endListening: (() => void) | undefined;
const running = new Map<string, Promise<void>>();

/** Follows the apps for as long as somebody shows them. */
export function connectAppCenter(): () => void {
  users++;
  endListening ??= norvane()?.appCenter?.onChanged?.((snapshot) => {
    told++;
    useAppCenterStore.setState({ snapshot, loaded: true });
  });
  void loadAppCenter();
  let isConnected = true;
  return () => {
    if (!isConnected) return;
    isConnected = false;
    if (--users > 0) return;
    endListening?.();
    endListening = undefined;
  };
}

const loadAppCenter = (): Promise<void> =>
  useAppCenterStore.getState().loaded ? Promise.resolve() : once("load", () => ask("getSnapshot"));

/** Has the catalogs read anew. */
export const refreshAppCenter = (): Promise<void> => once("refresh", () => ask("refresh"));

/**
 * Does something with an app. Fails like the host, and the app keeps its words. While it has something under way, it
 * only takes "cancel".
 */
export function runAppAction(action: AppCenterAction, appId: string): Promise<void> {
  const key = `${action}:${appId}`;
  const isBusy = useAppCenterStore.getState().pending[appId] !== undefined;
  if (!running.has(key) && isBusy && action !== "cancel") return Promise.resolve();
  return once(key, async () => {
    const operation = norvane()?.appCenter?.[action];
    if (!operation) throw new Error(i18n.t("settings:appCenter.unsupported", "当前版本不支持应用中心"));
    note("pending", appId, action);
    note("actionErrors", appId, undefined);
    try {
      await operation(appId);
      await ask("getSnapshot");
    } catch (error) {
      note("actionErrors", appId, failureText(error, messageOf(error)));
      throw error;
    } finally {
      if (useAppCenterStore.getState().pending[appId] === action) note("pending", appId, undefined);
    }
  });
}

/** Has all apps count as new no more. */
export function markAppsSeen(): void {
  const { snapshot, seenAppIds } = useAppCenterStore.getState();
  const seen = [...new Set([...seenAppIds, ...snapshot.items.map(({ app }) => app.id)])];
  useAppCenterStore.setState({ seenAppIds: seen });
  try {
    localStorage.setItem(SEEN_KEY, JSON.stringify(seen));
  } catch {
    // they are new once more at the next start
  }
}

async function ask(operation: "getSnapshot" | "refresh"): Promise<void> {
  const [toldBefore, number] = [told, ++asked];
  waiting++;
  useAppCenterStore.setState({ loading: true, error: null });
  try {
    const snapshot = await norvane()?.appCenter?.[operation]?.();
    if (snapshot && toldBefore === told && number === asked)
      useAppCenterStore.setState({ snapshot, loaded: true });
  } catch (error) {
    if (number === asked) useAppCenterStore.setState({ error: failureText(error, messageOf(error)) });
  } finally {
    waiting--;
    useAppCenterStore.setState({ loading: waiting > 0 });
  }
}

/** Does something once: whoever asks for the same thing meanwhile waits for this one. */
function once(key: string, work: () => Promise<void>): Promise<void> {
  const standing = running.get(key);
  if (standing) return standing;
  const begun = work().finally(() => running.delete(key));
  running.set(key, begun);
  return begun;
}

function note<Name extends "pending" | "actionErrors">(
  name: Name,
  appId: string,
  value: AppCenterState[Name][string],
): void {
  useAppCenterStore.setState((state) => ({ [name]: { ...state[name], [appId]: value } }));
}

function readSeen(): readonly string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(SEEN_KEY) ?? "[]");
    return Array.isArray(stored) ? stored.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}
