import { randomUUID } from "node:crypto";
import { AGENT_RUN_HEADER, FOR_PAGE_HEADER, HOST_KEY_HEADER } from "#protocol/api/notice.ts";
import { readAccessToken, writeAccessToken } from "./accessToken.ts";
import type { Database } from "./database.ts";
import { failure } from "./failure.ts";
import type { Memberships } from "./memberships.ts";
import type { Actor } from "./resourceDesk.ts";
import { equalInConstantTime, hashOfToken, randomToken, type Secrets } from "./secrets.ts";
import { DAY, MINUTE, SECOND, isoTime } from "./time.ts";

/** Who is asking. */
export interface Identity {
  userId: string;
  sessionId: string;
  /** The device that this session registered, once it has. */
  deviceId?: string;
}

/** Whom an access token stands for. */
export interface TokenHolder {
  who: Identity;
  /** When the token runs out. */
  until: number;
}

/** The headers of a request, as the routes have them. */
interface RequestHeaders {
  header(name: string): string | undefined;
}

export interface SessionTokens {
  access_token: string;
  refresh_token: string;
}

const ACCESS_TOKEN_LIFE = 30 * MINUTE;
/** Counted from the last refresh: whoever keeps working stays signed in. */
const SESSION_LIFE = { remembered: 30 * DAY, short: DAY };
const MIGRATIONS = [
  `CREATE TABLE sessions (
    id TEXT PRIMARY KEY,
    user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
    device_id TEXT,
    remembered INTEGER NOT NULL,
    created_at TEXT NOT NULL,
    expires_at TEXT NOT NULL,
    revoked_at TEXT
  ) STRICT;
  CREATE INDEX sessions_by_user ON sessions (user_id);
  CREATE TABLE refresh_tokens (
    hash TEXT PRIMARY KEY,
    session_id TEXT NOT NULL REFERENCES sessions (id) ON DELETE CASCADE,
    used_at TEXT
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX refresh_tokens_by_session ON refresh_tokens (session_id);`,
  // what was traded in before has no known successor, and would count again
  `DELETE FROM refresh_tokens WHERE used_at IS NOT NULL;
  ALTER TABLE refresh_tokens ADD COLUMN parent TEXT;`,
];

interface SessionRow {
  id: string;
  user_id: string;
  device_id: string | null;
  remembered: number;
  expires_at: string;
  revoked_at: string | null;
}

interface RefreshTokenRow {
  hash: string;
  session_id: string;
  used_at: string | null;
  /** The token that was traded for this one. */
  parent: string | null;
}

/** How somebody ended a session: by a new password or the like, or because its token was copied. */
export type EndOfSession = "ended" | "copied";

