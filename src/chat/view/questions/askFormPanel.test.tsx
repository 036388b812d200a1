/*
 * Renders the form panel for made-up questions and checks what reaches the mocked submit function
 * as files arrive, fail or are given up. The upload is mocked too, so a test decides when a file
 * arrives, while the kept answers, the composer and the reset actions are the real ones. These
 * keep their state in modules, beyond a single render, which is why closing a panel and asking
 * again under the same interruptId finds the earlier answer. Most checks follow one path: fill in,
 * submit, then look at the session, the values and the files handed over.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { submitAskUserFieldValuesForSession } from "#src/chat/runtime/answerQuestion.ts";
import { uploadChatAttachment } from "#src/chat/runtime/chatAttachments.ts";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import { handleSingleHitlResolved } from "#src/chat/runtime/sessionQuestions.ts";
import type { PendingAskUser } from "#src/chat/runtime/types.ts";
import { runResetActions } from "#src/services/resets.ts";
import { AskFormPanel } from "./askFormPanel.tsx";

// Vitest lifts these mocks above the imports, so the panel already gets the fake functions when it
// is loaded.
vi.mock("#src/chat/runtime/answerQuestion.ts", () => ({
  submitAskUserFieldValuesForSession: vi.fn(),
  submitAskUserTextForSession: vi.fn(),
  skipAskUserForSession: vi.fn(),
}));
// Only the upload is replaced; the rest of the module stays real, as other code under test may use
// it.
vi.mock("#src/chat/runtime/chatAttachments.ts", async (original) => ({
  ...(await original<object>()),
  uploadChatAttachment: vi.fn(),
}));

const sent = vi.mocked(submitAskUserFieldValuesForSession);
const upload = vi.mocked(uploadChatAttachment);
/**
 * Neither counter is set back between tests: the clock only goes forward and no generated question
 * id comes twice.
 */
let now = 0;
let asked = 0;

beforeEach(() => {
  // This forgets recorded calls but not behaviour, so a mockReturnValue given to upload in one
  // test lasts until another test replaces it.
  vi.clearAllMocks();
  // Each reading of the clock is a whole second after the one before, so two steps of a test never
  // seem to happen at the same moment.
  vi.spyOn(performance, "now").mockImplementation(() => (now += 1000));
});

const PICTURE = { key: "picture", type: "upload", label: "Picture", required: true };

/**
 * Asks a form question in session "s". As the given form is spread last, it can bring its own
 * interruptId; a test does so when a second panel has to find the answer of the first. Without
 * one, the counter gives a fresh id, and nothing kept from an earlier test shows up.
 */
function ask(form: object) {
  const question = {
    kind: "form",
    sessionId: "s",
    interruptId: `question ${++asked}`,
    formMode: "fields",
    submitLabel: "Send",
    ...form,
  };
  const { container, unmount } = render(
    <AskFormPanel question={question as Extract<PendingAskUser, { kind: "form" }>} />,
  );
  return {
    unmount,
    // Both helpers look inside this render's container, so they reach the right panel even when
    // another one is on the page.
    choose: () =>
      fireEvent.change(container.querySelector("input[type=file]")!, {
        target: { files: [new File(["x"], "cat.png", { type: "image/png" })] },
      }),
    // The submit event goes straight to the form and not through the button, so a disabled button
    // alone wouldn't keep an incomplete answer from being sent.
    send: () => fireEvent.submit(container.querySelector("form")!),
  };
}

test("a file in a group is awaited and goes along with the group's other answers", async () => {
  // Held open by hand, so that the test can act while the upload is still under way.
  const arrival = Promise.withResolvers<Awaited<ReturnType<typeof uploadChatAttachment>>>();
  upload.mockReturnValue(arrival.promise);
  const fields = [PICTURE, { key: "name", type: "input", label: "Name" }];
  const { choose, send } = ask({ fields: [{ key: "pet", type: "group", label: "Pet", config: { fields } }] });
  // Nothing is chosen yet, so the required picture holds this one back; the next press is held
  // back by the upload that hasn't ended.
  send();
  choose();
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Tom" } });
  send();
  expect(sent).not.toHaveBeenCalled();
  // The state change that follows the arrival has to be through before the next press, hence the
  // awaited act.
  await act(async () =>
    arrival.resolve({ fileId: "f", filename: "cat.png", mimeType: "image/png", size: 1, remoteUrl: "/cat" }),
  );
  send();
  // The picture's value is the remoteUrl of the stored file, nested under the group's key beside
  // the name, while the file itself goes along in the list of the third argument.
  expect(sent).toHaveBeenCalledWith("s", { pet: { picture: "/cat", name: "Tom" } }, [
    expect.objectContaining({ fileId: "f", filename: "cat.png" }),
  ]);
});

