/*
 * Checks sessions, verification codes, accounts and the limits on other callers by sending HTTP
 * requests to a running backend and looking at the status, error code and data that come back. One
 * backend is started before the tests and serves all of them, so accounts, limits and the clock
 * carry over from one test to the next. The tests therefore use freshly signed-up people or
 * identifiers of their own. Time passes through backend.skip, and codes are read from the notices
 * that the backend sends.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { AUTH, type AccountUser, type LoginResult, type UiSettings } from "#protocol/api/auth.ts";
import { HOST_HEADER, LOCAL_NOTICES } from "#protocol/api/notice.ts";
import { SYSTEM } from "#protocol/api/system.ts";
import { PAGES_HOST_FILE } from "#protocol/settings.ts";
import { DAY, HOUR, MINUTE, SECOND } from "../core/time.ts";
import { startTestBackend, type TestBackend } from "../testing.ts";

let backend: TestBackend;
// The void drops the backend from the hook's result, because vitest takes a function returned here
// as a teardown.
beforeAll(async () => void (backend = await startTestBackend()));
afterAll(() => backend.close());

/**
 * Sends no access token: the refresh token in the body is the only proof of the session. Refusals
 * come back as a status and code, not as an exception, so tests can compare them.
 */
const refresh = (refresh_token: string) =>
  backend.request<LoginResult>("POST", AUTH.REFRESH, { body: { refresh_token } });
const profile = (token: string) => backend.request<AccountUser>("GET", AUTH.PROFILE, { token });
const login = (username: string, password: string, remember_me = false) =>
  backend.request<LoginResult>("POST", AUTH.LOGIN, { body: { username, password, remember_me } });

describe("sessions", () => {
  it("outlast a lost answer, however long the network is away, but not a copy of a token", async () => {
    const ada = await backend.signUp();
    const lost = await refresh(ada.refresh_token);
    // The first answer counts as lost, so the client still holds its old token two hours later.
    // That token is accepted again because nobody has used its successor.
    backend.skip(2 * HOUR);
    const renewed = await refresh(ada.refresh_token);
    expect([lost.status, renewed.status]).toEqual([200, 200]);
    // Using the renewed token settles which line of tokens goes on; the one in the lost answer is
    // now a leftover copy.
    const next = await refresh(renewed.data!.refresh_token);
    expect((await profile(next.data!.access_token)).data?.id).toBe(ada.id);

    // whoever comes with a token that others have gone on from ends the session for everybody
    expect(await refresh(lost.data!.refresh_token)).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" });
    // The rightful holder is signed out as well, since the backend can't tell which of the two is
    // the copy. Even the access token that worked a moment ago stops.
    expect((await refresh(next.data!.refresh_token)).status).toBe(401);
    expect(await profile(next.data!.access_token)).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" });
  });

  it("end when a refresh token comes again after its successor was used", async () => {
    const ada = await backend.signUp();
    const first = await refresh(ada.refresh_token);
    // Using the successor proves that the first answer arrived, so the original token has no
    // honest reason to come again.
    await refresh(first.data!.refresh_token);
    expect(await refresh(ada.refresh_token)).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" });
  });

  it("last a day, or a month from the last use when remembered", async () => {
    const { phone, password } = await backend.signUp();
    const short = await login(phone, password, false);
    const long = await login(phone, password, true);
    // Long enough for the access token to run out, while the session itself could still be
    // refreshed.
    backend.skip(31 * MINUTE);
    expect(await profile(short.data!.access_token)).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" });
    // Now 25 hours and 31 minutes after the sign-in: past the day of the short session, well
    // within the month of the remembered one.
    backend.skip(25 * HOUR);
    expect(await refresh(short.data!.refresh_token)).toMatchObject({ status: 401, code: "TOKEN_EXPIRED" });
    const renewed = await refresh(long.data!.refresh_token);
    // That makes more than 30 days since the sign-in but only 29 since the last refresh, so a
    // month of 30 days counted from the sign-in would be over here.
    backend.skip(29 * DAY);
    expect((await refresh(renewed.data!.refresh_token)).status).toBe(200);
  });

  it("end by signing out, even with an access token that has run out", async () => {
    const ada = await backend.signUp();
    // The access token has run out by now, yet it must still be good enough to name the session
    // that ends. The refresh below then reports SESSION_REVOKED and not TOKEN_EXPIRED.
    backend.skip(HOUR);
    await backend.request("POST", AUTH.LOGOUT, { token: ada.token });
    expect(await refresh(ada.refresh_token)).toMatchObject({ status: 401, code: "SESSION_REVOKED" });
  });

  it("refuse tokens that were tampered with", async () => {
    const [ada, eve] = [await backend.signUp(), await backend.signUp()];
    const [header, , signature] = eve.token.split(".");
    // Ada's payload between Eve's header and signature: well formed, but the signature was made
    // over another payload.
    const forged = [header, ada.token.split(".")[1], signature].join(".");
    for (const token of [forged, "a.b.c", "nonsense"]) expect((await profile(token)).status).toBe(401);
  });
});

