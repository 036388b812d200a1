/*
 * Runs `takePicturesBeside` on short texts with a made-up `read`, so that no files are needed, and
 * looks both at the paths asked for and at the text that comes back.
 */
import { expect, test } from "vitest";
import { takePicturesBeside } from "./picturesBeside.ts";

// Each row pairs a text with the paths to be asked for, in their order; with an empty list `read`
// must not be called.
test.for([
  ['![a](img/a.png) and ![b](<my b.jpg> "B")', ["img/a.png", "my b.jpg"]],
  ["![a](img/%E5%9B%BE%201.png?raw=1)", ["img/图 1.png"]],
  ["![a](https://example.org/a.png) ![b](/etc/b.png) ![c](data:image/png;base64,AA) ![d](C:\\d.png)", []],
  ["`![a](a.png)`\n\n```md\n![b](b.png)\n```\n\n![c](c.png)", ["c.png"]],
  ["![a](secret.txt) [b](b.png)", []],
] as const)("of %s it takes what lies beside the text", async ([markdown, expected]) => {
  const asked: string[] = [];
  const text = await takePicturesBeside(markdown, async (path) => {
    asked.push(path);
    return "AAAA";
  });
  expect(asked).toEqual(expected);
  expect(text.match(/;base64,AAAA/g) ?? []).toHaveLength(expected.length);
});

test("what can't be read stays as it is", async () => {
  const markdown = "one ![a](a.png) two";
  expect(await takePicturesBeside(markdown, async () => undefined)).toBe(markdown);
});
