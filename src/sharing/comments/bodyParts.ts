import { webAddressAt } from "#protocol/webAddress.ts";
import type { MentionCandidate } from "../mentionCandidate.ts";

export type BodyPart = { text: string; address?: string; candidate?: MentionCandidate };

/**
 * A comment's words, the web addresses and the people in it. Of two people with one name `mentionedIds`, which stand
 * in the order of the text, tell who is meant.
 */
export function bodyParts(
  body: string,
  candidates: readonly MentionCandidate[],
  mentionedIds: readonly string[] = [],
): BodyPart[] {
  const parts: BodyPart[] = [];
  const expected = [...mentionedIds];
  let rest = 0;
  for (const { index } of body.matchAll(/@|https?:\/\//g)) {
    // within an address that has been found
    if (index < rest) continue;
    const part =
      body[index] === "@" ? mentionAt(body, index, candidates, expected[0]) : addressAt(body, index);
    if (!part) continue;
    if (part.candidate && part.candidate.userId === expected[0]) expected.shift();
    if (index > rest) parts.push({ text: body.slice(rest, index) });
    parts.push(part);
    rest = index + part.text.length;
  }
  if (rest < body.length) parts.push({ text: body.slice(rest) });
  return parts;
}

function addressAt(body: string, place: number): BodyPart | null {
  const address = webAddressAt(body, place);
  return address ? { text: address, address } : null;
}

function mentionAt(
  body: string,
  place: number,
  candidates: readonly MentionCandidate[],
  expectedId: string | undefined,
): BodyPart | null {
  // ada@example.com
  if (/[\w.+-]/.test(body[place - 1] ?? "")) return null;
  const found = candidates
    .flatMap((candidate) => {
      const name = [candidate.displayName, candidate.accountName].find(
        (one) => one && body.startsWith(one, place + 1) && endsAt(body, place + 1 + one.length),
      );
      return name ? [{ name, candidate }] : [];
    })
    // "Ann Lee" before "Ann", and whoever is meant before all others
    .sort((one, other) => other.name.length - one.name.length);
  const { name, candidate } = found.find((one) => one.candidate.userId === expectedId) ?? found[0] ?? {};
  return candidate ? { text: `@${name}`, candidate } : null;
}

/** "@Ann" doesn't stand in "@Anna". Chinese names have no blank behind them. */
const endsAt = (body: string, place: number) =>
  !/^[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\d]{2}/u.test(body.slice(place - 1, place + 1));
