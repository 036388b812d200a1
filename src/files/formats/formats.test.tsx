/*
 * Draws previews of pages, Markdown and films in a simulated browser, and calls the helpers
 * beneath them directly where a plain result is enough. Host functions are replaced by ones that
 * build readable addresses or note what was opened. Viewers that finish their work later are
 * waited for before their content is compared. The film test goes furthest: it takes over the
 * state of the player and sends its events by hand.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import type { DetachedWindowAPI } from "happy-dom";
import { beforeEach, expect, test, vi } from "vitest";
import { resolveMarkdownAssetUrl } from "../markdownAssets.ts";
import { MarkdownViewer } from "../markdownViewer.tsx";
import { HtmlFilePreview } from "./htmlFilePreview.tsx";
import { MediaView } from "./mediaView.tsx";
import { readText } from "./readText.ts";
import { buildSandboxedHtmlDocument } from "./sandboxedHtml.ts";

// the test's browser loads no frames
const { settings } = (window as unknown as { happyDOM: DetachedWindowAPI }).happyDOM;
Object.assign(settings, { enableIframePageLoading: true, disableIframePageLoading: false });

const openExternal = vi.fn(async () => ({ success: true }));
const content = {
  fileAddress: (path: string) => `http://host/file${path}`,
  frameAddress: () => "about:blank",
};
beforeEach(() => {
  // Forgets the calls but keeps the answer, which resetting the mock might not.
  openExternal.mockClear();
  vi.stubGlobal("Norvane", { openExternal, content });
});

test("a page keeps its own scripts and loses whatever loads or leads elsewhere", () => {
  const { srcDoc, pageCount } = buildSandboxedHtmlDocument(`<base href="//a"><meta http-equiv="refresh">
    <script src="//a"></script><script>own()</script><iframe></iframe><a href="//a" target="_top">go</a>
    <a href="#sales">Sales</a>`);
  expect(pageCount).toBe(0);
  // The policy has to come first in the head, because a policy in a meta element doesn't cover
  // what stands before it.
  expect(srcDoc).toMatch(/^<!doctype html>\n<html><head><meta http-equiv="Content-Security-Policy"/);
  expect(srcDoc).toContain("<script>own()</script>");
  // The link loses both its address and its target, but its words stay readable.
  expect(srcDoc).toContain("<a>go</a>");
  expect(srcDoc).toContain('<a href="#sales">Sales</a>');
  expect(srcDoc).not.toMatch(/<base|refresh|iframe|\/\/a/);
});

/**
 * The class "ppt-slide" is what makes an element count as a slide.
 */
const slides = (...names: string[]) => names.map((name) => `<div class="ppt-slide">${name}</div>`).join("");

test("slides show one at a time, and another deck begins anew", () => {
  const { rerender } = render(<HtmlFilePreview fileName="a.html" content={slides("one", "two", "three")} />);
  const previous = () => screen.getByRole<HTMLButtonElement>("button", { name: "上一页" });
  const next = () => screen.getByRole<HTMLButtonElement>("button", { name: "下一页" });
  expect(screen.getByText("1 / 3")).toBeTruthy();
  expect(previous().disabled).toBe(true);
  fireEvent.click(next());
  fireEvent.click(next());
  expect(screen.getByText("3 / 3")).toBeTruthy();
  expect(next().disabled).toBe(true);
  // The person stands on the third slide here. Keeping that place would give "3 / 2", so new
  // content leads back to the first.
  rerender(<HtmlFilePreview fileName="a.html" content={slides("new", "deck")} />);
  expect(screen.getByText("1 / 2")).toBeTruthy();
  // A place beyond the end, 9 in a deck of two, still hides the first slide.
  expect(buildSandboxedHtmlDocument(slides("one", "two"), 9).srcDoc).toMatch(/display: none[^>]*>one/);
});

test("of the beginning of a page only its source shows", () => {
  render(<HtmlFilePreview fileName="a.html" content="<p>Half" truncated />);
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "页面预览" }).disabled).toBe(true);
  expect(screen.queryByTestId("html-preview-frame")).toBeNull();
});

test.each([
  ["img/x.png", "/notes/a", "norvane-file:///notes/a/img/x.png"],
  ["../x%20y.png", "/notes/a", "norvane-file:///notes/x%20y.png"],
  ["/图.png", "C:\\notes", "norvane-file:///C%3A/notes/%E5%9B%BE.png"],
  ["100%.png", "/notes", "norvane-file:///notes/100%25.png"],
  ["https://a.example/x.png", "/notes", "https://a.example/x.png"],
  ["img/x.png", undefined, "img/x.png"],
])("the picture %s of a text in %s lies at %s", (source, folder, address) => {
  // A leading slash is counted from the folder, not from the root of the drive. "%20" isn't
  // encoded twice, while the lone "%" in "100%.png" becomes "%25". Without a folder, the source
  // stays as it is.
  expect(resolveMarkdownAssetUrl(source, folder)).toBe(address);
});

