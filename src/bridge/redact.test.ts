import { expect, test } from "vitest";
import { redactDiagnosticsText } from "./redact.ts";

test.each([
  ["Authorization: Bearer abcdefgh12345678", "Authorization: <redacted>"],
  ["sent bearer abcdefgh12345678, waiting", "sent bearer <redacted>, waiting"],
  ["Authorization: Basic dXNlcjpwYXNz", "Authorization: <redacted>"],
  ['{"accessToken":"abc.def","expiresIn":3600}', '{"accessToken":"<redacted>","expiresIn":3600}'],
  ['{"password":"two words, \\"quoted\\"","next":"stays"}', '{"password":"<redacted>","next":"stays"}'],
  [
    'body: "{\\"new_password\\":\\"s3cr3t!\\",\\"a\\":1}"',
    'body: "{\\"new_password\\":\\"<redacted>\\",\\"a\\":1}"',
  ],
  ["GET /files?api-key=12345678&page=2", "GET /files?api-key=<redacted>&page=2"],
  ["POST /api/invitations/link/Ab-_12345678/accept", "POST /api/invitations/link/<redacted>/accept"],
  ["Set-Cookie: sid=1; csrf=2\nnext line", "Set-Cookie: <redacted>\nnext line"],
  ["eyJhbGciOi.eyJzdWIi.c2lnbmF0dXJl in the text", "<redacted-jwt> in the text"],
  ["anna.berg@mail.example.com wrote", "a***@mail.example.com wrote"],
  ["call 13812345678 at 1381234567890", "call 138****5678 at 1381234567890"],
  ["/Users/ann/x and /home/bob and /usr/bin", "/Users/<user>/x and /home/<user> and /usr/bin"],
  ['"C:\\\\Users\\\\John Smith\\\\notes.md"', '"C:\\\\Users\\\\<user>\\\\notes.md"'],
  ["totalTokens: 12345, pwd=abc", "totalTokens: 12345, pwd=abc"],
])("masks %s", (text, masked) => {
  expect(redactDiagnosticsText(text)).toBe(masked);
});

test("a long line of encoded data is masked in no time", () => {
  const start = performance.now();
  redactDiagnosticsText("eyJ".repeat(500_000) + "a".repeat(500_000));
  expect(performance.now() - start).toBeLessThan(1_000);
});
