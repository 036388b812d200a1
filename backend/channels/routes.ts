/*
 * Connects accounts on chat platforms with an organisation's agents and serves the API that lists,
 * changes, pairs and removes them. News of an enabled account go from its listener through `take`
 * to `receive`, which lets a stranger in by a code, answers with a set phrase or passes the
 * question to the replies. Texts go back through `say`, once the transaction around them is
 * committed. Accounts, the people let in and the number of the next message are in the database,
 * tokens in the vault, and pairing codes in memory alone.
 */
import { randomBytes } from "node:crypto";
import { z } from "zod";
import {
  CHANNEL,
  CHANNEL_KINDS,
  type ChannelAccount,
  type ChannelKind,
  type ChannelPerson,
} from "#protocol/api/channel.ts";
import { newId } from "#protocol/ids.ts";
import { type Language, languageFrom } from "#protocol/language.ts";
import { requireAgentRight } from "../agents/rights.ts";
import { requireOwnWorkspace } from "../conversations/people.ts";
import type { BackendPart } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { createLimiter } from "../core/limiter.ts";
import { HOUR, isoTime, MINUTE } from "../core/time.ts";
import { requireRole } from "../organizations/rights.ts";
import { dropFromVault, putInVault, readVault } from "../vault/vault.ts";
import { type ChannelAdapter, type ChannelMessage, type ChannelNews, ChannelTrouble } from "./adapter.ts";
import { channelFailure } from "./failures.ts";
import { createListeners } from "./listening.ts";
import { createChannelReplies } from "./replies.ts";
import { type AccountRow, CHANNEL_MIGRATIONS } from "./schema.ts";
import { createTelegram, isTelegramToken } from "./telegram.ts";
import { CHANNEL_WORDS } from "./words.ts";

const PAIRING = 15 * MINUTE;
/** How many codes one person gets in an hour. */
const MOST_CODES = 5;
/**
 * How many questions one person may put to one account in an hour.
 */
const MOST_QUESTIONS = 30;

const id = z.string().min(1).max(100);
const name = z.string().trim().min(1).max(100);
/**
 * In an update, an empty token counts as none given, and the old one stays.
 */
const token = z.string().trim().max(200);

const requests = {
  list: z.object({ organization_id: id, channel: z.string().optional() }),
  create: z.object({
    organization_id: id,
    channel: z.string(),
    token,
    agent_id: id,
    workspace_id: id,
  }),
  update: z.object({
    name: name.optional(),
    enabled: z.boolean().optional(),
    token: token.optional(),
    agent_id: id.optional(),
    workspace_id: id.optional(),
  }),
};