describe("verification codes", () => {
  const sendLoginCode = (username: string, challenge_key: string) =>
    backend.codeAfter(
      backend.request("POST", AUTH.SEND_CODE, { body: { username, code_type: "login", challenge_key } }),
    );
  const loginWithCode = (username: string, verification_code: string, challenge_key: string) =>
    backend.request<LoginResult>("POST", AUTH.LOGIN_WITH_CODE, {
      body: { username, verification_code, challenge_key, remember_me: false },
    });
  // Gives a wrong code that still has six digits. Anything else would fail the request's schema
  // and not count as a try.
  const other = (code: string) => (code === "000000" ? "000001" : "000000");

  it("open an account for a new address, once, and only together with their challenge", async () => {
    // Asked for in mixed case and used in lower case below: the identifier is lowercased before
    // the code is bound to it, so both mean the same address.
    const code = await sendLoginCode("Grace@Example.com", "mine");
    // The challenge is part of the signed text, so the right digits with another challenge fail
    // just like wrong digits, and use up one try.
    expect((await loginWithCode("grace@example.com", code, "another")).code).toBe("INVALID_CODE");
    const signedIn = await loginWithCode("grace@example.com", code, "mine");
    expect(signedIn.data?.user).toMatchObject({ email: "grace@example.com", nickname: "grace" });
    expect(signedIn.data?.is_new_account).toBe(true);

    // the same window again, whose answer got lost
    expect((await loginWithCode("grace@example.com", code, "mine")).status).toBe(200);
    // Within the minute a spent code is still looked at, but the other challenge doesn't match its
    // hash.
    expect((await loginWithCode("grace@example.com", code, "another")).code).toBe("INVALID_CODE");
    // The end of the minute is already too late, because the time is compared with <=.
    backend.skip(MINUTE);
    expect((await loginWithCode("grace@example.com", code, "mine")).code).toBe("INVALID_CODE");
  });

  it("run out after five minutes or five wrong tries", async () => {
    const late = await sendLoginCode("13900000001", "c");
    // Exactly five minutes is over as well: a code sent at 12:00:00 is refused from 12:05:00 on.
    backend.skip(5 * MINUTE);
    expect((await loginWithCode("13900000001", late, "c")).code).toBe("CODE_EXPIRED");

    // The new code replaces the expired one and starts again with no tries used.
    const code = await sendLoginCode("13900000001", "c");
    // Five wrong codes bring the count to 5. The right one is then refused before its hash is even
    // compared.
    for (let i = 0; i < 5; i++) await loginWithCode("13900000001", other(code), "c");
    expect((await loginWithCode("13900000001", code, "c")).code).toBe("TOO_MANY_ATTEMPTS");
  });

  it("can be asked for again after a minute", async () => {
    const request = { body: { username: "13900000002", code_type: "login", challenge_key: "c" } };
    await backend.codeAfter(backend.request("POST", AUTH.SEND_CODE, request));
    backend.skip(20 * SECOND);
    // Twenty of the sixty seconds are gone, so at most 40 remain. The lower bound of 30 leaves
    // room for a slow run.
    const tooEarly = await backend.request("POST", AUTH.SEND_CODE, request);
    expect(tooEarly).toMatchObject({ status: 429, code: "RATE_LIMITED" });
    expect(tooEarly.retry_after_seconds).toBeGreaterThan(30);
    expect(tooEarly.retry_after_seconds).toBeLessThanOrEqual(40);
    backend.skip(40 * SECOND);
    expect(await backend.codeAfter(backend.request("POST", AUTH.SEND_CODE, request))).toMatch(/^\d{6}$/);
  });

  it("are not held back for hours when the clock is set back", async () => {
    const { phone, password } = await backend.signUp();
    const request = { body: { username: phone, code_type: "login", challenge_key: "c" } };
    await backend.codeAfter(backend.request("POST", AUTH.SEND_CODE, request));
    // Uses up the ten password tries, so that both the resend delay and the password limit are in
    // force when the clock jumps.
    for (let i = 0; i < 10; i++) await login(phone, "Wrong-guess-1");
    // The last code now seems to have been sent eight hours ahead. The computed wait of 8 hours
    // and up to a minute exceeds the 60 seconds that are possible, so it is ignored.
    backend.skip(-8 * HOUR);
    expect(await backend.codeAfter(backend.request("POST", AUTH.SEND_CODE, request))).toMatch(/^\d{6}$/);
    expect((await login(phone, password)).status).toBe(200);
    // Puts the clock right again for the tests that follow on the same backend.
    backend.skip(8 * HOUR);
  });

  it("for a new password don't tell whether there is an account, and sign out everywhere else", async () => {
    const ada = await backend.signUp();
    const forgot = (username: string) =>
      backend.request("POST", AUTH.FORGOT_PASSWORD, { body: { username } });
    // Counting notices shows what the answer must not: nothing is sent for a number without an
    // account.
    const sent = backend.notices.length;
    const unknown = await forgot("13700000000");
    expect(backend.notices).toHaveLength(sent);

    // The promise is kept because it is needed twice, for the code in its notice and for the
    // answer that is compared below.
    const known = forgot(ada.phone);
    const verification_code = await backend.codeAfter(known);
    // Compares the whole answer, status and message included, since any difference would tell the
    // two cases apart.
    expect(await known).toEqual(unknown);

    const reset = await backend.request("POST", AUTH.RESET_PASSWORD, {
      body: { username: ada.phone, verification_code, new_password: "Battery-staple-2" },
    });
    expect(reset.status).toBe(200);
    // The token from before the reset belongs to a session that the reset has revoked.
    expect((await profile(ada.token)).code).toBe("SESSION_REVOKED");
    expect((await login(ada.phone, ada.password)).code).toBe("INVALID_CREDENTIALS");
    expect((await login(ada.phone, "Battery-staple-2")).status).toBe(200);
  });
});

