/*
 * Checks how the attributes of a directive are read: escapes, repeated names and the message that
 * each malformed form throws.
 */
import { expect, test } from "vitest";
import { parseDirectiveAttributes } from "./directives.ts";

test("attributes read back as they were written, and repeated ones keep all values", () => {
  const attributes = parseDirectiveAttributes(String.raw` title="a \"b\" \\" id="1"  id="2" `);
  // A raw template can't end in a backslash, which would escape the backtick, so a blank follows
  // it here and is trimmed off.
  expect(Object.fromEntries(attributes)).toEqual({ title: [String.raw`a "b" \ `.trim()], id: ["1", "2"] });
});

test.each([
  ["='a'", ":::kivdata 属性名后必须紧跟 ="],
  ['id ="a"', ":::kivdata 属性名后必须紧跟 ="],
  ["id='a'", ":::kivdata 的 id 必须使用双引号值"],
  ['id= "a"', ":::kivdata 的 id 必须使用双引号值"],
  ['id="a', ":::kivdata 的 id 双引号未闭合"],
  ['id="a\\', ":::kivdata 的 id 转义不完整"],
  ['id="a"b', ":::kivdata 的 id 后必须是空白或属性结尾"],
])("%s says what is wrong with it", (text, message) => {
  expect(() => parseDirectiveAttributes(text)).toThrow(message);
});
