import type { AuthChange, AuthOperations, SaveResult } from "#protocol/host/auth.ts";
import type { ConnectedPages, Page } from "../bridge/connectedPages.ts";
import { messageOf } from "../core/failure.ts";
import type { Credentials, CredentialStore } from "./credentials.ts";
import type { RefreshSession } from "./refresh.ts";
import { refusal } from "./refusal.ts";

/** How long to wait before saving again while the disk is full. */
const SAVE_AGAIN_MS = 5_000;

type Emit = (change: AuthChange, cause?: Page) => void;

/** The account's tokens, shared by every window of this installation. */
export function createAuth(
  store: CredentialStore,
  refreshSession: RefreshSession,
  pages: ConnectedPages,
  onChange: (change: AuthChange) => void = () => undefined,
) {
  const emit: Emit = (change, cause) => {
    pages.emit("auth:onChanged", change, cause);
    onChange(change);
  };
  let refreshing: Promise<Credentials> | undefined;
  /** How far this computer's clock is ahead of the server's. Known since a token has come from there. */
  let ahead = 0;

  return {
    /** The person whose windows these are; empty while nobody is signed in. */
    accountId: async () => (await store.read())?.user?.id ?? "",
    credentials: () => store.read(),
    refreshAccessToken,

    operationsFor: (page: Page): Omit<AuthOperations, "onChanged"> => ({
      load: () => store.read(),
      async get() {
        const current = await store.read();
        return { refreshToken: current?.refreshToken ?? "", userInfo: current?.user ?? null };
      },
      async getAccessToken() {
        const current = await store.read();
        return { success: current !== null, token: current?.accessToken ?? null };
      },
      async isTokenExpiringSoon(minutes) {
        const left = timeLeft((await store.read())?.accessToken);
        return { success: left !== null, isExpiring: left !== null && left < minutes * 60_000 };
      },

      save: (accessToken, refreshToken, user, options) =>
        store.exclusively(() =>
          save(store, { accessToken, refreshToken, user }, options?.remember, (change) => emit(change, page)),
        ),

      giveBack: (accessToken, refreshToken, user) =>
        store.exclusively(async () => {
          const isMissing = !(await store.read()) && !store.whyRetired(accessToken);
          if (isMissing) {
            await store.persist({ accessToken, refreshToken, user }, false);
            await store.hold({ accessToken, refreshToken, user });
          }
          return { success: isMissing };
        }),

      clear: (endedAccessToken, reason = "manual") =>
        store.exclusively(async () => {
          // a window that was asleep hears of the end late, and somebody may have signed in again
          if (endedAccessToken && store.whyRetired(endedAccessToken) === "signed-out")
            return { success: true };
          await store.hold(null);
          emit({ kind: "signed-out", reason }, page);
          await store.persist(null);
          return { success: true };
        }),

      refreshAccessToken,
    }),
  };

  async function refreshAccessToken(failedAccessToken?: string) {
    // another window was faster
    const current = await store.read();
    const isReplaced = failedAccessToken && store.whyRetired(failedAccessToken) === "replaced";
    if (current && isReplaced && (timeLeft(current.accessToken) ?? 0) > 0)
      return { accessToken: current.accessToken };
    refreshing ??= refresh(store, renew, emit).finally(() => (refreshing = undefined));
    return { accessToken: (await refreshing).accessToken };
  }

  async function renew(refreshToken: string) {
    const renewed = await refreshSession(refreshToken);
    const { iat } = claimsOf(renewed.accessToken);
    if (iat !== undefined) ahead = Date.now() - iat;
    return renewed;
  }

  /** How long a token is still good, in milliseconds. */
  function timeLeft(accessToken: string | undefined): number | null {
    const { exp } = claimsOf(accessToken);
    return exp === undefined ? null : exp + ahead - Date.now();
  }
}

async function save(
  store: CredentialStore,
  given: Credentials,
  remember: boolean | undefined,
  emit: Emit,
): Promise<SaveResult> {
  const before = await store.read();
  const retired = store.whyRetired(given.accessToken);
  if (retired === "signed-out") return { success: false, error: "This account was signed out meanwhile." };

  // a window that wrote its user's new profile may not know yet that the tokens were refreshed
  const next = retired === "replaced" && before ? { ...before, user: given.user } : given;
  try {
    await store.persist(next, remember);
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
  await store.hold(next);
  const isSameUser = before?.user?.id === next.user?.id;
  emit({ kind: before && isSameUser ? "refreshed" : "signed-in", ...next });
  return { success: true };
}

async function refresh(
  store: CredentialStore,
  refreshSession: RefreshSession,
  emit: Emit,
): Promise<Credentials> {
  const used = await store.read();
  if (!used?.refreshToken) throw refusal("NO_REFRESH_TOKEN", "Nobody is signed in.", false);
  const renewed = await refreshSession(used.refreshToken);

  return store.exclusively(async () => {
    const current = await store.read();
    if (current?.refreshToken !== used.refreshToken) {
      throw refusal("SUPERSEDED", "The account changed while its session was renewed.", true);
    }
    const next = { ...renewed, user: renewed.user ?? current.user };
    await store.hold(next);
    // the old refresh token is spent: the new one counts even while the disk is full
    await persistInTheEnd(store, next);
    emit({ kind: "refreshed", ...next });
    return next;
  });
}

/** Saves tokens until it works: with a spent one the next start would find everybody signed out. */
async function persistInTheEnd(store: CredentialStore, renewed: Credentials): Promise<void> {
  try {
    await store.persist(renewed);
  } catch (error) {
    console.error("[auth] the renewed session can't be saved yet:", error);
    const tryAgain = async () => {
      if ((await store.read()) === renewed) await persistInTheEnd(store, renewed);
    };
    setTimeout(() => void store.exclusively(tryAgain), SAVE_AGAIN_MS).unref();
  }
}

/** When the token was issued and when it ends, by the server's clock, in milliseconds since 1970. */
function claimsOf(accessToken = ""): { iat?: number; exp?: number } {
  try {
    const { iat, exp } = JSON.parse(Buffer.from(accessToken.split(".")[1] ?? "", "base64url").toString());
    return {
      ...(typeof iat === "number" && { iat: iat * 1000 }),
      ...(typeof exp === "number" && { exp: exp * 1000 }),
    };
  } catch {
    return {};
  }
}
