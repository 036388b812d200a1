/*
 * Pins down how a typed name becomes something the server understands: first the filter that runs
 * on the field, then the check, then the payload. The functions are pure, so literal texts go in
 * and nothing needs setting up.
 */
import { expect, test } from "vitest";
import {
  filterIdentifierInput,
  identifierPayload,
  isMainlandMobileNumber,
  isSixDigitCode,
  isValidIdentifier,
  mapPhoneTakenError,
} from "./accountForms.ts";

test("a phone number and an e-mail address share one field", () => {
  // Dashes go first, then the thirteen digits left are cut to eleven, which drops the final 99.
  expect(filterIdentifierInput("138-1234-5678-99", false)).toBe("13812345678");
  for (const text of ["Ann@Mail.com ", "202412345678", "10_20", "+86 138 0013 8222"])
    expect(filterIdentifierInput(text, true)).toBe(text);
  expect(filterIdentifierInput("Ann@Mail.com1", false)).toBe("1");
  expect(identifierPayload(" Ann@Mail.com ")).toEqual({ email: "ann@mail.com" });
  // The "@" decides, not the digits in front of it.
  expect(identifierPayload("202412345678@stu.example.edu.cn")).toEqual({
    email: "202412345678@stu.example.edu.cn",
  });
});

test.each([
  ["Ann@Mail.com ", true, true],
  ["ann@mail", true, false],
  ["13812345678", true, true],
  ["ann@mail.com", false, false],
  ["  ", true, false],
  ["  ", false, false],
])("identifier %j (e-mail allowed: %s) is valid: %s", (text, emailAllowed, isValid) => {
  expect(isValidIdentifier(text, emailAllowed)).toBe(isValid);
});

// The prefix 86 goes only where exactly eleven digits beginning with 1 follow it.
test.each([
  " 13800138222",
  "138 0013-8222",
  "+86 138 0013 8222",
  "008613800138222",
  "(+86)138–0013–8222",
  "\u202a+8613800138222\u202c",
])("%j is sent as the number that it means", (text) => {
  expect(isValidIdentifier(text, true)).toBe(true);
  expect(identifierPayload(text)).toEqual({ phone: "13800138222" });
});

test("phone numbers and codes have their exact length and form", () => {
  expect(["12812345678", "1381234567", "138123456789"].filter(isMainlandMobileNumber)).toEqual([]);
  // The filter returns the texts themselves, so the spaces that the check ignores are still there.
  expect([" 123456 ", "12345", "1234567"].filter(isSixDigitCode)).toEqual([" 123456 "]);
});

test.each([
  ["该手机号已被注册", true],
  ["Email/Phone is ALREADY registered", true],
  ["用户名已被注册", false],
])("%s: the phone number is taken: %s", (text, isTaken) => {
  expect(Boolean(mapPhoneTakenError(text))).toBe(isTaken);
});
