/*
 * Tries `barrierIn` with one set of signs and one text per row. A row names only the signs that
 * differ from an ordinary page, and the outcome often hangs on the text's length as much as on the
 * signs.
 */
import { expect, it } from "vitest";
import { barrierIn, type PageSigns } from "./barrier.ts";

const ARTICLE = "words ".repeat(1_000);
/**
 * 1,200 letters: too many for a short page, which ends at 600, but under the 3,000 below which a
 * paid text counts as a paywall.
 */
const TEASER = "words ".repeat(200);

it.each<[what: string, signs: Partial<PageSigns>, markdown: string, barrier: string | undefined]>([
  ["an article", {}, ARTICLE, undefined],
  ["a short page", {}, "Hello", undefined],
  ["a form to sign in", { hasPassword: true }, "Sign in", "login_wall"],
  ["an article with a form to sign in beside it", { hasPassword: true }, ARTICLE, undefined],
  ["a page for members", { status: 401 }, ARTICLE, "login_wall"],
  ["a check for people", { hasCaptcha: true, status: 403 }, "One moment", "captcha"],
  ["a short page that watches its visitors", { hasCaptcha: true }, "Hello", undefined],
  ["an article whose comments are checked", { hasCaptcha: true }, ARTICLE, undefined],
  ["the beginning of a paid article", { isPaid: true }, TEASER, "paywall"],
  ["a paid article that is whole", { isPaid: true }, ARTICLE, undefined],
  ["a page that isn't there", { status: 404 }, "Not found", undefined],
])("%s", (_what, signs, markdown, barrier) => {
  const none = { status: 200, hasPassword: false, hasCaptcha: false, isPaid: false };
  expect(barrierIn({ ...none, ...signs }, markdown)).toBe(barrier);
});
