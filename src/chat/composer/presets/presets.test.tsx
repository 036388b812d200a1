/*
 * Takes preset forms through their life with the real composer store and localStorage: added,
 * filled in through the rendered card, refused or turned into a payload, set aside for another
 * form, and read back from a message. The store and localStorage are emptied before each test, and
 * the two presets that several tests share are registered again. Checks on the form in place fetch
 * it anew, because changes replace the entry instead of altering it.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, test, vi } from "vitest";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import { fromFrame, toFrame } from "#protocol/host/frames.ts";
import { addPreset, changePreset } from "#src/chat/runtime/addPreset.ts";
import {
  changeComposer,
  composerContent,
  contentOfMessage,
  moveComposer,
  useComposerStore,
} from "#src/chat/runtime/composerState.ts";
import { registerComposerPreset, wordsOfPreset } from "#src/chat/runtime/presets.ts";
import { loadTexts } from "#src/services/i18n.ts";
import { submitComposerMessage, type SendTurn } from "../send/submitComposerMessage.ts";
import ComposerPresetCard from "./presetCard.tsx";
import { obstacleInPreset, buildPresetPayload } from "./sendPreset.ts";

const SCOPE = "conversation:s";
/**
 * Has to be called again after each change; an entry fetched earlier keeps its old state. It
 * expects a form to be there.
 */
const preset = () => composerContent(SCOPE).preset!;

// Emptying the store alone isn't enough: forms are also read back from localStorage, so the last
// test's form would return. The texts are loaded because one test looks for a translated phrase.
beforeEach(async () => {
  localStorage.clear();
  useComposerStore.setState({ byScope: {} });
  await loadTexts(["composerPreset", "context"]);
  registerComposerPreset({
    id: "poster",
    category: "skill",
    labelKey: "Poster",
    promptTemplate: "Draw {{subject}}.",
    variables: [{ key: "subject", type: "input", label: "Subject", required: true }],
  });
  // This one has a default and a range for pages, and a field, avoid, that belongs to the form
  // only while its addon is switched on.
  registerComposerPreset({
    id: "deck",
    category: "kivslide",
    labelKey: "Deck",
    fields: [
      { key: "topic", type: "input", label: "Topic", required: true },
      { key: "pages", type: "number", label: "Pages", defaultValue: 10, validate: { min: 3, max: 50 } },
    ],
    addons: [{ key: "more", label: "More", fields: [{ key: "avoid", type: "input", label: "Avoid" }] }],
  });
});

test("a form is kept as it is filled in, is sent as words, and comes back with its message", async () => {
  addPreset(SCOPE, { presetId: "poster", triggerContext: { source: "test" } });
  // The required subject is still empty, and the obstacle names it by its label.
  expect(obstacleInPreset(preset())).toMatchObject({ inForm: expect.stringContaining("Subject") });
  const view = render(<ComposerPresetCard scopeKey={SCOPE} />);
  await userEvent.type(screen.getByRole("textbox"), "a cat");
  view.unmount();
  // the window is gone, the computer isn't
  useComposerStore.setState({ byScope: {} });
  // Passes only if the form was read back from localStorage with its answer, since the store has
  // just been emptied.
  expect(obstacleInPreset(preset())).toBeNull();
  const { block } = buildPresetPayload(preset());
  expect(block).toMatchObject({
    type: "composer_preset",
    preset_id: "poster",
    params: { subject: "a cat", rendered_prompt: "Draw a cat." },
    trigger_context: { source: "test" },
  });
  // The way through JSON leaves only what a stored message can hold. The form read from it must
  // still equal the one in the composer, its instance id included.
  const stored = JSON.parse(JSON.stringify({ id: "m", role: "user", content_blocks_json: [block] }));
  expect(contentOfMessage(stored as StoredMessage).preset).toEqual(preset());
});

test("what keeps a form from being sent is shown where it is, also in one that was folded up", async () => {
  // Sets up two problems at once: topic is missing, and 99 pages are more than the 50 allowed. The
  // first in order gets the focus, and the other is marked as well.
  addPreset(SCOPE, { presetId: "deck", initialState: { pages: 99 } });
  changeComposer(SCOPE, { preset: { ...preset(), collapsed: true } });
  render(<ComposerPresetCard scopeKey={SCOPE} />);
  const send = vi.fn<SendTurn>();
  await submitComposerMessage(SCOPE, "s", send);
  // A query by role passes over hidden elements, so this finds the field only once the refusal has
  // unfolded the card.
  const topic = await screen.findByRole("textbox", { name: /Topic/ });
  await vi.waitFor(() => expect(document.activeElement).toBe(topic));
  expect(screen.getByText("最大值 50")).toBeDefined();
  expect(send).not.toHaveBeenCalled();
});

test("what was filled into one form isn't lost to the next", () => {
  addPreset(SCOPE, { presetId: "poster" });
  addPreset(SCOPE, { presetId: "poster", initialState: { subject: "a cat" } });
  // The first poster was never filled in, so nothing is set aside for the second. That one holds
  // an answer, and is therefore kept in returned when deck takes its place.
  expect(composerContent(SCOPE).returned).toEqual([]);
  addPreset(SCOPE, { presetId: "deck" });
  expect(preset()).toMatchObject({ presetId: "deck", state: { pages: 10 } });
  expect(composerContent(SCOPE).returned).toMatchObject([{ preset: { state: { subject: "a cat" } } }]);
  // A preset that nobody has registered leaves the form in place as it is.
  addPreset(SCOPE, { presetId: "unknown" });
  expect(preset().presetId).toBe("deck");
});