test("a file arrives while its person looks at another conversation, and is offered there once nobody waits for it", async () => {
  const arrival = Promise.withResolvers<Awaited<ReturnType<typeof uploadChatAttachment>>>();
  upload.mockReturnValue(arrival.promise);
  // The fixed interruptId makes all three panels of this test show the same question.
  const form = { interruptId: "cat", fields: [PICTURE] };
  const { choose, unmount } = ask(form);
  choose();
  unmount();
  const again = ask(form);
  expect(screen.getByText("cat.png")).toBeTruthy();
  // No panel is mounted when the file arrives, so the result must land in the kept answer and not
  // in a component's state.
  again.unmount();
  await act(async () =>
    arrival.resolve({ fileId: "f", filename: "cat.png", mimeType: "image/png", size: 1, remoteUrl: "/cat" }),
  );
  ask(form).send();
  expect(sent).toHaveBeenCalledWith("s", { picture: "/cat" }, [expect.objectContaining({ fileId: "f" })]);

  // Once the question is settled elsewhere, the file that was meant for it moves into the composer
  // of the same conversation.
  handleSingleHitlResolved("s", "cat");
  expect(composerContent("conversation:s").attachments).toMatchObject([{ fileId: "f", status: "ready" }]);
  // The composer outlives the test, and a later one reads the same conversation, so the attachment
  // is taken out again.
  changeComposer("conversation:s", { attachments: [] });
});

test("a file whose upload broke off arrives with the connection, without a press", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // Only the first upload fails. The file is chosen a single time in this test, so the second
  // upload further down can only come from the reset action.
  upload.mockRejectedValueOnce(new Error("cut off"));
  const { choose, send } = ask({ fields: [PICTURE] });
  await act(async () => choose());
  expect(screen.getByText("cut off")).toBeTruthy();
  send();
  expect(sent).not.toHaveBeenCalled();
  const stored = { fileId: "f", filename: "cat.png", mimeType: "image/png", size: 1, remoteUrl: "/cat" };
  upload.mockResolvedValueOnce(stored);
  // Stands for the connection coming back, limited to the action named "form-uploads". It is
  // awaited inside act so that the repeated upload has ended before the form is sent.
  await act(async () => void (await runResetActions("reconnected", "", ["form-uploads"])));
  send();
  expect(sent).toHaveBeenCalledWith("s", { picture: "/cat" }, [expect.objectContaining({ fileId: "f" })]);
});

test("what is filled in above another page stands in the task, too, when that page's panel closes", () => {
  const form = { interruptId: "twice", fields: [{ key: "shop", type: "input", label: "Shop" }] };
  // Two panels for one question are open at the same time here, as when a page lies above the
  // task.
  ask(form);
  const above = ask(form);
  // Index 1 is the field of the panel rendered last. After that panel is gone a single field is
  // left, so getByLabelText finds it without doubt.
  fireEvent.change(screen.getAllByLabelText("Shop")[1]!, { target: { value: "Bakery" } });
  above.unmount();
  expect(screen.getByLabelText("Shop")).toHaveProperty("value", "Bakery");
});

test("an add-on that is taken away blocks nothing, sends nothing and keeps what was written", async () => {
  // This upload never succeeds and fails only when its signal is aborted, so a form that still
  // waited for it could not be sent.
  upload.mockImplementation(
    (_file, signal) =>
      new Promise((_, fail) => signal!.addEventListener("abort", () => fail(signal!.reason))),
  );
  const { choose, send } = ask({
    fields: [{ key: "count", type: "number", label: "Count", default: 3 }],
    addons: [
      { key: "more", label: "More", fields: [PICTURE, { key: "note", type: "input", label: "Note" }] },
    ],
  });
  const chip = screen.getByRole("button", { name: "More" });
  fireEvent.click(chip);
  fireEvent.change(screen.getByLabelText("Note"), { target: { value: "kept" } });
  choose();
  // Awaited, so that a rejection caused by taking the add-on away is dealt with before the form is
  // sent.
  await act(async () => fireEvent.click(chip));
  send();
  // The required picture and the note both belong to the add-on and are left out; the untouched
  // count goes with its default of 3.
  expect(sent).toHaveBeenLastCalledWith("s", { count: 3 }, []);

  fireEvent.click(chip);
  expect(screen.getByLabelText("Note")).toHaveProperty("value", "kept");
  const count = screen.getByLabelText("Count");
  // An emptied number is left out of the answer and does not fall back to its default, so the
  // values become {} and not { count: 3 }.
  fireEvent.change(count, { target: { value: "" } });
  fireEvent.blur(count);
  // With the add-on shown again its required picture would count once more, so it is taken away
  // before sending.
  fireEvent.click(chip);
  send();
  expect(sent).toHaveBeenLastCalledWith("s", {}, []);
});

test("whoever looks elsewhere finds their answers again, but no secret that lay on the disk meanwhile", () => {
  const form = {
    interruptId: "shop",
    fields: [
      { key: "shop", type: "input", label: "Shop", default: "Corner" },
      { key: "password", type: "input", label: "Password", config: { type: "password" } },
    ],
  };
  const { unmount } = ask(form);
  fireEvent.change(screen.getByLabelText("Shop"), { target: { value: "Bakery" } });
  fireEvent.change(screen.getByLabelText("Password"), { target: { value: "sesame" } });
  unmount();
  // Spreading localStorage gives its entries as a plain object, so the check covers every key and
  // not just the one a draft is stored under.
  expect(JSON.stringify({ ...localStorage })).not.toContain("sesame");
  ask(form);
  // The written "Bakery" wins over the default "Corner", whereas the password has to be typed
  // again.
  expect(screen.getByLabelText("Shop")).toHaveProperty("value", "Bakery");
  expect(screen.getByLabelText("Password")).toHaveProperty("value", "");

  // nobody waits for them any more
  handleSingleHitlResolved("s", "shop");
  // An exact comparison, so it would also fail if the password, or an empty line for it, got into
  // the composer.
  expect(composerContent("conversation:s").text).toBe("Shop：Bakery");
});
