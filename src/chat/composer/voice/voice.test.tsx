/*
 * Tests the voice button from the press to the text in the composer, with a fake recognition in
 * place of the browser's and a microphone that gives no levels. A test presses the button, waits
 * for the recording to run, lets `Recognition.last` hear sentences and then reads the composer's
 * text. The composer, the settings, the query cache and the local storage are shared by the tests,
 * so they are set anew before each one.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { changeComposer, composerContent } from "#src/chat/runtime/composerState.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import { queryClient } from "#src/services/queryClient.ts";
import { TooltipProvider } from "#src/ui/tooltip.tsx";
import { namesIn } from "./namesIn.ts";
import { changeVoiceSettings, useVoiceSettingsStore } from "./useVoiceSettingsStore.ts";
import { VoiceButton } from "./voiceButton.tsx";

const stopLevels = vi.fn();
// followLevels never calls back here, so no test ends by silence; the mock only shows whether the
// microphone was released.
vi.mock("./levels.ts", () => ({ followLevels: vi.fn(async () => stopLevels) }));

/** A browser's recognition of speech, to which the test lends its voice. */
class Recognition extends EventTarget {
  /**
   * The code under test makes the instance itself, so the constructor leaves it here. A second
   * recording replaces the first.
   */
  static last: Recognition;
  static state = "available";
  static available = async () => Recognition.state;
  /**
   * Gives false, so a language that is merely "downloadable" can't be prepared.
   */
  static install = vi.fn(async () => false);
  processLocally = false;
  phrases: unknown[] = [];
  constructor() {
    super();
    Recognition.last = this;
  }
  start = vi.fn();
  /**
   * Fires the end at once, and so does `abort`. After a drop, startHearing ignores that event.
   */
  stop = vi.fn(() => this.end());
  abort = vi.fn(() => this.end());
  end = () => this.dispatchEvent(new Event("end"));
  /**
   * Takes all sentences since the begin, not just the new ones, because onWords is told the whole
   * each time.
   */
  hear = (...sentences: string[]) =>
    this.dispatchEvent(
      Object.assign(new Event("result"), { results: sentences.map((transcript) => [{ transcript }]) }),
    );
}

class Phrase {
  phrase: string;
  constructor(phrase: string) {
    this.phrase = phrase;
  }
}

const SCOPE = "conversation:s";
const text = () => composerContent(SCOPE).text;

beforeEach(async () => {
  Recognition.state = "available";
  Object.assign(window, { SpeechRecognition: Recognition, SpeechRecognitionPhrase: Phrase });
  localStorage.clear();
  // The answer to hearingQuery never goes stale, so it would otherwise live on into the next test;
  // so would the missed language in the local storage.
  queryClient.clear();
  useVoiceSettingsStore.setState(useVoiceSettingsStore.getInitialState(), true);
  await i18n.changeLanguage("en-US");
  await loadTexts(["chat"]);
  changeComposer(SCOPE, { text: "Please" });
  stopLevels.mockClear();
});
afterEach(() => void Reflect.deleteProperty(window, "SpeechRecognition"));

const show = () =>
  render(
    <QueryClientProvider client={queryClient}>
      <TooltipProvider>
        <VoiceButton scopeKey={SCOPE} sessionId="s" />
      </TooltipProvider>
    </QueryClientProvider>,
  );

const press = async (name: string) => userEvent.click(await screen.findByRole("button", { name }));

test("what is said stands behind what was written, and can still change while somebody speaks", async () => {
  show();
  await press("Voice input");
  await screen.findByRole("button", { name: "Stop recording" });
  expect(Recognition.last.processLocally).toBe(true);
  act(() => void Recognition.last.hear("right"));
  // The second result takes the place of "right" and doesn't follow it, as it is the same
  // recording heard better.
  act(() => void Recognition.last.hear("write a letter", "to Ada"));
  expect(text()).toBe("Please write a letter to Ada");
  await press("Stop recording");
  await screen.findByRole("button", { name: "Voice input" });
  expect(stopLevels).toHaveBeenCalledOnce();

  await press("Voice input");
  await screen.findByRole("button", { name: "Stop recording" });
  act(() => void Recognition.last.hear("today"));
  // A new recording begins behind the words of the last one, which now count as ordinary text.
  expect(text()).toBe("Please write a letter to Ada today");
  await userEvent.keyboard("{Escape}");
  // Escape has dropped the recognition, so a late result must change nothing, while the words that
  // were there stay.
  act(() => void Recognition.last.hear("today and tomorrow"));
  expect(text()).toBe("Please write a letter to Ada today");
});

test("who corrects what was heard while they speak keeps that, and nothing is written twice", async () => {
  show();
  await press("Voice input");
  await screen.findByRole("button", { name: "Stop recording" });
  act(() => void Recognition.last.hear("call Ada"));
  // The text no longer ends with " call Ada", so these words are settled. From then on only what
  // follows them is written: first "to morrow", then "tomorrow" in its place.
  act(() => changeComposer(SCOPE, { text: "Please call Ida," }));
  act(() => void Recognition.last.hear("call Ada", "to morrow"));
  act(() => void Recognition.last.hear("call Ada", "tomorrow"));
  expect(text()).toBe("Please call Ida, tomorrow");
});

test("the person's keys begin, their words are expected and written as they want them", async () => {
  changeVoiceSettings({
    voiceShortcut: "Mod+Shift+Y",
    hotwords: ["Anchorage"],
    rules: [{ from: "kite and anchor", to: "Kite & Anchor", enabled: true }],
  });
  show();
  const begin = await screen.findByRole("button", { name: "Voice input" });
  fireEvent.keyDown(window, { key: "Y", ctrlKey: true, shiftKey: true });
  await screen.findByRole("button", { name: "Stop recording" });
  // Looks for one phrase among several, as the platform's own words are expected, too.
  expect(Recognition.last.phrases).toContainEqual({ phrase: "Anchorage" });
  act(() => void Recognition.last.hear("tell kite and anchor"));
  expect(text()).toBe("Please tell Kite & Anchor");
  await press("Stop recording");

  await waitFor(() => expect(begin.isConnected).toBe(false));
  act(() => changeVoiceSettings({ enabled: false }));
  expect(screen.queryByRole("button")).toBeNull();
});

// The failed install is noted in the local storage and the query is asked again. It now answers
// false, and the button goes.
test("a browser that promises a language and doesn't get it is asked once", async () => {
  Recognition.state = "downloadable";
  show();
  await press("Voice input");
  expect(Recognition.install).toHaveBeenCalledOnce();
  await waitFor(() => expect(screen.queryByRole("button")).toBeNull());
});

test("knows names that nobody could guess from their sound", () => {
  // "Ask", "The" and "So" begin sentences and are left out. "Ada" stands in both texts but comes
  // once, and within a text code comes before capitals and files.
  expect(namesIn(["Ask Ada about `priceOf` in shop.js. The rest waits.", "So does Ada."])).toEqual([
    "priceOf",
    "Ada",
    "shop.js",
  ]);
});