test("a file in a form goes to the agent by its address, and its bytes stay here", () => {
  const file = new File(["x"], "cover.png");
  const facts = { id: "a", filename: "cover.png", mimeType: "image/png", size: 1, status: "ready" };
  // The facts of the file without its File object, which is what the form in the sent block is
  // compared with.
  const stored = { ...facts, fileId: "f", remoteUrl: "/files/f" };
  registerComposerPreset({
    id: "cover",
    category: "kivslide",
    labelKey: "Cover",
    fields: [
      { key: "picture", type: "upload" },
      { key: "topic", type: "textarea" },
    ],
  });
  const initialState = { picture: [{ ...stored, file }], topic: "Tulips" };
  addPreset(SCOPE, { presetId: "cover", initialState });
  const { block, files } = buildPresetPayload(preset());
  // the conversation is named by it
  expect(wordsOfPreset(block)).toBe("Tulips");
  // The address stands under the field's own key and the id beside it with the ending _file_id.
  // With two ids, the ending would be _file_ids and the value a list.
  expect(fromFrame(toFrame(block) as string)).toMatchObject({
    params: { picture: "/files/f", picture_file_id: "f" },
    composer: { state: { picture: [stored] } },
  });
  expect(files).toMatchObject([{ fileId: "f" }]);
});

test("a file that somebody chooses in the midst of a text stays there, whatever becomes of its upload", async () => {
  // The upload is expected to fail here, and what is logged about it stays out of the test's
  // output.
  vi.spyOn(console, "error").mockReturnValue();
  const variables = [{ key: "picture", type: "upload" }];
  const promptTemplate = "Draw it like {{picture}}.";
  registerComposerPreset({ id: "like", category: "skill", labelKey: "Like", promptTemplate, variables });
  addPreset(SCOPE, { presetId: "like" });
  const { container } = render(<ComposerPresetCard scopeKey={SCOPE} />);
  await userEvent.upload(container.querySelector("input")!, new File(["x"], "cover.png"));
  // The status arrives after the choice, so the check waits. The file must be kept with its name
  // and marked as failed, not dropped.
  await vi.waitFor(() =>
    expect(preset().state["picture"]).toMatchObject([{ filename: "cover.png", status: "error" }]),
  );
});

test("a file on its way into a form arrives there, wherever the form has gone meanwhile", () => {
  const file = { id: "a", filename: "cover.png", status: "uploading", file: new File(["x"], "cover.png") };
  addPreset(SCOPE, { presetId: "deck", initialState: { topic: "Lamps", picture: [file] } });
  const { instanceId } = preset();
  // Plays the part of an upload that ends later. It goes on naming SCOPE even after the composer
  // has moved, so the form has to be found by its instance id.
  const arrive = (status: string) =>
    changePreset(SCOPE, instanceId, (before) => ({
      ...before,
      state: { ...before.state, picture: [{ ...file, status }] },
    }));

  // another window writes into the same form, and knows nothing of the file
  const [key, kept] = Object.entries(localStorage)[0]!;
  // Browsers send storage events to the other windows, not to the one that writes, so the test
  // changes the stored text and dispatches the event itself.
  const newValue = (kept as string).replace("Lamps", "Tall lamps");
  window.dispatchEvent(new StorageEvent("storage", { key, newValue }));
  // The other window's words are taken over, while the file that only this window holds stays.
  expect(preset().state).toMatchObject({ topic: "Tall lamps", picture: [file] });

  addPreset(SCOPE, { presetId: "poster" });
  arrive("ready");
  expect(composerContent(SCOPE).returned[0]?.preset?.state).toMatchObject({ picture: [{ status: "ready" }] });

  // The forms set aside move along with the composer, and the next update must find this one
  // there.
  moveComposer(SCOPE, "conversation:next");
  arrive("error");
  expect(composerContent("conversation:next").returned[0]?.preset?.state).toMatchObject({
    picture: [{ status: "error" }],
  });
});

test("fields that were added and taken away again leave nothing behind", async () => {
  addPreset(SCOPE, { presetId: "deck", initialState: { topic: "Lamps", pages: 99 } });
  // The topic is filled in, so only the 99 pages, over the maximum of 50, can be the obstacle.
  expect(obstacleInPreset(preset())).toMatchObject({ inForm: expect.stringContaining("Pages") });
  changeComposer(SCOPE, { preset: { ...preset(), state: { topic: "Lamps", pages: 5 } } });
  render(<ComposerPresetCard scopeKey={SCOPE} />);
  const more = screen.getByRole("button", { name: "More" });
  await userEvent.click(more);
  await userEvent.type(screen.getByRole("textbox", { name: "Avoid" }), "numbers");
  expect(buildPresetPayload(preset()).block).toMatchObject({
    params: { topic: "Lamps", pages: 5, avoid: "numbers" },
  });
  await userEvent.click(more);
  // toHaveProperty compares the whole of params, whereas toMatchObject would let a leftover avoid
  // pass.
  expect(buildPresetPayload(preset()).block).toHaveProperty("params", { topic: "Lamps", pages: 5 });
});