test("a Markdown file shows its HTML and the pictures beside it, and runs nothing", async () => {
  const text = `---
title: For programs
---
# Yard
<details><summary>More</summary>Hidden</details> <img src="a.png" alt="House" onerror="alert(1)">
<script>alert(1)</script>

<a href="javascript:alert(1)">worse</a> [bad](javascript:alert(1)) [near](other.md) [far](https://a.example/page)

$\\frac{a}{b}$ for $5 and $6`;
  const { container } = render(<MarkdownViewer content={text} filePath="/notes/readme.md" />);
  const picture = await screen.findByRole<HTMLImageElement>("img", { name: "House" });
  expect(picture.src).toBe("http://host/file/notes/a.png");
  expect(container.querySelector("details summary")?.textContent).toBe("More");
  expect(container.innerHTML).not.toMatch(/script|onerror|For programs/);
  // Formulas may be drawn after the text. Exactly one fraction also shows that the two prices
  // weren't taken for a formula.
  await vi.waitFor(() => expect(container.querySelectorAll(".katex .mfrac")).toHaveLength(1));
  expect(container.textContent).toContain("for $5 and $6");
  fireEvent.click(screen.getByText("near"));
  // A link to a neighbouring file must not go to the outside browser, unlike the web address
  // below.
  expect(openExternal).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText("far"));
  await vi.waitFor(() => expect(openExternal).toHaveBeenCalledWith("https://a.example/page"));
  fireEvent.error(picture);
  // A picture that fails to load leaves no broken image behind.
  expect(screen.queryByRole("img", { name: "House" })).toBeNull();
});

test.each([
  ["a List<String>, if a<b and c>d, **bold**", "a List<String>, if a<b and c>d, bold"],
  ["the <code> element\n\nand <u>more</u>", "the <code> element\nand more"],
  ["<Config>\n  <name>a</name>\n</Config>", "<Config>\n  <name>a</name>\n</Config>"],
  ['<p align="center">one<br>two</p>', "onetwo"],
  ["<!-- a <b --> after", " after"],
])("of %j all words show", async (text, shown) => {
  const { container } = render(<MarkdownViewer content={text} />);
  // While such a paragraph is there, the text isn't yet drawn as Markdown, and its marks would
  // spoil the comparison.
  await vi.waitFor(() => expect(container.querySelector("p.whitespace-pre-wrap")).toBeNull());
  // Unknown tags and comparisons such as "a<b" stay as words, whereas known tags vanish: a line
  // break adds no character, hence "onetwo".
  expect(container.textContent).toBe(shown);
});

test("texts of older programs can be read, packed files can't", () => {
  // These bytes aren't valid UTF-8 but spell the greeting in GBK, so reading has to fall back to
  // the older encoding.
  expect(readText(Uint8Array.of(0xc4, 0xe3, 0xba, 0xc3))).toEqual({ text: "你好", isCut: false });
  expect(readText(Uint8Array.of(0x50, 0x4b, 3, 4, 0, 0))).toBeUndefined();
});

test("a film whose address is renewed goes on where it was, and another one begins at its start", () => {
  const play = vi.spyOn(HTMLMediaElement.prototype, "play").mockResolvedValue();
  const film = (address: string) => <MediaView kind="video" name="a.mp4" address={address} />;
  const { rerender } = render(film("http://host/a?expires=1"));
  const shown = screen.getByLabelText<HTMLVideoElement>("a.mp4");
  const state = { readyState: 4, paused: false, currentTime: 0 };
  for (const name of ["readyState", "paused", "currentTime"] as const)
    Object.defineProperty(shown, name, {
      // The element gets properties of its own over those of its prototype, so that the test can
      // set what a player would otherwise decide, and see what the component writes.
      get: () => state[name],
      set(value: never) {
        state[name] = value;
      },
    });
  // Acts out a change of address: the player falls back to the start and pauses, and reports that
  // time before it has loaded anything. This early report must not overwrite the remembered place,
  // which is used when the metadata arrives.
  const load = (address: string) => {
    rerender(film(address));
    Object.assign(state, { readyState: 0, paused: true, currentTime: 0 });
    fireEvent.timeUpdate(shown);
    state.readyState = 4;
    fireEvent.loadedMetadata(shown);
  };
  state.currentTime = 70;
  fireEvent.timeUpdate(shown);
  load("http://host/a?expires=2");
  // Only the query differs from the first address, so it is the same film: it returns to 70
  // seconds and plays on.
  expect(state.currentTime).toBe(70);
  expect(play).toHaveBeenCalledOnce();
  load("http://host/b?expires=2");
  // Here the path has changed from /a to /b, so the 70 seconds no longer apply.
  expect(state.currentTime).toBe(0);
});
