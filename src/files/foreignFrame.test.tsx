/*
 * Plays the part of a frame's scripts by sending message events to the window, and checks what the
 * component around the frame does with them. What counts is the source of a message, the frame's
 * kind, and whether the frame has the focus. The host's functions are mocks, whose calls tell
 * which address was asked for and what was opened.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import type { DetachedWindowAPI } from "happy-dom";
import { beforeEach, expect, test, vi } from "vitest";
import { registerShortcuts } from "#src/ui/shortcuts.ts";
import { ForeignFrame } from "./foreignFrame.tsx";

const frameAddress = vi.fn((kind: string, shown: readonly string[]) => `about:blank#${[kind, ...shown]}`);
const openExternal = vi.fn();

/** The test's browser loads no frames. */
const windows = new WeakMap<object, { postMessage(data: unknown, origin: string): void }>();
Object.defineProperty(HTMLIFrameElement.prototype, "contentWindow", {
  // The same frame must give the same window at each reading: the component compares it with the
  // source of a message, and a new object would make the frame a stranger to itself.
  get() {
    if (!windows.has(this)) windows.set(this, { postMessage: vi.fn() });
    return windows.get(this);
  },
});

const { settings } = (window as unknown as { happyDOM: DetachedWindowAPI }).happyDOM;
Object.assign(settings, { enableIframePageLoading: true, disableIframePageLoading: false });

beforeEach(() => {
  vi.clearAllMocks();
  vi.stubGlobal("Norvane", { content: { frameAddress }, openExternal });
  // The person counts as active in all these tests, so that the focus alone decides whether the
  // frame is pressed.
  vi.stubGlobal("navigator", { ...navigator, userActivation: { isActive: true } });
});

function show(props: { kind?: "closed" | "web"; onMessage?: (data: unknown) => void } = {}) {
  const element = (html: string) => <ForeignFrame kind="web" title="Report" html={html} {...props} />;
  const { rerender } = render(element("<p>1"));
  const frame = () => screen.getByTitle<HTMLIFrameElement>("Report");
  const given = () => vi.mocked(frame().contentWindow!.postMessage).mock.calls;
  // Unless told otherwise, the source is the window of the frame that is shown at the time of the
  // call, also after the content has changed.
  const say = (data: unknown, source: unknown = frame().contentWindow) =>
    fireEvent(window, new MessageEvent("message", { data, source: source as Window }));
  return { frame, given, say, change: (html: string) => rerender(element(html)) };
}

test("a frame gets its content once, and changed content a page of its own", () => {
  const { frame, given, say, change } = show();
  const first = frame();
  say("norvane:frame-ready", window);
  expect(given()).toEqual([]);
  say("norvane:frame-ready");
  say("norvane:frame-ready");
  // The message from the window itself is passed over, and the second one from the frame gets no
  // answer, as the content has been given.
  expect(given()).toEqual([[{ html: "<p>1" }, "*"]]);

  change("<p>2");
  // Another content means another key, hence a new element with its own window. Its list of calls
  // starts empty and holds the second content alone.
  expect(frame()).not.toBe(first);
  say("norvane:frame-ready");
  expect(given()).toEqual([[{ html: "<p>2" }, "*"]]);
});

test("pictures from elsewhere come once the person has let them in", () => {
  const { say } = show();
  for (const place of ["https://a.example", "https://a.example", "https://b.example"])
    say({ "norvane:refused": place });
  const buttons = screen.getAllByRole("button");
  expect(buttons.map(({ textContent }) => textContent)).toEqual([
    expect.stringContaining("a.example"),
    expect.stringContaining("b.example"),
  ]);
  fireEvent.click(buttons[0]!);
  // Letting a place in changes the list from which the address is made, so the frame is loaded
  // again with it.
  expect(frameAddress).toHaveBeenLastCalledWith("web", ["https://a.example"]);
  expect(screen.getAllByRole("button")).toHaveLength(1);
});

test.each([
  ["a pressed link", "https://a.example/?q=1", true, "web", true],
  ["a script that opens one by itself", "https://a.example/?q=1", false, "web", false],
  ["a program's address", "file:///bin/sh", true, "web", false],
  ["a page that may reach nothing", "https://a.example/?q=1", true, "closed", false],
] as const)("%s: %s", (_what, address, isPressed, kind, isOpened) => {
  const { frame, say } = show({ kind });
  if (isPressed) frame().focus();
  say({ "norvane:open": address });
  // A link needs a web or mail address, a focused frame and a kind other than "closed"; one
  // missing condition is enough to open nothing.
  expect(openExternal.mock.calls).toEqual(isOpened ? [[address]] : []);
});

test("keys of the window work from a frame: those that anybody may press for the person, and only after a press", () => {
  const [search, allow] = [vi.fn(), vi.fn()];
  const forget = registerShortcuts([
    { id: "search", keys: "Ctrl+K", run: search, ofWindow: true },
    { id: "allow", keys: "Ctrl+Y", run: allow },
  ]);
  // Keys are looked at before the kind is, so that they work even from a closed frame.
  const { frame, say } = show({ kind: "closed" });
  const press = (key: string) => say({ "norvane:keys": { key, ctrlKey: true } });
  press("k");
  expect(search).not.toHaveBeenCalled();
  frame().focus();
  press("k");
  press("y");
  expect(search).toHaveBeenCalledOnce();
  // This shortcut isn't marked with ofWindow, so a frame can't run it, pressed or not.
  expect(allow).not.toHaveBeenCalled();
  forget();
});

test("a frame that floods the window with messages is stopped until somebody wants it again", () => {
  const { frame, say } = show();
  // The flood is counted by whole seconds of performance.now. With that clock standing still, all
  // messages fall into the same second.
  vi.useFakeTimers({ toFake: ["performance"] });
  const flooding = frame().contentWindow;
  // From 0 to 2,000 these are 2,001 messages, and the last one is the first above the limit of
  // 2,000.
  for (let count = 0; count <= 2_000; count++) say(count, flooding);
  vi.useRealTimers();
  expect(screen.queryByTitle("Report")).toBeNull();
  fireEvent.click(screen.getByRole("button"));
  // Starting again raises the key, which brings a new frame with a new count.
  expect(frame()).toBeTruthy();
});

test("only what the frame itself says is heard", () => {
  const onMessage = vi.fn();
  const { say } = show({ onMessage });
  say("from another frame", window);
  say({ height: 300 });
  // An object with none of Norvane's own keys goes on to the owner as it is; false, because nobody
  // has focused the frame.
  expect(onMessage.mock.calls).toEqual([[{ height: 300 }, false]]);
});