/** Sessions, their tokens, and where their people belong. */
export function createSessions(db: Database, secrets: Secrets, now: () => number, hostKey: string) {
  const revokedListeners = new Set<(identity: Identity, why: EndOfSession) => void>();
  const expulsionListeners = new Set<(userId: string) => void>();
  const otherTokens = new Array<(token: string) => boolean>();
  const admitted = new WeakMap<RequestHeaders, Actor>();

  let memberships: Memberships = { organizationsOf: () => [], membersOf: () => [], roleIn: () => null };

  db.migrate("sessions", MIGRATIONS);

  const sessions = {
    /** Starts a session for somebody who proved who they are. */
    open(userId: string, { remember, deviceId }: { remember: boolean; deviceId?: string }): SessionTokens {
      const session = { id: randomUUID(), user_id: userId, remembered: Number(remember) };
      return db.transaction(() => {
        db.run`DELETE FROM sessions WHERE expires_at < ${isoTime(now() - SESSION_LIFE.remembered)}`;
        db.run`INSERT INTO sessions (id, user_id, device_id, remembered, created_at, expires_at) VALUES
          (${session.id}, ${userId}, ${deviceId ?? null}, ${session.remembered}, ${isoTime(now())}, '')`;
        return issueTokens(session);
      });
    },

    /**
     * Trades a refresh token for fresh ones. It may come again until its successor is used: an answer can get lost,
     * and the network stay away for hours. After that it can only be a copy in other hands, and the session ends.
     */
    refresh(refreshToken: string): SessionTokens & { userId: string } {
      const hash = hashOfToken(refreshToken);
      const token = db.get<RefreshTokenRow>`SELECT * FROM refresh_tokens WHERE hash = ${hash}`;
      const session = token && find(token.session_id);
      if (!session) throw failure("TOKEN_EXPIRED");
      if (isOvertaken(token)) endCopied(session);
      checkAlive(find(session.id));

      return db.transaction(() => {
        db.run`UPDATE refresh_tokens SET used_at = ${isoTime(now())} WHERE hash = ${hash} AND used_at IS NULL`;
        return { userId: session.user_id, ...issueTokens(session, hash) };
      });
    },

    /** Who holds this access token; null when it does not count, or no longer. */
    findHolder(token: string): TokenHolder | null {
      const claims = readAccessToken(secrets, token);
      const until = (claims?.exp ?? 0) * SECOND;
      if (!claims || until <= now()) return null;
      const session = find(claims.sid);
      return session && !session.revoked_at ? { who: identityOf(session), until } : null;
    },

    /** Who holds this access token; refuses with 401 and the reason when it does not count. */
    holderOf(token: string): TokenHolder {
      if (!token) throw failure("UNAUTHORIZED");
      const holder = sessions.findHolder(token);
      if (holder) return holder;
      const claims = readAccessToken(secrets, token);
      throw failure(claims && find(claims.sid)?.revoked_at ? "SESSION_REVOKED" : "TOKEN_EXPIRED");
    },

    /** Whether it is a token that we wrote, though it may count no longer. */
    isOurToken(authorization: string) {
      const token = bearerToken({ header: () => authorization });
      return readAccessToken(secrets, token) !== null || otherTokens.some((isOurs) => isOurs(token));
    },
    /** Adds tokens of another kind, for an area that gives them out. They sign nobody in. */
    addTokens: (isOurs: (token: string) => boolean) => void otherTokens.push(isOurs),
    isAdmitted: (request: RequestHeaders) => admitted.has(request),
    /** The area has found out for whom such a token stands, and that it is good for this request. */
    admit: (request: RequestHeaders, who: Actor) => void admitted.set(request, who),

    /** Who sent this request, for what anybody may read. */
    identify: (request: RequestHeaders): Identity | null =>
      sessions.findHolder(bearerToken(request))?.who ?? null,

    /** Who sent this request; refuses with 401 unless it carries a valid access token. */
    signedIn: (request: RequestHeaders): Identity => sessions.holderOf(bearerToken(request)).who,

    /** The same with the agent's run for which the host asks, for what keeps who changed it. */
    actor(request: RequestHeaders): Actor {
      const known = admitted.get(request);
      if (known) return known;
      const { userId } = sessions.signedIn(request);
      const [id, session_id] = request.header(AGENT_RUN_HEADER)?.split(" ") ?? [];
      return id && session_id && sessions.isHostItself(request)
        ? { userId, run: { id, session_id } }
        : { userId };
    },

    /** Whether the host asks by itself, and no page of its. */
    isHostItself: (request: RequestHeaders) =>
      !request.header(FOR_PAGE_HEADER) && equalInConstantTime(hostKey, request.header(HOST_KEY_HEADER) ?? ""),

    /** Signing out works with a token that has just run out, too: otherwise its session would live on. */
    signOut(request: RequestHeaders) {
      const claims = readAccessToken(secrets, bearerToken(request));
      if (claims) sessions.revoke(claims.sid);
    },

    revoke(sessionId: string) {
      const changed = db.run`UPDATE sessions SET revoked_at = ${isoTime(now())}
        WHERE id = ${sessionId} AND revoked_at IS NULL`;
      const session = find(sessionId);
      if (changed && session) for (const listener of revokedListeners) listener(identityOf(session), "ended");
    },

    /** Puts out everybody who got into this account. */
    revokeAll(userId: string) {
      revokeEach(db.all`SELECT id FROM sessions WHERE user_id = ${userId} AND revoked_at IS NULL`);
      for (const listener of expulsionListeners) listener(userId);
    },

    revokeOnDevice(deviceId: string) {
      revokeEach(db.all`SELECT id FROM sessions WHERE device_id = ${deviceId} AND revoked_at IS NULL`);
    },

    /** Tells connections that must end together with their session. */
    onRevoked(listener: (identity: Identity, why: EndOfSession) => void): () => void {
      revokedListeners.add(listener);
      return () => revokedListeners.delete(listener);
    },

    /** Tells whatever else could open a session of this account that all have ended. */
    onRevokedAll(listener: (userId: string) => void) {
      expulsionListeners.add(listener);
    },

    bindDevice(sessionId: string, deviceId: string) {
      db.run`UPDATE sessions SET device_id = ${deviceId} WHERE id = ${sessionId}`;
    },

    // the organisations come after the sessions, and say then where people belong
    organizationsOf: (userId: string) => memberships.organizationsOf(userId),
    membersOf: (organizationId: string) => memberships.membersOf(organizationId),
    roleIn: (organizationId: string, userId: string) => memberships.roleIn(organizationId, userId),
    readMembershipsBy(reader: Memberships) {
      memberships = reader;
    },
  };

  function revokeEach(open: { id: string }[]) {
    for (const { id } of open) sessions.revoke(id);
  }

  /**
   * Ends a session whose token is in two hands: a thief's, or those of the same person, whose computer has lost the
   * newer one to a full disk, or whose data were copied. It looks as if it had run out, and the words that wait in
   * their windows stay.
   */
  function endCopied(session: SessionRow) {
    db.run`DELETE FROM sessions WHERE id = ${session.id}`;
    for (const listener of revokedListeners) listener(identityOf(session), "copied");
  }

  const find = (sessionId: string) => db.get<SessionRow>`SELECT * FROM sessions WHERE id = ${sessionId}`;

  function checkAlive(session: SessionRow | undefined) {
    if (session?.revoked_at) throw failure("SESSION_REVOKED");
    if (!session || session.expires_at <= isoTime(now())) throw failure("TOKEN_EXPIRED");
  }

  /** Somebody has gone on with its successor, or with another successor of the token that it came for. */
  function isOvertaken({ session_id, hash, parent }: RefreshTokenRow): boolean {
    const overtaking = db.get`SELECT 1 FROM refresh_tokens WHERE session_id = ${session_id}
      AND used_at IS NOT NULL AND (parent = ${hash} OR (parent = ${parent} AND hash <> ${hash}))`;
    return overtaking !== undefined;
  }

  function issueTokens(
    session: Pick<SessionRow, "id" | "user_id" | "remembered">,
    parent: string | null = null,
  ): SessionTokens {
    const life = session.remembered ? SESSION_LIFE.remembered : SESSION_LIFE.short;
    const refreshToken = randomToken();
    db.run`UPDATE sessions SET expires_at = ${isoTime(now() + life)} WHERE id = ${session.id}`;
    db.run`INSERT INTO refresh_tokens (hash, session_id, parent) VALUES
      (${hashOfToken(refreshToken)}, ${session.id}, ${parent})`;

    const issued = Math.floor(now() / SECOND);
    const claims = {
      sub: session.user_id,
      sid: session.id,
      iat: issued,
      exp: issued + ACCESS_TOKEN_LIFE / SECOND,
    };
    return { access_token: writeAccessToken(secrets, claims), refresh_token: refreshToken };
  }

  return sessions;
}

export type Sessions = ReturnType<typeof createSessions>;

function identityOf(session: SessionRow): Identity {
  return {
    userId: session.user_id,
    sessionId: session.id,
    ...(session.device_id ? { deviceId: session.device_id } : {}),
  };
}

export function bearerToken(request: RequestHeaders): string {
  return /^Bearer +(\S+)$/i.exec(request.header("Authorization") ?? "")?.[1] ?? "";
}