/** Accounts on chat platforms, by which people outside Norvane write to an organisation's agents. */
export const channels =
  ({ telegram }: { telegram?: string | undefined }): BackendPart =>
  (backend) => {
    const { api, db, hooks, sessions, now } = backend;
    // The tables must be there before the accounts are read below.
    db.migrate("channels", CHANNEL_MIGRATIONS);
    // The type asks for an adapter for each kind, so a new kind doesn't compile without one.
    const adapters: Record<ChannelKind, ChannelAdapter> = { telegram: createTelegram(telegram) };
    const listeners = createListeners();
    const replies = createChannelReplies(backend, { find, say, showWorking });
    const codes = createLimiter(MOST_CODES, HOUR, now);
    const questions = createLimiter(MOST_QUESTIONS, HOUR, now);
    /** Codes that let somebody in, once; a restart ends them. */
    const pairings = new Map<string, { accountId: string; until: number }>();
    // Takes up listening again after a restart, from the number stored with each account. This
    // needs the adapters and listeners made above.
    for (const account of db.all<AccountRow>`SELECT * FROM channel_accounts WHERE enabled = 1`)
      listen(account);
    serve();
    // Answers come from the workspace of whoever connected the account, so it can't outlast their
    // membership.
    hooks.on("memberGone", ({ organizationId, userId }) => {
      const gone = db.all<AccountRow>`SELECT * FROM channel_accounts
        WHERE organization_id = ${organizationId} AND user_id = ${userId}`;
      gone.forEach(remove);
    });

    return () => {
      // Listening ends first, so that no new question comes in while the replies close.
      listeners.stopAll();
      replies.close();
    };

    function serve() {
      api.get(CHANNEL.KINDS, (c) => {
        sessions.signedIn(c.req);
        return answer<typeof CHANNEL.KINDS>(c, { items: [...CHANNEL_KINDS] });
      });

      api.get(CHANNEL.ACCOUNTS, (c) => {
        const { organization_id, channel = null } = readQuery(c, requests.list);
        requireRole(backend, organization_id, sessions.signedIn(c.req).userId);
        // Without a channel the parameter is NULL, which makes the condition true for all rows of
        // the organisation.
        const accounts = db.all<AccountRow>`SELECT * FROM channel_accounts
          WHERE organization_id = ${organization_id} AND (${channel} IS NULL OR channel = ${channel})
          ORDER BY created_at, id`;
        return answer<typeof CHANNEL.ACCOUNTS>(c, { items: accounts.map(recordOf) });
      });

      api.get(CHANNEL.RUNTIME, (c) => {
        const { organization_id } = readQuery(c, requests.list);
        requireRole(backend, organization_id, sessions.signedIn(c.req).userId);
        const accounts = db.all<AccountRow>`SELECT * FROM channel_accounts
          WHERE organization_id = ${organization_id}`;
        // Starts from the rows, not the listeners, so that accounts switched off are listed too,
        // as "stopped".
        const items = accounts.map(({ id: account_id, channel }) => ({
          channel,
          account_id,
          ...listeners.stateOf(account_id),
        }));
        return answer<typeof CHANNEL.RUNTIME>(c, { items });
      });

      api.post(CHANNEL.CREATE, async (c) => {
        const { userId } = sessions.signedIn(c.req);
        const request = await readBody(c, requests.create);
        // The request takes any string here, so that an unknown platform gets its own failure
        // instead of that of a malformed request.
        const channel = CHANNEL_KINDS.find((kind) => kind === request.channel);
        if (!channel) throw channelFailure("CHANNEL_UNAVAILABLE");
        requirePlace(userId, request);
        // The platform is asked before the transaction begins, as its callback is synchronous and
        // can't wait for an answer.
        const { id: peer_id, name: nameThere, handle } = await identify(channel, request.token);
        const account = db.transaction(() => {
          // Looked up only now: another request may have connected the same account while the
          // platform was being asked.
          requireFree(channel, peer_id);
          const vault = keep(userId, nameThere, request.token);
          return db.get<AccountRow>`INSERT INTO channel_accounts (id, organization_id, user_id, channel, peer_id, name,
              handle, vault_id, agent_id, workspace_id, created_at)
            VALUES (${newId(now())}, ${request.organization_id}, ${userId}, ${channel}, ${peer_id}, ${nameThere},
              ${handle}, ${vault.id}, ${request.agent_id}, ${request.workspace_id}, ${isoTime(now())})
            RETURNING *`!;
        });
        // Comes after the transaction, because the listener reads the next number from the stored
        // row and would end at once without it.
        listen(account);
        return answer<typeof CHANNEL.CREATE>(c, recordOf(account), 201);
      });

      api.patch(route(CHANNEL.UPDATE, "id"), async (c) => {
        const { userId } = sessions.signedIn(c.req);
        const changes = await readBody(c, requests.update);
        // An admin may send `enabled: false` for somebody else's account and nothing more. With
        // `enabled: true`, or a name beside it, `isOwn` is true and only the one who connected it
        // may go on.
        const account = requireAccount(userId, pathId(c, "id"), {
          // others may only end it
          isOwn: Object.keys(changes).some((key) => key !== "enabled") || changes.enabled === true,
        });
        const next = { ...account, ...changes, enabled: Number(changes.enabled ?? account.enabled) };
        // Checks the merged row, so that a new agent is tested together with the workspace that
        // stays, and the other way round.
        if (changes.agent_id || changes.workspace_id) requirePlace(userId, next);
        if (changes.token) {
          // people there go on writing to the same one
          if ((await identify(account.channel, changes.token)).id !== account.peer_id)
            throw channelFailure("CHANNEL_TOKEN_REFUSED");
          // Kept under the entry's own id, so the account's `vault_id` goes on pointing to the
          // token.
          keep(userId, account.name, changes.token, account.vault_id);
        }
        const changed = db.get<AccountRow>`UPDATE channel_accounts SET name = ${next.name}, enabled = ${next.enabled},
            agent_id = ${next.agent_id}, workspace_id = ${next.workspace_id}
          WHERE id = ${account.id} RETURNING *`;
        // The account may have been deleted while the platform was asked about the new token.
        if (!changed) throw failure("NOT_FOUND");
        // Switching off also drops answers still on their way. Otherwise a new loop starts only if
        // the account was off or the token is new, since a loop reads its token once at its start;
        // a new name leaves it running.
        if (!changed.enabled) {
          listeners.stop(changed.id);
          replies.forget(changed);
        } else if (!account.enabled || changes.token) listen(changed);
        return answer<typeof CHANNEL.UPDATE>(c, recordOf(changed));
      });

      api.delete(route(CHANNEL.DELETE, "id"), (c) => {
        remove(requireAccount(sessions.signedIn(c.req).userId, pathId(c, "id"), { isOwn: false }));
        return answer<typeof CHANNEL.DELETE>(c);
      });

      api.post(route(CHANNEL.PAIR, "id"), (c) => {
        const account = requireAccount(sessions.signedIn(c.req).userId, pathId(c, "id"), { isOwn: true });
        // Codes that nobody used are cleared here, when the next one is made; `letIn` deletes only
        // those that worked.
        for (const [code, { until }] of pairings) if (until < now()) pairings.delete(code);
        // Nine bytes give 12 characters without padding (72 bits, 6 in each), which fit into a
        // link as they are.
        const code = randomBytes(9).toString("base64url");
        const until = now() + PAIRING;
        pairings.set(code, { accountId: account.id, until });
        const link = adapters[account.channel].linkTo(account.handle, code);
        return answer<typeof CHANNEL.PAIR>(c, { code, link, expires_at: isoTime(until) });
      });

      api.delete(route(CHANNEL.REMOVE_PERSON, "id", "person"), (c) => {
        const account = requireAccount(sessions.signedIn(c.req).userId, pathId(c, "id"), { isOwn: false });
        const personId = pathId(c, "person");
        db.run`DELETE FROM channel_people WHERE account_id = ${account.id} AND id = ${personId}`;
        // The person's open answers go too. If they write again they are a stranger and need a new
        // code.
        replies.forget(account, personId);
        return answer<typeof CHANNEL.REMOVE_PERSON>(c);
      });

      // These paths exist but always refuse: with 501 for whoever is signed in.
      for (const path of [CHANNEL.WEIXIN_START, CHANNEL.WEIXIN_STATUS, CHANNEL.WEIXIN_REFRESH])
        api.post(path, (c) => {
          sessions.signedIn(c.req);
          throw channelFailure("CHANNEL_UNAVAILABLE");
        });
    }

    // ---- What people there write

    function take(accountId: string, { messages, next }: ChannelNews) {
      // The questions and the new number are stored together or not at all. If something throws,
      // the number stays, and the listener asks for the same messages again.
      db.transaction(() => {
        const account = find(accountId);
        // The account may have been removed or switched off while the news were on their way.
        if (!account?.enabled) return;
        // Leaves out what was taken in before: with 8 as the next number, message 7 is skipped and
        // 8 is received.
        for (const message of messages) if (message.number >= account.next_message) receive(account, message);
        // `max` keeps the number from going back, which would let old questions in twice.
        db.run`UPDATE channel_accounts SET next_message = max(next_message, ${next}) WHERE id = ${accountId}`;
      });
    }

    function receive(account: AccountRow, message: ChannelMessage) {
      const { person, chatId, text } = message;
      const tell = (words: Record<Language, string>) =>
        say(account, chatId, words[languageFrom(person.language)]);
      // Counts each person per account, so writing to one account uses up nothing at another.
      const key = `${account.id}/${person.id}`;
      const isKnown = db.get`SELECT 1 FROM channel_people WHERE account_id = ${account.id} AND id = ${person.id}`;
      // Each message of a stranger takes one of their tries, whether it holds a code or not.
      if (!isKnown) {
        // whoever tries many hears nothing more
        if (!mayGoOn(codes, key)) return;
        tell(letIn(account, message) ? CHANNEL_WORDS.welcome : CHANNEL_WORDS.stranger);
      } else if (/^\/start\b/.test(text)) tell(CHANNEL_WORDS.welcome);
      else if (!text.trim()) tell(CHANNEL_WORDS.onlyText);
      else if (!mayGoOn(questions, key)) tell(CHANNEL_WORDS.tooMany);
      else replies.ask(account, message);
    }

    function letIn(account: AccountRow, { person, text }: ChannelMessage): boolean {
      // "/start abc" and a bare "abc" both give "abc". A lone "/start" stays as it is and matches
      // no code.
      const code = text.replace(/^\/start\s+/, "").trim();
      const pairing = pairings.get(code);
      // An unknown code has no pairing, so the first comparison already fails. A code of another
      // account is refused but stays valid there.
      if (pairing?.accountId !== account.id || pairing.until < now()) return false;
      // Deleted at its first use, so a code passed on lets nobody else in.
      pairings.delete(code);
      db.run`INSERT INTO channel_people (account_id, id, name, added_at)
        VALUES (${account.id}, ${person.id}, ${person.name.slice(0, 100)}, ${isoTime(now())})`;
      return true;
    }

    // ---- Accounts

    function listen(account: AccountRow) {
      listeners.start(account.id, {
        adapter: adapters[account.channel],
        token: tokenOf(account),
        // Looks into the database each time; a deleted account gives undefined, which ends the
        // loop.
        from: () => find(account.id)?.next_message,
        take: (news) => take(account.id, news),
      });
    }

    // The listener goes first, so that no further question arrives, and the vault's entry last,
    // after the row that points to it.
    function remove(account: AccountRow) {
      listeners.stop(account.id);
      replies.forget(account);
      db.run`DELETE FROM channel_accounts WHERE id = ${account.id}`;
      dropFromVault(backend, account.user_id, account.vault_id);
    }

    // Reads the row anew at each call. Callers rely on undefined to notice that an account has
    // gone in the meantime.
    function find(accountId: string) {
      return db.get<AccountRow>`SELECT * FROM channel_accounts WHERE id = ${accountId}`;
    }

    /** Admins may end what others have connected: it speaks in the organisation's name. */
    function requireAccount(userId: string, accountId: string, { isOwn }: { isOwn: boolean }): AccountRow {
      const account = find(accountId);
      if (!account) throw failure("NOT_FOUND");
      // Asked of the person who connected it as well: without a role in the organisation they
      // can't reach the account.
      requireRole(backend, account.organization_id, userId);
      if (account.user_id === userId) return account;
      if (isOwn) throw failure("PERMISSION_DENIED");
      requireRole(backend, account.organization_id, userId, "admin");
      return account;
    }

    function requirePlace(
      userId: string,
      place: Pick<AccountRow, "organization_id" | "agent_id" | "workspace_id">,
    ) {
      const { organization_id: organizationId, agent_id, workspace_id } = place;
      requireAgentRight(backend, userId, "use", place);
      // The agent must be active and belong to the very organisation that the account is connected
      // for.
      const agent = db.get`SELECT 1 FROM agents WHERE id = ${agent_id} AND organization_id = ${organizationId}
        AND is_active = 1`;
      if (!agent) throw failure("NOT_FOUND");
      requireOwnWorkspace(backend, { userId, organizationId }, workspace_id);
    }

    // Looks through the accounts of all organisations: news of one platform account can go to one
    // place only.
    function requireFree(channel: ChannelKind, peerId: string) {
      if (db.get`SELECT 1 FROM channel_accounts WHERE channel = ${channel} AND peer_id = ${peerId}`)
        throw channelFailure("CHANNEL_ALREADY_BOUND");
    }

    async function identify(channel: ChannelKind, given: string) {
      // The form is checked first, so a malformed token is never sent to the platform.
      if (!isTelegramToken(given)) throw channelFailure("CHANNEL_TOKEN_REFUSED");
      try {
        return await adapters[channel].identify(given);
      } catch (error) {
        // Only a clear refusal blames the token. Other failures, unexpected errors among them, are
        // told as the platform being out of reach.
        const isRefused = error instanceof ChannelTrouble && error.problem === "token_refused";
        throw channelFailure(isRefused ? "CHANNEL_TOKEN_REFUSED" : "CHANNEL_UNREACHABLE");
      }
    }

    // Makes a new vault entry without `vaultId`, and passes the id along when an existing token is
    // to be replaced.
    function keep(userId: string, display_name: string, given: string, vaultId?: string) {
      const entry = { category: "channel", display_name, service_name: "telegram", values: { token: given } };
      return putInVault(backend, userId, { ...entry, ...(vaultId && { id: vaultId }) });
    }

    /** The account's token. Somebody may have taken it out of their vault: then it is refused there. */
    function tokenOf({ user_id, vault_id }: AccountRow): string {
      try {
        return readVault(backend, user_id, vault_id)["token"] ?? "";
      } catch {
        return "";
      }
    }

    function say(account: AccountRow, chatId: string, text: string) {
      // Reads the token when it sends, not when it is called, so a token changed in between is
      // used.
      const send = () => adapters[account.channel].send(tokenOf(account), chatId, text);
      // Waits for the commit, so nothing is said about changes that were rolled back. A failed
      // sending is logged and not tried again.
      db.afterCommit(() => void send().catch((error: Error) => console.error("[backend]", error.message)));
    }

    function showWorking(account: AccountRow, chatId: string) {
      // whoever writes to it sees the answer in any case
      adapters[account.channel].showWorking(tokenOf(account), chatId).catch(() => undefined);
    }

    function recordOf(account: AccountRow): ChannelAccount {
      // Takes out what clients mustn't see and passes on the rest, so a column added to
      // `AccountRow` reaches them unless it is named here.
      const { vault_id: _, peer_id: _peer, next_message: _next, user_id, enabled, ...rest } = account;
      return {
        ...rest,
        owner_user_id: user_id,
        enabled: Boolean(enabled),
        agent_name: nameOf(db.get`SELECT name FROM agents WHERE id = ${account.agent_id}`),
        workspace_name: nameOf(db.get`SELECT name FROM workspaces WHERE id = ${account.workspace_id}`),
        people: db.all<ChannelPerson>`SELECT id, name, added_at FROM channel_people
          WHERE account_id = ${account.id} ORDER BY added_at, id`,
      };
    }
  };

/**
 * Empty when the agent or workspace no longer exists, so the account can still be listed.
 */
const nameOf = (row: unknown) => (row as { name: string } | undefined)?.name ?? "";

/**
 * Turns the limiter's error into false, as messages come without an HTTP request that could be
 * refused. Asking counts as a use, so call it once per message.
 */
function mayGoOn(limiter: ReturnType<typeof createLimiter>, key: string): boolean {
  try {
    limiter.take(key);
    return true;
  } catch {
    return false;
  }
}
