/*
 * Tests how code is split into coloured lines, how a change is shown with numbers and signs, and
 * which links Markdown lets through. The Markdown tests wait for the links before they check
 * anything, and judge an address by what reaches `onLink`.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Code } from "./code.tsx";
import { Markdown } from "./markdown.tsx";
import { highlightLines } from "./text/highlight.ts";

test("colours leave every character and line where it was", () => {
  const text = 'const a = `one\n\ntwo`;\n/* three\nfour */ call({ "five": 5 });';
  const lines = highlightLines(text, "ts")!;
  expect(lines.map((line) => line.map((token) => token.text).join("")).join("\n")).toBe(text);
  // a comment goes on in the next line
  expect(lines[4]![0]).toEqual({ text: "four */", className: "text-code-comment" });
  // An unknown language gives undefined, not lines without colour.
  expect(highlightLines(text, "no-such-language")).toBeUndefined();
});

test("numbers and signs of a change are no part of its text", () => {
  // The text ends with a line break, yet two lines are expected: the break starts no third one.
  const { container } = render(
    <Code text={"old\nnew\n"} numbers={[9, 9]} marks={["removed", "added"]} language="unknown" />,
  );
  expect(container.textContent).toBe("oldnew");
  // Numbers and signs stand in an attribute, which is why `textContent` above has none of them.
  expect(
    [...container.querySelectorAll<HTMLElement>("[data-lead]")].map((line) => line.dataset.lead),
  ).toEqual([" 9  - ", " 9  + "]);
});

test("Markdown draws no HTML, no script and no address that runs code", async () => {
  const onLink = vi.fn();
  const { container } = render(
    <Markdown
      onLink={onLink}
      text={'**Hi** <img src=x onerror="alert(1)"> [run](javascript:alert(1)) [go](https://example.com/a)'}
    />,
  );
  const link = await waitFor(() => screen.getByRole("link", { name: "go" }));
  link.click();
  expect(onLink).toHaveBeenCalledExactlyOnceWith("https://example.com/a");
  expect(container.querySelector("img, script, [onerror], [href^=javascript]")).toBeNull();
  // The words of the refused link are still shown, but pressing them adds no call to the one from
  // "go".
  screen.getByText("run").click();
  expect(onLink).toHaveBeenCalledTimes(1);
});

test("whoever follows links gets those to resources and files, too", async () => {
  const onLink = vi.fn();
  const addresses = [
    "norvane://resource/file/a.md",
    "file:///work/a.md",
    "a.md:12",
    "C:/work/a.md",
    "docs/a.md",
  ];
  // The path with backslashes is kept apart, because it alone comes back changed: each "\\" in the
  // source is one backslash and arrives as %5C.
  const text = [...addresses, "C:\\work\\a.md"].map((address) => `[it](${address})`).join(" ");
  render(<Markdown onLink={onLink} text={text} />);
  const links = await waitFor(() => screen.getAllByRole("link"));
  for (const link of links) link.click();
  // `flat` puts the arguments of all calls in one list, so an extra argument, a missing link or
  // another order fails here.
  expect(onLink.mock.calls.flat()).toEqual([...addresses, "C:%5Cwork%5Ca.md"]);
});
