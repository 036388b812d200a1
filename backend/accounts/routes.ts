/*
 * Registers the routes for signing in by password or code, signing up, resetting a password,
 * refreshing and signing out, and adds the profile and interface settings routes to the same
 * backend. A body is parsed by its schema before a password, code or token in it is checked; most
 * routes that succeed open a new session. Where a code is used, codes.check comes first and
 * outside the transaction, and codes.spend comes inside it together with what the code allows. The
 * routes share one code table and one limiter for wrong passwords.
 */
import type { Context } from "hono";
import { z } from "zod";
import { AUTH, type LoginResult } from "#protocol/api/auth.ts";
import { HOST_HEADER } from "#protocol/api/notice.ts";
import type { Backend, BackendPart } from "../core/backend.ts";
import { answer, localized, readBody } from "../core/http.ts";
import { createLimiter } from "../core/limiter.ts";
import { MINUTE, SECOND } from "../core/time.ts";
import { CODE_LIFE_MINUTES, createCodes, type CodePurpose } from "./codes.ts";
import { accountFailure } from "./failures.ts";
import { email, identifier, isEmail, phone } from "./identifier.ts";
import { createPasswords, isAcceptablePassword } from "./passwords.ts";
import { ownProfile } from "./profile.ts";
import { ACCOUNT_MIGRATIONS } from "./schema.ts";
import { uiSettings } from "./uiSettings.ts";
import { CODE_MESSAGES, CODE_PLACES, NEW_PERSON, PERSONAL_ORGANIZATION } from "./texts.ts";
import { accountUserOf, createUsers, type UserRow } from "./users.ts";

const MAX_WRONG_PASSWORDS = 10;
const WRONG_PASSWORD_WINDOW = 15 * MINUTE;

const code = z
  .string()
  .trim()
  .regex(/^\d{6}$/);
/**
 * Deliberately loose: it only bounds the size. Whether a new password is strong enough is decided
 * in the routes, which can then answer WEAK_PASSWORD.
 */
const password = z.string().min(1).max(1000);

const requests = {
  login: z.object({ username: identifier, password, remember_me: z.boolean() }),
  codeLogin: z.object({
    username: identifier,
    verification_code: code,
    remember_me: z.boolean(),
    challenge_key: z.string().min(1).max(200),
  }),
  sendCode: z.object({
    username: identifier,
    code_type: z.enum(["login", "register"]),
    challenge_key: z.string().max(200).optional(),
  }),
  register: z.union([
    z.object({ email, password, verification_code: code }),
    z.object({ phone, password, verification_code: code }),
  ]),
  forgot: z.object({ username: identifier }),
  reset: z.object({ username: identifier, verification_code: code, new_password: password }),
  refresh: z.object({ refresh_token: z.string().min(1).max(200) }),
};

