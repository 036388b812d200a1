/*
 * Checks which typed texts count as addresses, which scheme they get, and which become a search.
 * In the table, the word "search" stands for the Bing address built from the row's text.
 */
import { expect, test } from "vitest";
import { normalizeAddressInput } from "./addressInput.ts";

test.each([
  [" HTTPS://Example.com/a b ", "HTTPS://Example.com/a b"],
  ["localhost:3000/x", "http://localhost:3000/x"],
  ["localhosting", "search"],
  ["192.168.0.10:8080", "http://192.168.0.10:8080"],
  ["[::1]:80", "http://[::1]:80"],
  ["sub.my-shop.com/a?b c", "https://sub.my-shop.com/a?b c"],
  ["nas:5000", "http://nas:5000"],
  ["printer.local", "http://printer.local"],
  ["例子.中国/路", "https://例子.中国/路"],
  ["file:///etc/passwd", "search"],
  ["node.js tutorial", "search"],
  ["javascript:alert(1)", "search"],
  ["天气 & 新闻", "search"],
])("%s", (text, expected) => {
  // Encodes the text untrimmed, while the function trims first, so a row that expects a search
  // must have no blanks at its ends.
  const search = `https://www.bing.com/search?q=${encodeURIComponent(text)}`;
  expect(normalizeAddressInput(text, "bing")).toBe(expected === "search" ? search : expected);
});