describe("accounts", () => {
  it("are not opened twice for one number, in words that the registration form knows", async () => {
    const { phone } = await backend.signUp();
    const again = (language: string) =>
      backend.request("POST", AUTH.SEND_CODE, {
        body: { username: phone, code_type: "register" },
        headers: { "Accept-Language": language },
      });
    expect(await again("zh-CN")).toMatchObject({ status: 409, message: "该邮箱/手机号已被注册" });
    // A language without texts of its own falls back to English.
    expect((await again("fr-FR")).message).toMatch(/email\/phone is already registered/);
  });

  it("open although the answer to the first try was lost, and again only with their password", async () => {
    const username = "13600000001";
    const code = await backend.codeAfter(
      backend.request("POST", AUTH.SEND_CODE, { body: { username, code_type: "register" } }),
    );
    const register = (password: string) =>
      backend.request<LoginResult>("POST", AUTH.REGISTER, {
        body: { phone: username, password, verification_code: code },
      });
    const { data } = await register("Correct-horse-1");
    // The code is spent by now, so the matching password is what leads back to the same account
    // instead of a second one.
    expect((await register("Correct-horse-1")).data?.user.id).toBe(data!.user.id);
    // With another password the repeat isn't recognised. The request goes on to the code check,
    // where a spent code without a challenge is refused.
    expect((await register("Another-horse-1")).code).toBe("INVALID_CODE");

    const reset = await backend.codeAfter(
      backend.request("POST", AUTH.FORGOT_PASSWORD, { body: { username } }),
    );
    const body = { username, verification_code: reset, new_password: "Battery-staple-2" };
    await backend.request("POST", AUTH.RESET_PASSWORD, { body });
    // The same goes for a reset: the code is spent, but the account already has the new password.
    expect((await backend.request("POST", AUTH.RESET_PASSWORD, { body })).status).toBe(200);
  });

  // The password is judged before the code. No code was sent to this number, so INVALID_CODE means
  // that the password passed. "Abcdef-1" has exactly 8 characters and "Abcde-1" only 7; accented
  // letters belong to no class, which leaves the last row with two of the three it needs.
  it.each([
    ["Abcdef-1", "INVALID_CODE"],
    ["Abcde-1", "WEAK_PASSWORD"],
    ["alllowercase1", "WEAK_PASSWORD"],
    ["Has space-1", "WEAK_PASSWORD"],
    ["密码Password-1", "WEAK_PASSWORD"],
    ["éàüéàüéà-1", "WEAK_PASSWORD"],
  ])("judge the password %s as the form does", async (password, expected) => {
    const { code } = await backend.request("POST", AUTH.REGISTER, {
      body: { phone: "13600000000", password, verification_code: "123456" },
    });
    expect(code).toBe(expected);
  });

  it("open with the spaces that a form has left out of the new password", async () => {
    const { phone } = await backend.signUp(undefined, "Correct-horse-1");
    // Whitespace is taken out before comparing, so this becomes "Correct-horse-1".
    expect((await login(phone, "Correct - horse - 1")).status).toBe(200);
  });

  it("stop taking passwords after ten wrong ones", async () => {
    const { phone, password } = await backend.signUp();
    // Ten wrong passwords are still answered as wrong; the next try is refused whatever the
    // password is.
    for (let i = 0; i < 10; i++) expect((await login(phone, "Wrong-guess-1")).status).toBe(400);
    expect(await login(phone, password)).toMatchObject({ status: 429, code: "TOO_MANY_PASSWORDS" });
    backend.skip(15 * MINUTE);
    expect((await login(phone, password)).status).toBe(200);
  });

  it("give their picture a new version and keep usernames apart", async () => {
    const [ada, eve] = [await backend.signUp(), await backend.signUp()];
    const update = (token: string, body: object) =>
      backend.request<AccountUser>("PATCH", AUTH.PROFILE, { token, body });
    const changed = await update(ada.token, { username: "ada", avatar: "http://127.0.0.1:1/a.png" });
    expect(changed.data).toMatchObject({ username: "ada", avatar_version: 1, revision: 2 });
    // A change of nickname raises the revision but leaves the picture's version alone.
    expect((await update(ada.token, { nickname: "Ada" })).data).toMatchObject({
      avatar_version: 1,
      revision: 3,
    });
    // Usernames that differ only in case count as the same.
    expect((await update(eve.token, { username: "ADA" })).code).toBe("USERNAME_TAKEN");
    // The schema accepts only http and https addresses, or an empty text.
    expect((await update(eve.token, { avatar: "javascript:alert(1)" })).code).toBe("VALIDATION_ERROR");
  });
});

