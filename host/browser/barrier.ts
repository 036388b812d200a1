import type { AccessBarrierKind } from "#protocol/agent/interactions.ts";

/** What tells that a page keeps out whoever it doesn't know. */
export interface PageSigns {
  /** The status of the answer that brought the page. */
  status: number;
  hasPassword: boolean;
  hasCaptcha: boolean;
  /** Whether the page says of itself that its text costs something. */
  isPaid: boolean;
}

/** Shorter ones hold little but the door itself; the first lines of an article are often free. */
const FEW_LETTERS = 600;
const TEASER_LETTERS = 3_000;

/** How a page keeps people out; nothing for one that can be read. */
export function barrierIn(
  { status, hasPassword, hasCaptcha, isPaid }: PageSigns,
  markdown: string,
): AccessBarrierKind | undefined {
  const isShort = markdown.length < FEW_LETTERS;
  // many sites watch their visitors with the same scripts, and let them in
  if (hasCaptcha && isShort && status >= 400) return "captcha";
  if (status === 402 || (isPaid && markdown.length < TEASER_LETTERS)) return "paywall";
  return status === 401 || (hasPassword && isShort) ? "login_wall" : undefined;
}

/** Reads a page's signs, from within the page itself. */
export function readPageSigns(): Omit<PageSigns, "status"> {
  const frames = [...document.querySelectorAll("iframe, script[src]")].map(
    (each) => (each as HTMLIFrameElement).src,
  );
  const facts = [...document.querySelectorAll("script[type='application/ld+json']")];
  return {
    hasPassword: document.querySelector("input[type=password]") !== null,
    hasCaptcha: frames.some((address) => /captcha|challenges\.cloudflare|challenge-platform/i.test(address)),
    isPaid: facts.some(({ textContent }) => /"isAccessibleForFree"\s*:\s*"?false/i.test(textContent ?? "")),
  };
}
