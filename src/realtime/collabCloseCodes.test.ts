/*
 * Pins down how close codes become names, messages and a choice of what the editor does next. The
 * cases cover codes with a row in the table, codes without one, the edges of the application's own
 * range, and refusals recognised by their wording alone.
 */
import { expect, it } from "vitest";
import { CollabStatus } from "./collabStatus.ts";
import {
  CollabCloseCode,
  getCloseCodeInfo,
  getCloseCodeMessage,
  getCloseCodeName,
  isCollabCloseCode,
  isPermissionDeniedText,
  shouldFallbackToLegacySync,
} from "./collabCloseCodes.ts";

const { DOCUMENT_RESTORED, DOCUMENT_TOO_LARGE, DOCUMENT_NOT_FOUND, PERMISSION_DENIED, AUTH_FAILED } =
  CollabCloseCode;

it("has something to say about every close code", () => {
  expect(getCloseCodeInfo(DOCUMENT_TOO_LARGE)).toMatchObject({
    name: "DOCUMENT_TOO_LARGE",
    retryable: false,
    fallback: "legacy_sync",
  });
  expect(getCloseCodeInfo(1001)).toMatchObject({ name: "GOING_AWAY", retryable: true });
  // None of these has a row, so the lookup builds a retryable answer that carries the code it was
  // asked for. DOCUMENT_RESTORED belongs here on purpose: its page reconnects by itself.
  for (const code of [DOCUMENT_RESTORED, 1005, 4999])
    expect(getCloseCodeInfo(code)).toEqual({
      code,
      name: "UNKNOWN",
      userMessage: "连接断开",
      retryable: true,
      fallback: "auto_reconnect",
    });
  // Names come from the protocol's codes and not from the table of rows. So DOCUMENT_RESTORED has
  // a name here though its info says UNKNOWN, while 1006 has a row and yet no name.
  expect([DOCUMENT_RESTORED, 1006].map(getCloseCodeName)).toEqual(["document_restored", "unknown"]);
  expect(getCloseCodeMessage(1006)).toBe("Connection closed");
});

it("knows its own codes from those of websockets and gateways", () => {
  expect(Object.values(CollabCloseCode).every(isCollabCloseCode)).toBe(true);
  // The last two lie one below and one above the range, whose ends both count as inside.
  expect(
    [1001, 1006, 4000, 4401, DOCUMENT_NOT_FOUND - 1, DOCUMENT_RESTORED + 1].some(isCollabCloseCode),
  ).toBe(false);
});

it.each([
  ["HTTP 403 Forbidden", true],
  ["Need Editor Permission to write", true],
  ["抱歉，权限不足", true],
  ["access denied", false],
  ["permission-denied", false], // the answer to every refused token
  ["", false],
])("takes %j for a missing right: %s", (text, expected) => {
  expect(isPermissionDeniedText(text)).toBe(expected);
});

// A close code decides only while the status is force-closed, and only if its fallback is
// legacy_sync; the third value, when true, overrides both, even for a synced document.
it.each([
  [CollabStatus.FORCE_CLOSED, DOCUMENT_TOO_LARGE, false, true],
  [CollabStatus.FORCE_CLOSED, PERMISSION_DENIED, false, false],
  [CollabStatus.FORCE_CLOSED, AUTH_FAILED, false, false],
  [CollabStatus.FORCE_CLOSED, undefined, false, false],
  [CollabStatus.DISCONNECTED, DOCUMENT_TOO_LARGE, false, false],
  [CollabStatus.SYNCED, undefined, true, true],
])("with status %s, code %s and forced %s, saves the older way: %s", (status, code, forced, expected) => {
  expect(shouldFallbackToLegacySync(status, code, forced)).toBe(expected);
});
