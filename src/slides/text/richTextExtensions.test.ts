/*
 * Builds real editors from the slide text extensions and checks what they keep of given HTML, with
 * everything on and with parts taken out, and how Markdown goes in and out through the clipboard.
 * The helper puts each new editor into one shared variable, and the hook destroys the one opened
 * last.
 */
import { Editor } from "@tiptap/core";
import { afterEach, expect, it } from "vitest";
import { buildSlideRichTextExtensions, type SlideRichTextOptions } from "./richTextExtensions.ts";

let editor: Editor;
const open = (content: string, options?: SlideRichTextOptions) =>
  (editor = new Editor({ content, extensions: buildSlideRichTextExtensions(options) }));
afterEach(() => editor.destroy());

it("keeps what a text may hold, and leaves out what the caller doesn't want", () => {
  const html =
    '<h2>Plan</h2><ul class="task-list" data-type="taskList"><li data-type="taskItem" data-checked="true" data-todo-id="t7"><p>Ask</p></li></ul>' +
    '<p><a href="#page-2">on</a></p><table><tbody><tr><td><p>1</p></td></tr></tbody></table>';
  const written = open(html).getHTML();
  for (const part of ["<h2>Plan</h2>", 'data-todo-id="t7"', 'href="#page-2"', "<td"])
    expect(written).toContain(part);
  const plain = open(html, { profile: { heading: false, table: false, link: false } }).getHTML();
  expect(plain).not.toMatch(/<h2|<td|<a /);
  expect(plain).toContain("Plan");
});

it("reads pasted Markdown and copies it as such", () => {
  const { view } = open("<p></p>");
  const paste = new Event("paste", { bubbles: true, cancelable: true });
  const text = "- **one**\n- two";
  // Only text/plain is answered with the Markdown, so it is the clipboard's text parser that has
  // to read it.
  const clipboardData = { files: [], getData: (type: string) => (type === "text/plain" ? text : "") };
  view.dom.dispatchEvent(Object.assign(paste, { clipboardData }));
  expect(editor.getHTML()).toMatch(/<ul[^>]*><li><p><strong>one<\/strong><\/p><\/li>/);
  editor.commands.selectAll();
  expect(view.serializeForClipboard(editor.state.selection.content()).text).toContain("- **one**");
  // List, item and paragraph open at 0, 1 and 2, so 3 to 6 is "one". Words within one paragraph
  // are copied without their asterisks.
  editor.commands.setTextSelection({ from: 3, to: 6 });
  expect(view.serializeForClipboard(editor.state.selection.content()).text).toBe("one");
});
