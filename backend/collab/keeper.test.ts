import { Document } from "@hocuspocus/server";
import { expect, it, vi } from "vitest";
import { Doc, applyUpdate } from "yjs";
import { createKeeper } from "./keeper.ts";

it("makes up for edits that could not be stored", () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  let isDiskFull = false;
  let stored = new Array<Uint8Array>();
  const write = (pieces: Uint8Array[]) => {
    if (isDiskFull) throw new Error("disk full");
    stored = pieces;
  };
  const reports = { onBehind: vi.fn(), onCaughtUp: vi.fn(), onTooLarge: vi.fn() };
  const keeper = createKeeper(
    {
      load: () => undefined,
      sizeOf: () => 0,
      append: (_name, edit) => write([...stored, edit]),
      replace: (_name, state) => write([state]),
    },
    reports,
  );
  const document = new Document("notes");
  keeper.follow(document);
  const type = (text: string) => document.getText("body").insert(0, text);

  type("c");
  isDiskFull = true;
  type("b");
  keeper.store(document);
  keeper.catchUp();
  expect(reports.onBehind).toHaveBeenCalledExactlyOnceWith(document);
  isDiskFull = false;
  type("a"); // must not be stored without the one before it
  keeper.catchUp();
  expect(reports.onCaughtUp).toHaveBeenCalledExactlyOnceWith(document);

  const restored = new Doc();
  for (const piece of stored) applyUpdate(restored, piece);
  expect(restored.getText("body").toString()).toBe("abc");
  document.destroy();
});
