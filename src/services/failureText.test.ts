import { expect, test } from "vitest";
import { ApiError } from "./api.ts";
import { errorToastDedupeKey, failureText, inWords } from "./failureText.ts";
import i18n, { loadTexts } from "./i18n.ts";
import { UploadTimeoutError } from "./upload/errors.ts";

test.each([
  ["TOO_MANY_PASSWORDS", 880, "Zu viele falsche Passwörter. Versuchen Sie es in 15 Minuten erneut, oder"],
  ["TOO_MANY_ATTEMPTS", undefined, "Fordern Sie einen neuen an."],
  ["RATE_LIMITED", 45, "in 45 Sekunden"],
  ["RATE_LIMITED", undefined, "Bitte warten Sie einen Moment."],
  ["TABLE_FULL", undefined, "höchstens 7 Datensätze"],
  ["UNHEARD_OF", undefined, "The server's words"],
])("a refusal by %s with a wait of %s says what helps", async (code, retryAfter, words) => {
  await i18n.changeLanguage("de-DE");
  await loadTexts(["common"]);
  const refusal = new ApiError("The server's words", 429, { code, values: { limit: 7 } }, retryAfter);
  expect(failureText(refusal, "It didn't work")).toContain(words);
});

test.each([
  ["EROFS", /Prüfen Sie die Rechte(?!.*req)/],
  ["ENOSPC", /Die Festplatte ist voll(?!.*req)/],
  ["UNHEARD_OF", /^It didn't work \(req: 89abcd\)$/],
])("a failure of this computer by %s is explained, or leads to the log", async (code, words) => {
  await i18n.changeLanguage("de-DE");
  await loadTexts(["common"]);
  const more = { code, ipc_channel: "files", trace_id: "0123456789abcd" };
  const failure = Object.assign(new Error("EROFS: open '/home/ada/x'"), more);
  expect(failureText(failure, "It didn't work")).toMatch(words);
});

test("a transfer that failed says itself why", () =>
  expect(failureText(new UploadTimeoutError("Too slow."), "It didn't work")).toBe("Too slow."));

test.each([
  [{ code: "A", message: "b", ipc_channel: "c", trace_id: "t" }, "trace:t"],
  [{ code: "A", message: "b", ipc_channel: "c" }, "code:A:b"],
  [new TypeError("x"), "err:TypeError:x"],
  ["gone", "unknown:gone"],
])("the failure %j is told once, by its key", (error, key) => expect(errorToastDedupeKey(error)).toBe(key));

test("a reason that was put into words once is passed on by whoever hears of it later", async () => {
  const refused = inWords(Promise.reject(new ApiError("This name is taken", 409, { code: "TAKEN" })), "No");
  const later = await refused.catch((error: unknown) => failureText(error, "It didn't work"));
  expect(later).toBe("This name is taken");
});
