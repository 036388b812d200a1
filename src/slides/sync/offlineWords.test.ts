/*
 * Plays two people who write into the same text element, by passing whole Yjs states between two
 * documents in one process. A text that loses to a concurrent one has to reach the callback, and
 * one that is overwritten by somebody who had already received it must not.
 */
import { expect, test } from "vitest";
import { applyUpdate, Doc, encodeStateAsUpdate } from "yjs";
import { editSlideDocument, readPages } from "#protocol/slides/document.ts";
import type { SlidePage } from "#protocol/slides/model.ts";
import { watchReplacedWords } from "./offlineWords.ts";

const page = (content: string) => ({ id: "p", elements: [{ id: "e", type: "text", content }] }) as never;
const send = (from: Doc, to: Doc) => applyUpdate(to, encodeStateAsUpdate(from));
const write = (document: Doc, content: string) =>
  editSlideDocument(document).updateElement("p", "e", { content });

test("words that gave way to those of somebody who was away are told once, and those that were changed aren't", () => {
  const [here, away] = [new Doc(), new Doc()];
  // of two who write at once, the words of the higher number stay
  [here.clientID, away.clientID] = [1, 2];
  const told: SlidePage[] = [];
  editSlideDocument(here).addPage(page("Plan"), null);
  watchReplacedWords(here, (pages) => told.push(...pages));
  // Both need the same element first, or their later edits would not meet in one field.
  send(here, away);
  write(here, "Plan for May");
  write(away, "Plan for");
  write(away, "Plan for June");
  // Neither had seen the other's text, so client 2 wins over client 1 and "Plan for May" gives
  // way.
  send(away, here);
  expect(readPages(here)).toEqual([page("Plan for June")]);
  expect(told).toEqual([page("Plan for May")]);

  write(here, "Plan for July");
  // This time the other side has July before it writes August, so nothing new is told.
  send(here, away);
  write(away, "Plan for August");
  send(away, here);
  expect(readPages(here)).toEqual([page("Plan for August")]);
  expect(told).toHaveLength(1);
});
