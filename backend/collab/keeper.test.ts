import { Document } from "@hocuspocus/server";
import { beforeEach, expect, it, vi } from "vitest";
import { Doc, applyUpdate } from "yjs";
import { createKeeper } from "./keeper.ts";
import { COMPACT_AFTER_EDITS } from "./limits.ts";

let isDiskFull: boolean;
let stored: Uint8Array[];
const attendant = { edited: vi.fn(), stored: vi.fn() };
const reports = { onBehind: vi.fn(), onCaughtUp: vi.fn(), onTooLarge: vi.fn() };
beforeEach(() => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  vi.clearAllMocks();
  isDiskFull = false;
  stored = [];
});

/** An open document, stored in `stored`. */
function open() {
  const write = (pieces: Uint8Array[], alongside: () => void) => {
    if (isDiskFull) throw new Error("disk full");
    alongside();
    stored = pieces;
  };
  const keeper = createKeeper(
    {
      load: () => undefined,
      sizeOf: () => 0,
      editsOf: () => ({ count: 0, size: 0 }),
      append: (_name, edit, alongside) => write([...stored, edit], alongside),
      replace: (_name, state, alongside) => write([state], alongside),
      remove: () => undefined,
    },
    () => attendant,
    reports,
  );
  const document = new Document("notes");
  keeper.follow(document);
  return { keeper, document, type: (text: string) => document.getText("body").insert(0, text) };
}

function storedText() {
  const restored = new Doc();
  for (const piece of stored) applyUpdate(restored, piece);
  return restored.getText("body").toString();
}

it("makes up for edits that could not be stored, and tells of each when it is", () => {
  const { keeper, document, type } = open();
  type("c");
  isDiskFull = true;
  type("b");
  keeper.pause(document);
  keeper.catchUp();
  expect(reports.onBehind).toHaveBeenCalledExactlyOnceWith(document);
  isDiskFull = false;
  type("a"); // must not be stored without the one before it
  expect(attendant.edited).toHaveBeenCalledTimes(1);
  keeper.catchUp();
  expect(reports.onCaughtUp).toHaveBeenCalledExactlyOnceWith(document);
  expect(attendant.edited).toHaveBeenCalledTimes(3);
  expect(storedText()).toBe("abc");
  keeper.pause(document);
  expect(attendant.stored).toHaveBeenCalledOnce();
});

it("stores nothing that the document's own area could not follow, until it can", () => {
  const { keeper, type } = open();
  attendant.edited.mockImplementationOnce(() => {
    throw new Error("no such row");
  });
  type("a");
  expect(reports.onBehind).toHaveBeenCalledOnce();
  expect(storedText()).toBe("");
  keeper.catchUp();
  expect(storedText()).toBe("a");
});

it("writes the whole document anew only after many edits, and when everybody has left", () => {
  const { keeper, document, type } = open();
  for (let edit = 1; edit < COMPACT_AFTER_EDITS; edit++) type("x");
  keeper.pause(document);
  expect(stored).toHaveLength(COMPACT_AFTER_EDITS - 1);
  type("x");
  keeper.pause(document);
  expect(stored).toHaveLength(1);

  for (const text of ["y", "z"]) type(text);
  keeper.pause(document);
  expect(stored).toHaveLength(3);
  keeper.settle(document);
  expect(stored).toHaveLength(1);
  // somebody came back at this very moment
  type("a");
  expect(storedText()).toBe(`azy${"x".repeat(COMPACT_AFTER_EDITS)}`);
});