/** Signing up, in and out, and everybody's own account. */
export function accounts({ passwordCost }: { passwordCost?: number | undefined }): BackendPart {
  // The tables must exist before the routes use them, so the migration runs first.
  return (backend) => {
    const { api, db, secrets, sessions, now } = backend;
    db.migrate("accounts", ACCOUNT_MIGRATIONS);
    const users = createUsers(backend);
    const codes = createCodes(db, secrets, now);
    const passwords = createPasswords(passwordCost);
    // Counts by identifier, not by account, so unknown identifiers are limited in the same way.
    const wrongPasswords = createLimiter(MAX_WRONG_PASSWORDS, WRONG_PASSWORD_WINDOW, now, tooManyPasswords);
    ownProfile(backend, users);
    uiSettings(backend);

    api.post(AUTH.LOGIN, async (c) => {
      const { username, password, remember_me } = await readBody(c, requests.login);
      const user = await findByPassword(username, password);
      // An unknown account and a wrong password give the same failure.
      if (!user) throw accountFailure("INVALID_CREDENTIALS");
      return answer<typeof AUTH.LOGIN>(c, signIn(user, remember_me));
    });

    api.post(AUTH.SEND_CODE, async (c) => {
      const { username, code_type, challenge_key } = await readBody(c, requests.sendCode);
      // Checked before a code is created, so a refused request neither replaces a code nor uses up
      // the hourly limit.
      if (code_type === "register" && users.findByIdentifier(username))
        throw accountFailure("ACCOUNT_EXISTS");
      announce(backend, c, code_type, codes.create(code_type, username, challenge_key));
      return answer<typeof AUTH.SEND_CODE>(c, { message: localized(c, CODE_PLACES).place });
    });

    // a code proves the address as well as registering would, so it also opens a new account
    api.post(AUTH.LOGIN_WITH_CODE, async (c) => {
      const request = await readBody(c, requests.codeLogin);
      const { username, remember_me } = request;
      // Stays outside the transaction: a wrong code raises the count of tries and then throws, and
      // a rollback would undo that count.
      codes.check("login", username, request.verification_code, request.challenge_key);
      // Spending the code and opening the account or session succeed or fail together, so a
      // failure in between doesn't cost the person the code.
      const result = db.transaction((): LoginResult => {
        codes.spend("login", username, request.challenge_key);
        const known = users.findByIdentifier(username);
        if (known) return signIn(known, remember_me);
        return { ...signIn(register(c, username), remember_me), is_new_account: true };
      });
      return answer<typeof AUTH.LOGIN_WITH_CODE>(c, result);
    });

    api.post(AUTH.REGISTER, async (c) => {
      const request = await readBody(c, requests.register);
      const username = "email" in request ? request.email : request.phone;
      if (!isAcceptablePassword(request.password)) throw accountFailure("WEAK_PASSWORD");
      // Has to come before the code check, which would refuse the spent code of a repeated
      // request.
      const registered = await findRepeated("register", username, request.password);
      if (registered) return answer<typeof AUTH.REGISTER>(c, signIn(registered, true));

      codes.check("register", username, request.verification_code);
      // Hashing is slow and asynchronous, so it is done before the transaction. If two requests
      // with the same code get this far, the second fails at codes.spend, because a spent code
      // without a challenge is refused.
      const passwordHash = await passwords.hash(request.password);
      const result = db.transaction(() => {
        codes.spend("register", username);
        return signIn(register(c, username, passwordHash), true);
      });
      return answer<typeof AUTH.REGISTER>(c, result);
    });

    // the answer is the same whether or not there is such an account
    api.post(AUTH.FORGOT_PASSWORD, async (c) => {
      const { username } = await readBody(c, requests.forgot);
      // Created before the account is looked up, so the resend delay and hourly limit apply
      // equally to unknown identifiers. Without an account the code is simply not announced.
      const created = codes.create("reset", username);
      if (users.findByIdentifier(username)) announce(backend, c, "reset", created);
      return answer<typeof AUTH.FORGOT_PASSWORD>(c, { message: localized(c, CODE_PLACES).placeIfKnown });
    });

    api.post(AUTH.RESET_PASSWORD, async (c) => {
      const request = await readBody(c, requests.reset);
      if (!isAcceptablePassword(request.new_password)) throw accountFailure("WEAK_PASSWORD");
      const { username, new_password } = request;
      const changed = await findRepeated("reset", username, new_password);
      if (changed) return answer<typeof AUTH.RESET_PASSWORD>(c, signIn(changed, false));

      codes.check("reset", username, request.verification_code);
      const user = users.findByIdentifier(username);
      // Answers as for a wrong code, so as not to reveal that there is no account.
      if (!user) throw accountFailure("INVALID_CODE");
      const passwordHash = await passwords.hash(new_password);
      // The order matters: revokeAll has to run before signIn, or it would end the session that is
      // being opened here as well.
      const result = db.transaction(() => {
        codes.spend("reset", username);
        users.setPassword(user.id, passwordHash);
        // whoever knew the old password is out
        sessions.revokeAll(user.id);
        return signIn(user, false);
      });
      // Earlier wrong guesses no longer count, so the new password works at once. This happens
      // only after the transaction has succeeded.
      wrongPasswords.clear(username);
      return answer<typeof AUTH.RESET_PASSWORD>(c, result);
    });

    api.post(AUTH.REFRESH, async (c) => {
      const { refresh_token } = await readBody(c, requests.refresh);
      // Splits off the user's id, which is needed for the lookup but isn't part of the answer.
      const { userId, ...tokens } = sessions.refresh(refresh_token);
      return answer<typeof AUTH.REFRESH>(c, {
        ...tokens,
        user: accountUserOf(users.get(userId)),
      } satisfies LoginResult);
    });

    api.post(AUTH.LOGOUT, (c) => {
      sessions.signOut(c.req);
      return answer<typeof AUTH.LOGOUT>(c);
    });

    async function findByPassword(username: string, password: string): Promise<UserRow | undefined> {
      // Takes a try before the slow comparison, so parallel guesses can't slip past the limit; a
      // success clears the count. The comparison also runs when no account was found, to take
      // equally long.
      wrongPasswords.take(username);
      const user = users.findByIdentifier(username);
      // the forms leave out the spaces of a new password, and whoever chose it still types them
      if (!(await passwords.matches(password.replace(/\s/g, ""), user?.password_hash))) return undefined;
      wrongPasswords.clear(username);
      return user;
    }

    /**
     * The answer to the first try may have got lost: its code is spent, and the account has the password that comes
     * with the second.
     */
    async function findRepeated(purpose: CodePurpose, username: string, password: string) {
      // A code that is still waiting means that this is the first try. Otherwise the password is
      // compared, which uses up one of its limited tries and can therefore fail with
      // TOO_MANY_PASSWORDS.
      return codes.isWaiting(purpose, username) ? undefined : findByPassword(username, password);
    }

    function signIn(user: UserRow, remember: boolean): LoginResult {
      return { ...sessions.open(user.id, { remember }), user: accountUserOf(user) };
    }

    function register(c: Context, username: string, passwordHash?: string): UserRow {
      const person = localized(c, NEW_PERSON);
      return users.create({
        identifier: username,
        nickname: isEmail(username) ? username.split("@")[0]!.slice(0, 50) : person + username.slice(-4),
        organizationName: localized(c, PERSONAL_ORGANIZATION),
        passwordHash,
      });
    }
  };
}

/**
 * Rounds up, so that nobody is told to come back too early: 61 seconds become 2 minutes.
 */
const tooManyPasswords = (seconds: number) =>
  accountFailure("TOO_MANY_PASSWORDS", {
    retryAfterSeconds: seconds,
    values: { minutes: Math.ceil((seconds * SECOND) / MINUTE) },
  });

/**
 * Sends the notice to the host named in the request's header, with the code both in the text and
 * as a field of its own.
 */
function announce({ notices }: Backend, c: Context, purpose: CodePurpose, code: string) {
  const { title, purposes, body } = localized(c, CODE_MESSAGES);
  notices.send(c.req.header(HOST_HEADER), {
    title,
    body: body(purposes[purpose], code, CODE_LIFE_MINUTES),
    code,
  });
}
