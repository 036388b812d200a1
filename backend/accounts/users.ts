/*
 * Reads and writes the rows of the users table and turns a row into what its owner may see.
 * Creating and updating each run in one transaction that checks for a clash, writes, and reads the
 * row back, so callers get the stored state with the database's defaults. Creating also runs the
 * accountCreated hook, which carries the organisation's name onward.
 */
import { randomInt, randomUUID } from "node:crypto";
import type { AccountUser, UpdateProfileRequest } from "#protocol/api/auth.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { accountFailure } from "./failures.ts";
import { isEmail } from "./identifier.ts";

/**
 * Mirrors the columns one to one, because the queries select * and cast to this type; a new column
 * belongs here too.
 */
export interface UserRow {
  id: string;
  username: string;
  nickname: string;
  email: string | null;
  phone: string | null;
  password_hash: string | null;
  avatar: string;
  avatar_version: number;
  revision: number;
  language: string | null;
  created_at: string;
}

/**
 * The identifier is either an email address or a phone number. Without passwordHash the column
 * stays null.
 */
interface NewUser {
  identifier: string;
  nickname: string;
  organizationName: string;
  passwordHash?: string | undefined;
}

export function createUsers({ db, hooks, now }: Backend) {
  const users = {
    get(userId: string): UserRow {
      const user = db.get<UserRow>`SELECT * FROM users WHERE id = ${userId}`;
      // A missing row counts as a broken invariant, not as a user's mistake, hence a plain Error.
      if (!user) throw new Error("A session without its user.");
      return user;
    },

    findByIdentifier: (identifier: string) =>
      db.get<UserRow>`SELECT * FROM users WHERE email = ${identifier} OR phone = ${identifier}`,

    /** A new account with its personal organisation. */
    create({ identifier, nickname, organizationName, passwordHash }: NewUser): UserRow {
      return db.transaction(() => {
        if (users.findByIdentifier(identifier)) throw accountFailure("ACCOUNT_EXISTS");
        const id = randomUUID();
        // Exactly one of the two columns is filled; the other stays null, which UNIQUE allows in
        // many rows.
        const [email, phone] = isEmail(identifier) ? [identifier, null] : [null, identifier];
        db.run`INSERT INTO users (id, username, nickname, email, phone, password_hash, created_at)
          VALUES (${id}, ${freeUsername()}, ${nickname}, ${email}, ${phone},
            ${passwordHash ?? null}, ${isoTime(now())})`;
        // Runs after the INSERT, so that handlers can already refer to the user's row.
        hooks.run("accountCreated", { userId: id, organizationName });
        return users.get(id);
      });
    },

    // Expects a finished hash and leaves revision as it is.
    setPassword(userId: string, passwordHash: string) {
      db.run`UPDATE users SET password_hash = ${passwordHash} WHERE id = ${userId}`;
    },

    update(userId: string, changes: UpdateProfileRequest): UserRow {
      return db.transaction(() => {
        const user = users.get(userId);
        // Fields missing from changes keep their stored value; others than these three are
        // ignored.
        const { nickname, username, avatar } = { ...user, ...changes };
        if (isUsernameOfAnother(username, userId)) throw accountFailure("USERNAME_TAKEN");
        db.run`UPDATE users SET nickname = ${nickname}, username = ${username}, avatar = ${avatar},
          avatar_version = avatar_version + ${Number(avatar !== user.avatar)}, revision = revision + 1
          WHERE id = ${userId}`;
        return users.get(userId);
      });
    },
  };

  // The column compares without regard to ASCII case: "Ada" clashes with another's "ada", but
  // people may change the case of their own name.
  const isUsernameOfAnother = (username: string, userId: string) =>
    db.get`SELECT 1 FROM users WHERE username = ${username} AND id <> ${userId}` !== undefined;

  function freeUsername(): string {
    // Below 36 ** 7 there are at most seven base-36 digits, so padding to eight always leaves a
    // leading 0: 35 becomes "user_0000000z".
    const username = `user_${randomInt(36 ** 7)
      .toString(36)
      .padStart(8, "0")}`;
    return isUsernameOfAnother(username, "") ? freeUsername() : username;
  }

  return users;
}

export type Users = ReturnType<typeof createUsers>;

/** What people may read about their own account. */
export function accountUserOf(user: UserRow): AccountUser {
  // Names each field, so that password_hash stays out; an email or phone that is null is left out
  // altogether.
  return {
    id: user.id,
    username: user.username,
    nickname: user.nickname,
    ...(user.email && { email: user.email }),
    ...(user.phone && { phone: user.phone }),
    avatar: user.avatar,
    avatar_version: user.avatar_version,
    revision: user.revision,
    created_at: user.created_at,
  };
}