describe("whoever else is on this machine", () => {
  it("hears no notices without the key, nor those of another host", async () => {
    const wrong = await fetch(backend.url + LOCAL_NOTICES, {
      headers: { Authorization: "Bearer guess", [HOST_HEADER]: "test" },
    });
    expect(wrong.status).toBe(401);

    const sent = backend.notices.length;
    await backend.request("POST", AUTH.SEND_CODE, {
      body: { username: "13500000000", code_type: "login" },
      headers: { [HOST_HEADER]: "another" },
    });
    await backend.signUp(); // its notice arrives after the one for the other host would have
    expect(backend.notices).toHaveLength(sent + 1);
  });

  it("gets nothing without the host's key or a token, and so locks nobody's account", async () => {
    const { phone, password, token } = await backend.signUp();
    // Uses plain fetch, so a request carries just the headers given here and none that
    // backend.request would add.
    const ask = async (method: string, path: string, headers: Record<string, string> = {}, body?: object) => {
      const init = { method, headers, ...(body && { body: JSON.stringify(body) }) };
      return (await fetch(backend.url + path, init)).status;
    };
    const guess = { username: phone, password: "guess", remember_me: false };
    // Twelve is more than the ten wrong passwords that lock an account. They are turned away with
    // 403 before they count, which the sign-in below confirms.
    for (let tries = 0; tries < 12; tries++)
      expect(await ask("POST", `/api${AUTH.LOGIN}`, {}, guess)).toBe(403);
    const login = { body: { ...guess, password } };
    expect((await backend.request("POST", AUTH.LOGIN, login)).status).toBe(200);

    expect(await ask("POST", `/api${AUTH.SEND_CODE}`, {}, { username: phone, code_type: "login" })).toBe(403);
    expect(await ask("GET", `/api${AUTH.PROFILE}`, { Authorization: "Bearer a.b.c" })).toBe(403);
    // A valid access token is enough without the host's key, and the health check needs neither.
    expect(await ask("GET", `/api${AUTH.PROFILE}`, { Authorization: `Bearer ${token}` })).toBe(200);
    expect(await ask("GET", `/api${SYSTEM.HEALTH}`)).toBe(200);
  });

  it("reaches nothing as a page from elsewhere", async () => {
    const pagesHost = "norvane-1.localhost";
    // Written while the backend is already running, which therefore has to pick up the name
    // afterwards.
    writeFileSync(join(backend.dataDir, PAGES_HOST_FILE), pagesHost);
    // without a preflight, as any page may send it
    const send = (origin: string) =>
      fetch(`${backend.url}/api${SYSTEM.HEALTH}`, { headers: { Origin: origin } });
    // The allowed origin is echoed exactly, for the pages host as well as for the backend's own
    // address.
    for (const origin of [`http://${pagesHost}:27800`, backend.url])
      expect((await send(origin)).headers.get("Access-Control-Allow-Origin")).toBe(origin);
    // Near misses: another port, no port, a subdomain of the pages host, a foreign site, and the
    // "null" that browsers send for opaque origins.
    for (const origin of [
      "http://127.0.0.1:1",
      "http://localhost",
      `http://x.${pagesHost}`,
      "http://a.com",
      "null",
    ])
      expect((await send(origin)).status).toBe(403);
  });
});

it("keep the later of two choices for the windows, even when a clock runs ahead", async () => {
  // In milliseconds this lies in the year 2255, far ahead of the backend's clock.
  const AHEAD = 9_000_000_000_000;
  const { token } = await backend.signUp();
  // Returns the value that the backend holds after saving, which is the older choice when the new
  // one loses.
  const save = async (value: string, updatedAt: number) => {
    const body = { settings: { theme: { value, updatedAt } } };
    const { data } = await backend.request<UiSettings>("PUT", AUTH.SAVE_UI_SETTINGS, { token, body });
    return data!.settings["theme"]!.value;
  };
  expect(await save("dark", 20)).toBe("dark");
  // Stamp 10 is older than the saved 20, so "dark" stays.
  expect(await save("light", 10)).toBe("dark");
  expect(await save("light", AHEAD)).toBe("light");
  // Both stamps are equally far ahead, yet the later save wins, so a fast clock can't pin its
  // choice.
  backend.skip(SECOND);
  expect(await save("system", AHEAD)).toBe("system");
  const { token: other } = await backend.signUp();
  // Settings belong to one account: another person starts with none.
  expect((await backend.request("GET", AUTH.UI_SETTINGS, { token: other })).data).toEqual({ settings: {} });
});
