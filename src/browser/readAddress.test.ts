/*
 * Checks that typed text becomes a full address, with http for local hosts and https for others,
 * and that plain words, other schemes and empty text give nothing.
 */
import { expect, test } from "vitest";
import { readAddress } from "./readAddress.ts";

test.each([
  ["example.com", "https://example.com/"],
  [" https://example.com/a b ", "https://example.com/a%20b"],
  ["localhost:3000/x", "http://localhost:3000/x"],
  ["192.168.1.4", "http://192.168.1.4/"],
  ["例子.中国/路", "https://xn--fsqu00a.xn--fiqs8s/%E8%B7%AF"],
  ["order number 7", undefined],
  ["javascript:alert(1)", undefined],
  ["file:///etc/passwd", undefined],
  ["", undefined],
])("%s leads to %s", (typed, address) => expect(readAddress(typed)).toBe(address));
