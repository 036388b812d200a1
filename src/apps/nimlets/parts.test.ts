/*
 * Checks that a word sent before a background joins is kept and handed over on joining.
 */
import { expect, it } from "vitest";
import type { InstalledNimlet } from "#protocol/api/nimlet.ts";
import { addPart, sendToOthers } from "./parts.ts";

it("a background hears what its Nimlet's script in a web page said before it began, once", () => {
  const nimlet = { background_script: "work()" } as InstalledNimlet["nimlet"];
  sendToOthers({ id: "prices", nimlet }, "Bread 3 €");
  const heard = new Array<unknown>();
  const part = { instanceId: "prices", isBackground: true, tell: (word: unknown) => void heard.push(word) };
  const end = addPart(part);
  sendToOthers({ id: "prices", nimlet }, "Milk 1 €");
  // Joining again replays nothing: the first addPart emptied the store, and "Milk 1 €" went
  // straight to the part.
  end();
  addPart(part);
  expect(heard).toEqual([{ message: "Bread 3 €" }, { message: "Milk 1 €" }]);
});
