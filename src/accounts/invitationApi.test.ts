/*
 * Checks the invitation requests and the helpers that turn their data, failures and links into
 * something to show. The request tests put a fake host on `window.Norvane`, so that `apiService`
 * itself runs and only the transport is replaced. The table tests call the pure helpers directly.
 */
import { afterEach, expect, test } from "vitest";
import { failureText } from "#src/services/failureText.ts";
import i18n, { loadTexts } from "#src/services/i18n.ts";
import {
  getInvitationDisplayLabel,
  type OrganizationInvitation,
  OrganizationInvitationApi,
} from "./invitationApi.ts";
import { findInvitationToken } from "./invitationLink.ts";
import { getInvitationErrorDetails, isInvitationUnauthorizedError } from "./invitations/errorDetails.ts";

// Each request test installs its own host; without the removal it would still answer in the next
// test.
afterEach(() => {
  delete window.Norvane;
});

/**
 * Gives every request the same answer until it is called again, which replaces the host. The
 * returned array fills as requests are sent, so it is read after the call.
 */
function answerWith(status: number, data: unknown) {
  const sent: { url: string; body?: string }[] = [];
  window.Norvane = {
    auth: { getAccessToken: async () => ({ success: true, token: "t" }) },
    apiRequest: async (request: { url: string; body?: string }) => {
      sent.push(request);
      return { status, headers: {}, data };
    },
  } as never;
  return sent;
}

test("a link is open to everybody for a week unless its maker says otherwise", async () => {
  const sent = answerWith(200, { success: true, data: {} });
  await OrganizationInvitationApi.createLinkInvitation("o");
  // Only the organisation was passed, so these are the defaults of `createLinkInvitation`: 168
  // hours are 7 × 24, and -1 stands for no limit on uses.
  expect(JSON.parse(sent[0]!.body!)).toEqual({ role: "editor", max_uses: -1, expires_hours: 168 });
});

test("a refusal keeps the server's reason, or says what failed", async () => {
  await loadTexts(["organization"]);
  answerWith(410, { success: false, message: "Too late", error_code: "INVITATION_EXPIRED" });
  // The catch turns the rejection into a value. If the call succeeded by mistake, its answer would
  // land here and lack the expected error code.
  const refused = await OrganizationInvitationApi.acceptInvitation("t").catch((error: unknown) => error);
  expect(getInvitationErrorDetails(refused)).toMatchObject({
    errorCode: "INVITATION_EXPIRED",
    status: 410,
    message: "Too late",
  });
  // A failure without a message: `failureText` has to fall back to the words passed to it.
  answerWith(200, { success: false });
  const failed = await OrganizationInvitationApi.cancelInvitation("o", "i").catch((error: unknown) => error);
  expect(failureText(failed, "邀请取消失败")).toBe("邀请取消失败");
  // A success without data has to read as an empty list, not as undefined.
  answerWith(200, { success: true });
  expect(await OrganizationInvitationApi.listMyPendingInvitations()).toEqual([]);
});

// The rows put the sign of a missing sign-in in different places: a nested status, the error's
// message, and the message of a body under `data`. The last row is a bare string, which has no
// fields to read, so its wording doesn't count.
test.each([
  [{ response: { status: 401 } }, true],
  [new Error("请先登录"), true],
  [{ data: { message: "UNAUTHORIZED" } }, true],
  [new Error("offline"), false],
  ["unauthorized", false],
])("%o asks for a sign-in: %s", (error, expected) => {
  expect(isInvitationUnauthorizedError(error)).toBe(expected);
});

test.each<[Partial<OrganizationInvitation>, string[]]>([
  [{ invite_type: "phone", invited_user_id: "u" }, ["手机号 u"]],
  [{ invite_type: "phone", invite_phone: "139", invited_user_nickname: " Ada " }, ["Ada", "手机号 139"]],
  [{ invite_type: "direct", invited_user_id: "u", invited_user_phone: "139" }, ["139", "用户id u"]],
  [{ invite_type: "direct" }, ["成员信息不可用"]],
  [{ invite_type: "email", email: "a@b.c" }, ["a@b.c"]],
  [{ invite_type: "link" }, ["链接邀请"]],
])("%o is shown as %s", async (invitation, expected) => {
  await loadTexts(["organization"]);
  const label = getInvitationDisplayLabel(
    invitation as OrganizationInvitation,
    i18n.getFixedT("zh-CN", "organization"),
  );
  // The values come in the order title, detail. In the first row there is no nickname, so the
  // phone text, filled with the user's id for want of a number, becomes the title and stands
  // alone.
  expect(Object.values(label)).toEqual(expected);
});

const token = "abcdefghijklmnop-_12";

// The second row ends the token at the question mark, which the pattern doesn't take. "short" does
// match the pattern but fails `isValidInvitationToken`, so it gives null as well.
test.each([
  [token, token],
  [`  Join us: https://norvane.example/invite/${token}?from=mail, see you`, token],
  [`http://norvane.localhost:47800/?invite=${token}`, token],
  ["https://norvane.example/invite/short", null],
  ["come and join", null],
])("in %o the token is %s", (text, expected) => {
  expect(findInvitationToken(text)).toBe(expected);
});
