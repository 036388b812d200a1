import { expect, test, vi } from "vitest";
import { createStore } from "zustand";
import { apiService } from "#src/services/api.ts";
import { describeOpenPanes } from "#src/services/paneRuntime.ts";
import { buildDocRuntimeMetrics, documentRuntimeMonitor } from "./documentRuntime.ts";
import { INITIAL_STATE, type SaveState } from "../session/state.ts";
import { countDocumentWords } from "./words.ts";
import { coverFields, coverPlaceOf } from "./coverStyle.ts";
import { exportDocument } from "./exportDocument.ts";

/**
 * Mocks are moved above the imports, so the function that the factory uses has to be hoisted with
 * them. The status "fallback" carries no path and leads the export through its branch for browser
 * downloads.
 */
const saved = vi.hoisted(() => vi.fn(async () => ({ status: "fallback" })));
vi.mock("#src/services/saveBlob.ts", () => ({ saveBlobWithDialog: saved }));

/**
 * Prepares an export without starting it. settles decides whether waiting for the save succeeds,
 * and goesOn is the person's answer if asked.
 */
function exporting(saveState: SaveState, { settles = true, filename = "", goesOn = true } = {}) {
  vi.spyOn(apiService, "call").mockResolvedValue({ content: "# Hi", mime_type: "", filename });
  const document = { title: "Letter" } as never;
  const settled = vi.fn(() => (settles ? Promise.resolve() : Promise.reject(new Error("late"))));
  const store = createStore(() => ({ ...INITIAL_STATE, document, saveState }));
  const ask = vi.fn(async () => goesOn);
  const run = () => exportDocument("markdown", { session: { documentId: "d", store, settled }, ask });
  return { run, ask, settled };
}

// An empty file name from the server falls back to the title and gets the ending; a name that
// already ends in .MD isn't given a second one.
test.for([
  { filename: "", name: "Letter.md" },
  { filename: "Notes.MD", name: "Notes.MD" },
])("an exported file is called $name", async ({ filename, name }) => {
  await exporting("saved", { filename }).run();
  expect(saved).toHaveBeenCalledWith(expect.any(Blob), name);
});

test("a document that isn't stored yet is exported once it is, or when the person accepts what it lacks", async () => {
  // The naming tests above have called the same mock, and the counts below start from 0.
  saved.mockClear();
  const stored = exporting("dirty");
  await stored.run();
  expect(stored.ask).not.toHaveBeenCalled();
  expect(saved).toHaveBeenCalledTimes(1);

  // Both ways to the question: a save that doesn't finish in time, and one that had already
  // failed, where settling would succeed but isn't waited for.
  for (const [saveState, settles] of [
    ["dirty", false],
    ["error", true],
  ] as const) {
    const refused = exporting(saveState, { settles, goesOn: false });
    await refused.run();
    expect(refused.ask).toHaveBeenCalledOnce();
  }
  // Still the one call from the stored document: neither refused export got as far as the dialog.
  expect(saved).toHaveBeenCalledTimes(1);
});

test("the part of a cover that shows is kept beside what else a document has", () => {
  const place = { positionX: 0.2, positionY: 0.9, scale: 1.5 };
  const fields = coverFields(place, { colour: "red" });
  expect(fields.properties).toMatchObject({ colour: "red" });
  expect(coverPlaceOf(fields)).toEqual(place);
  // Unusable values don't get through: a position that isn't a number becomes the middle, 0.5, and
  // a scale of 90 is cut to 3.
  expect(coverPlaceOf({ cover_position: Number.NaN, properties: { cover_scale: 90 } })).toEqual({
    positionX: 0.5,
    positionY: 0.5,
    scale: 3,
  });
});

// Chinese characters count one by one, other words as a whole: 3 characters, the number, 3 more
// characters and 3 English words make 10. The apostrophe doesn't split a word.
test.for([
  ["Two visitors in three, don’t they?", 6],
  ["我们有 3 艘新船 and a boat", 10],
  ["", 0],
] as const)("%s: %i words", ([text, count]) => expect(countDocumentWords(text)).toBe(count));

test("of several open documents the monitor hears about the one at which the person is", () => {
  const state = { ...INITIAL_STATE, saveState: "error" as const, saveMessage: " ", version: 3 };
  // A spy, to show when the text is really worked out.
  const draft = vi.fn(() => ({ pmJson: { type: "doc" }, markdown: "# Hi", plaintext: "Hi" }));
  const at = { documentId: "a", title: "A", spaceId: null, tabKey: "kivdoc:a" };
  documentRuntimeMonitor.registerHost("one", { ...at, isVisible: true });
  documentRuntimeMonitor.registerHost("two", { ...at, documentId: "b", isPaneActive: true });
  documentRuntimeMonitor.publishMetrics("two", buildDocRuntimeMetrics(state, draft));
  // Building and publishing the metrics must not make the draft; only the comparison below reads
  // the sizes.
  expect(draft).not.toHaveBeenCalled();
  const snapshot = documentRuntimeMonitor.getSnapshot();
  // Host "two" wins as the active pane, although only "one" is marked visible. The blank message
  // turns into null, "# Hi" has 4 characters, and "Hi" is one word.
  expect(snapshot).toMatchObject({
    owner: { instanceId: "two", meta: { documentId: "b" } },
    ownerStrategy: "active-pane",
    metrics: { saveState: "error", saveMessage: null, latestVersion: 3, markdownLength: 4, wordCount: 1 },
    mountedHostCount: 2,
    visibleHostCount: 1,
  });
  const diagnostics = describeOpenPanes();
  expect(diagnostics).toMatch(/"documentId": "b".*"saveState": "error"/s);
  // Both hosts bear the title "A", so this shows that titles stay out of the diagnostics.
  expect(diagnostics).not.toContain('"A"');
  // The registry outlives the test, so both hosts are taken out again; with none left, the
  // snapshot is null.
  for (const id of ["one", "two"]) documentRuntimeMonitor.unregisterHost(id);
  expect(documentRuntimeMonitor.getSnapshot()).toBeNull();
});
