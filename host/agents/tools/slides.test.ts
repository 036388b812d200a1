/*
 * Runs an agent against a scripted model that makes, reads and edits a presentation and imports
 * another, then compares the tool results, the approvals and the stored deck. The script plays one
 * step per model request and records the text of the last message each time, which is how the test
 * sees what each tool answered. At the end it calls withFiles directly to see how a missing
 * picture is reported.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, it } from "vitest";
import { SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { type Script, textOf } from "../../../tests/models/scriptedServer.ts";
import type { TestEngine } from "../../../tests/startEngine.ts";
import { startWork } from "../../../tests/startWork.ts";
import type { ToolJob } from "../contracts.ts";
import { withFiles } from "./givenFiles.ts";

let test: TestEngine;
afterEach(() => test.close());

const PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

it("an agent makes a deck with a picture of the folder, reads it, and changes what it names", async () => {
  const words: string[] = [];
  let made = "";
  // Called anew for each request of the model, so the steps are rebuilt with the current value of
  // made. By the second request the answer of create_slides has arrived, and read_slides gets the
  // real id.
  const script: Script = ({ messages }) => {
    const last = textOf(messages.at(-1)!.content);
    words.push(last);
    // Only the first id is kept, as the answer of the import at the end names a slide_id too.
    made ||= /slide_id ([\w-]+)/.exec(last)?.[1] ?? "";
    const title = { id: "title", type: "text", content: "Our quarter", default_font_size: 40 };
    const steps: [string, Record<string, unknown>][] = [
      [
        "create_slides",
        {
          title: "Quarter",
          pages: [
            { elements: [title, { id: "photo", type: "image", src: "photo.png" }], notes: "Be short" },
            { elements: [{ type: "text", content: "Second" }] },
          ],
        },
      ],
      ["read_slides", { slide_id: made }],
      [
        "edit_slides",
        {
          slide_id: made,
          edits: [
            { op: "change_element", page: "page-1", element: "title", fields: { content: "<p>Q3</p>" } },
            { op: "add_page", after: "", fields: { elements: [{ type: "text", content: "Cover" }] } },
            { op: "delete_page", page: "page-2" },
          ],
        },
      ],
      ["read_slides", { slide_id: made, pages: ["page-2"], detail: "full" }],
      ["edit_slides", { slide_id: made, edits: [{ op: "delete_page", page: "page-9" }] }],
      ["read_slides", { slide_id: "none" }],
      ["import_resource", { path: "open-day.pptx" }],
    ];
    // The text of this request has already been pushed, so the first request has length 1 and
    // takes step 0. After the seventh step there is none left and the model ends with plain text.
    const [call, input] = steps[words.length - 1] ?? [];
    return call ? [{ call, input: input! }] : [{ text: "Done." }];
  };
  const {
    test: engine,
    page,
    workingDir,
    approve,
  } = await startWork(script, {
    "photo.png": PIXEL,
    "open-day.pptx": readFileSync("backend/slides/import/samples/school-open-day.pptx"),
  });
  test = engine;
  await page.ask.startRun(test.request("Make it", { workingDir, spaceId: test.workspace.id }));
  // not about a page that isn't there
  const asked = [await approve(1), await approve(2), await approve(3)].flat();
  expect(asked).toEqual(["create_slides", "edit_slides", "import_resource"]);
  await page.ended();

  // The first entry is the message that began the run; the other seven are the tool results in the
  // order of the steps. The title element is now read from page-2, since the cover was put before
  // its page.
  expect(words.slice(1)).toEqual([
    expect.stringContaining(`[Quarter](norvane://resource/kivslide/${made})`),
    expect.stringMatching(
      /2 page\(s\) of 1280 × 720[^]*"title":"Our quarter","elements":2,"notes":"Be short"/,
    ),
    expect.stringMatching(/^Changed "Quarter"/),
    expect.stringMatching(/"content":"<p>Q3<\/p>","defaultFontSize":40/),
    expect.stringContaining("There is no page page-9"),
    expect.stringContaining("There is no such presentation"),
    expect.stringMatching(/^Created "[^"]+" \(slide_id/),
  ]);
  const { data } = await test.backend.request<SlideProject>("GET", SLIDE.DETAIL(made), {
    token: test.person.token,
  });
  // Page names in one set of edits mean the deck as it was before them. The cover goes in front,
  // yet "page-2" still deletes the page with "Second" and not the one with the photo, which has
  // moved to second place.
  expect(data!.pages!.map(({ elements }) => elements.map(({ type }) => type))).toEqual([
    ["text"],
    ["text", "image"],
  ]);
  // The picture was given as a file of the working folder, but the deck refers to its own copy
  // among the assets.
  expect(data!.pages![1]!.elements[1]).toMatchObject({
    src: `norvane-file://asset/${Object.keys(data!.assets)[0]}`,
  });
  const blocks = (await test.storedMessages()).at(-1)!.content_blocks_json!;
  expect(blocks.at(-1)).toMatchObject({
    kind: "resource_ref",
    payload: { resource_type: "kivslide", resource_id: made, auto_register: true },
  });

  // among several, the agent must know which one is missing
  const find = async (path: string) => ({ root: workingDir, path: join(workingDir, path) });
  // withFiles needs nothing of the job here but find, so a bare object stands for it.
  const pages = [{ elements: [{ type: "image", src: "away.png" }] }];
  await expect(withFiles(pages, { find } as unknown as ToolJob)).rejects.toThrow(
    "away.png: There is no such",
  );
});
