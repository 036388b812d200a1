/*
 * Checks how a comment's text is cut into plain words, links and mentions. A helper writes the
 * parts back as one marked string, so each case compares a whole body at once.
 */
import { expect, test } from "vitest";
import { bodyParts } from "./bodyParts.ts";

/**
 * The names overlap on purpose: "Ann" begins "Ann Lee", and two people are called just "Ann".
 */
const ann = { userId: "1", displayName: "Ann" };
const annLee = { userId: "2", displayName: "Ann Lee", accountName: "lee" };
const otherAnn = { userId: "3", displayName: "Ann" };
const zhang = { userId: "4", displayName: "张三" };
const everybody = [ann, annLee, otherAnn, zhang];

/** "[Ann:1]" for a mention, "<address>" for a link. */
const shown = (body: string, mentioned?: string[]) =>
  bodyParts(body, everybody, mentioned)
    .map(({ text, address, candidate }) => {
      if (candidate) return `[${text}:${candidate.userId}]`;
      return address ? `<${text}>` : text;
    })
    .join("");

test.each([
  ["Ask @Ann Lee, then @Ann.", "Ask [@Ann Lee:2], then [@Ann:1]."],
  ["请@张三看一下", "请[@张三:4]看一下"],
  ["@lee knows, @Anna and @nobody don't", "[@lee:2] knows, @Anna and @nobody don't"],
  ["Write to x@Ann", "Write to x@Ann"],
  ["See https://example.org/@Ann/notes, please", "See <https://example.org/@Ann/notes>, please"],
  ["(https://example.org/a)。", "(<https://example.org/a>)。"],
  ["", ""],
])("%j", (body, parts) => expect(shown(body)).toBe(parts));

test("of two with one name, the one whom its author has chosen is meant", () => {
  expect(shown("@Ann and @Ann", ["3", "1"])).toBe("[@Ann:3] and [@Ann:1]");
});
