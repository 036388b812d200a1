/*
 * Keeps each person's ChatGPT sign-in in their vault and uses it to send requests, list models and
 * answer pages. Reads go through the known map, which is filled from the vault when a person is
 * first asked about; changes to an entry run one after the other in a queue per person. A sign-in
 * begins in loginBrowser and ends later in finish, which reports through onChanged. Requests get
 * their token from tokenOf, which renews it when it is nearly over or was refused.
 */
import { createHash } from "node:crypto";
import { z } from "zod";
import { VAULT } from "#protocol/api/vault.ts";
import {
  type CodexModel,
  type CodexStatus,
  deviceModelId,
  type OpenaiCodexOperations,
} from "#protocol/host/openaiCodex.ts";
import { errorCode, HostFailure, messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import { createQueues } from "../core/queue.ts";
import { BackendRefusal, type OwnRequests } from "../requests/ownRequests.ts";
import {
  beginPlanSignIn,
  type PlanAccount,
  type PlanService,
  type PlanTokens,
  renewPlanTokens,
  revokePlanTokens,
} from "./planSignIn.ts";

interface PlanOptions {
  /** Missing where whoever runs this installation doesn't offer it. */
  service: PlanService | undefined;
  requests: Pick<OwnRequests, "call">;
  identity(): Promise<{ fingerprint: string }>;
  openAddress(address: string): Promise<unknown>;
  /**
   * Called after a sign-in has succeeded or failed, after a sign-out and when a renewal finds the
   * session over, but not for an aborted sign-in.
   */
  onChanged(): void;
  log: Log;
}

/** An account as it lies in the person's vault. */
interface Kept {
  /** Stays after a sign-out: the service knows this person and computer by it. */
  clientId?: string | undefined;
  tokens?: PlanTokens | undefined;
  models?: CodexModel[] | undefined;
}

export type PlanAccounts = ReturnType<typeof createPlanAccounts>;

/** How long before its end a token is renewed. */
const RENEWED_BEFORE_MS = 60_000;
const MODELS_FRESH_MS = 10 * 60_000;
const PATIENCE_MS = 10_000;

/** People's own ChatGPT plans, with which their agents work on this computer. */
export function createPlanAccounts(options: PlanOptions) {
  const { service, requests, identity, openAddress, onChanged, log } = options;
  const exclusively = createQueues();
  const known = new Map<string, Kept>();
  const signIns = new Map<string, AbortController>();
  // In memory only: a problem is gone after a restart or once the next sign-in begins.
  const problems = new Map<string, NonNullable<CodexStatus["problem"]>>();
  // Not stored either, so the first listing after a start asks the service even if the vault holds
  // a list.
  const modelsReadAt = new Map<string, number>();

  return {
    /** Speaks with the service in the person's name. */
    async send(userId: string, path: string, init: RequestInit = {}): Promise<Response> {
      // May run twice with the same init, so a body must be one that can be sent again, such as a
      // string. Headers lower-cases names, so the person's token replaces a caller's authorization
      // header however it was written.
      const ask = async (token: string) =>
        fetch(`${required().apiUrl}${path}`, {
          ...init,
          headers: { ...Object.fromEntries(new Headers(init.headers)), authorization: `Bearer ${token}` },
          redirect: "error",
        });
      const token = await tokenOf(userId);
      const answer = await ask(token);
      if (answer.status !== 401) return answer;
      await answer.body?.cancel();
      return ask(await tokenOf(userId, token));
    },

    /** The models of the person's plan; none where nobody is signed in. */
    listModels,

    /** What pages can ask, in the name of whoever is signed in to Norvane. */
    operationsFor(accountId: () => Promise<string>): Omit<OpenaiCodexOperations, "onStatusChanged"> {
      return {
        async getStatus() {
          if (!service) return { connected: false, models: [] };
          const userId = await accountId();
          const { tokens } = await read(userId);
          const problem = problems.get(userId);
          return {
            connected: tokens !== undefined,
            models: await listModels(userId),
            ...(problem && { problem }),
          };
        },

        async loginBrowser() {
          const userId = await accountId();
          signIns.get(userId)?.abort();
          const stop = new AbortController();
          signIns.set(userId, stop);
          // Has to be read before the problem is cleared, or the service would not be told to ask
          // for consent again.
          const asksAgain = problems.get(userId) === "no_plan";
          problems.delete(userId);
          const { account } = await beginPlanSignIn({
            service: required(),
            hostId: idFrom("host", (await identity()).fingerprint),
            knownClientId: (await read(userId)).clientId,
            asksAgain,
            signal: stop.signal,
            openAddress,
          });
          // Not awaited: the page gets its reply while the person may still be in the browser, and
          // learns the outcome through onChanged and getStatus.
          void finish(userId, account, stop);
        },

        async cancelLogin() {
          signIns.get(await accountId())?.abort();
        },

        async logout() {
          const userId = await accountId();
          signIns.get(userId)?.abort();
          await exclusively(userId, async () => {
            const { clientId, tokens } = await read(userId);
            if (!tokens) return;
            // Forgotten here first, so that a service that can't be reached doesn't keep the
            // person signed in.
            await keep(userId, { clientId });
            await revokePlanTokens(required(), { clientId: clientId!, tokens }).catch((error) =>
              log.write("info", "auth", `a plan's sign-in is forgotten here alone: ${messageOf(error)}`),
            );
          });
          onChanged();
        },
      };
    },
  };

  async function finish(userId: string, signedIn: Promise<PlanAccount>, stop: AbortController) {
    try {
      const account = await signedIn;
      if (stop.signal.aborted) return;
      // Replaces the whole entry instead of merging into it. Clearing modelsReadAt then makes the
      // next listing ask the service at once.
      await exclusively(userId, () => keep(userId, account));
      modelsReadAt.delete(userId);
    } catch (error) {
      if (stop.signal.aborted) return;
      problems.set(userId, errorCode(error) === "NO_PLAN" ? "no_plan" : "failed");
      log.write("warn", "auth", `signing in to a plan failed: ${messageOf(error)}`);
    } finally {
      // A newer loginBrowser may have put its own controller here, and that one must stay
      // cancellable.
      if (signIns.get(userId) === stop) signIns.delete(userId);
    }
    onChanged();
  }

  /** Renewed once for all who ask meanwhile; `refused` is one that the service didn't take. */
  function tokenOf(userId: string, refused?: string): Promise<string> {
    return exclusively(userId, async () => {
      const kept = await read(userId);
      const { clientId, tokens } = kept;
      if (!clientId || !tokens) throw new HostFailure("SIGNED_OUT", "Nobody is signed in to ChatGPT here.");
      // With 61 seconds left the token is returned, with 60 or fewer it is renewed. A refused
      // token is renewed however long it has left; if the stored one already differs from it,
      // another caller was faster and no second renewal is needed.
      if (tokens.access !== refused && tokens.expiresAt - Date.now() > RENEWED_BEFORE_MS)
        return tokens.access;
      try {
        const next = await renewPlanTokens(required(), { clientId, tokens });
        await keep(userId, { ...kept, tokens: next });
        return next.access;
      } catch (error) {
        // Only an ended session drops the tokens. After another failure, such as a lost
        // connection, they stay for the next try.
        if (errorCode(error) === "SIGNED_OUT") {
          await keep(userId, { clientId });
          onChanged();
        }
        throw error;
      }
    });
  }

  /** The last list stays while the service can't be asked. */
  async function listModels(userId: string): Promise<CodexModel[]> {
    return service && (await read(userId)).tokens ? modelsOf(userId) : [];
  }

  async function modelsOf(userId: string): Promise<CodexModel[]> {
    const { models = [] } = await read(userId);
    // Without a recorded time the difference is the whole time since 1970, so the service is
    // asked.
    if (Date.now() - (modelsReadAt.get(userId) ?? 0) < MODELS_FRESH_MS) return models;
    try {
      const token = await tokenOf(userId);
      const answer = await fetch(`${required().apiUrl}/models`, {
        headers: { authorization: `Bearer ${token}` },
        redirect: "error",
        signal: AbortSignal.timeout(PATIENCE_MS),
      });
      if (!answer.ok) throw new Error(`the service answers ${answer.status}`);
      // Models whose visibility is missing or null are left out too, and one without a display
      // name shows its slug.
      const found = modelsIn
        .parse(await answer.json())
        .models.filter(({ visibility }) => visibility === "list")
        .map(({ slug, display_name }) => ({ id: deviceModelId(slug), displayName: display_name ?? slug }));
      // Set only on success, so that after a failure the next call asks again.
      modelsReadAt.set(userId, Date.now());
      await exclusively(userId, async () => {
        // Read again, because the token may have been renewed or the person signed out during the
        // request: writing back the earlier entry would undo that.
        const kept = await read(userId);
        if (kept.tokens && JSON.stringify(kept.models) !== JSON.stringify(found))
          await keep(userId, { ...kept, models: found });
      });
      return found;
    } catch (error) {
      log.write("info", "auth", `a plan's models can't be read: ${messageOf(error)}`);
      return models;
    }
  }

  async function read(userId: string): Promise<Kept> {
    const standing = known.get(userId);
    if (standing) return standing;
    let kept: Kept = {};
    try {
      const { values } = await requests.call(userId, VAULT.READ(await entryOf(userId)), { method: "GET" });
      kept = JSON.parse(values["account"] ?? "{}");
    } catch (error) {
      // A 404 means that nothing is kept, and the empty entry is remembered. Other failures are
      // passed on without being remembered, so the next read asks the vault again.
      if (!(error instanceof BackendRefusal && error.status === 404)) throw error;
    }
    known.set(userId, kept);
    return kept;
  }

  /** Keeps renewed tokens on disk before they count: the service takes each renewal once. */
  async function keep(userId: string, next: Kept) {
    const name = "ChatGPT";
    const body = {
      id: await entryOf(userId),
      category: "plan",
      display_name: name,
      service_name: name,
      values: { account: JSON.stringify(next) },
    };
    known.set(userId, next);
    await requests.call(userId, VAULT.ADD, { method: "POST", body });
  }

  /** The sign-in belongs to this computer alone. */
  async function entryOf(userId: string) {
    return idFrom(userId, (await identity()).fingerprint);
  }

  function required(): PlanService {
    if (!service) throw new HostFailure("NOT_OFFERED", "This installation offers no sign-in to ChatGPT.");
    return service;
  }
}

/**
 * One model without a slug fails the whole list, and modelsOf then returns the last known one.
 */
const modelsIn = z.object({
  models: z.array(
    z.object({
      slug: z.string().min(1),
      display_name: z.string().nullish(),
      visibility: z.string().nullish(),
    }),
  ),
});

/** An id that is always the same for the same parts, and tells nothing about them. */
const idFrom = (...parts: string[]) =>
  createHash("sha256")
    .update(["norvane-plan", ...parts].join("\n"))
    .digest("hex")
    .slice(0, 32);
