/*
 * Checks how a table of build settings becomes the addresses in use, and how paths and links are
 * put together from them. Most tests pass their own table to getRuntimeConfig, so they don't
 * depend on the real build. The last one goes through the configuration fixed at import and
 * therefore works out the front's address instead of naming it.
 */
import { expect, test, vi } from "vitest";
import { buildDocHtmlShareUrl, createInviteLink } from "./apiConfig.ts";
import {
  buildInviteUrl,
  getRuntimeConfig,
  isValidInvitationToken,
  joinApiUrl,
} from "./runtimeEndpointConfig.ts";

/**
 * Sixteen characters long; a later check cuts one off and expects a refusal.
 */
const token = "abcdefgh_1234567";
const api = { BUILD_API_BASE_URL: "https://a.example/api" };

// Only the fields named in a row are compared. In the first, an empty socket base counts as not
// given: https turns into wss and the /api path falls away.
test.each([
  [
    "everything follows from the API base",
    { ...api, BUILD_WS_BASE_URL: "" },
    {
      wsBaseUrl: "wss://a.example",
      apiOrigin: "https://a.example",
    },
  ],
  [
    "the same base twice, but for its slashes, is no conflict",
    { NORVANE_API_BASE_URL: " http://b.example/api/ ", BUILD_API_BASE_URL: "http://b.example/api" },
    { apiBaseUrl: "http://b.example/api" },
  ],
  [
    "the product's own key comes first",
    { ...api, NORVANE_WS_BASE_URL: "ws://own/", BUILD_WS_BASE_URL: "ws://build" },
    { wsBaseUrl: "ws://own" },
  ],
])("%s", (_name, table, expected) => {
  expect(getRuntimeConfig(table)).toMatchObject(expected);
});

// The last column is a piece of text that the error's message must contain.
test.each([
  ["no base", { BUILD_API_BASE_URL: "" }, "NORVANE_API_BASE_URL, BUILD_API_BASE_URL"],
  ["two different bases", { ...api, NORVANE_API_BASE_URL: "https://b.example/api" }, "b.example"],
  ["a base that ends elsewhere", { BUILD_API_BASE_URL: "https://a.example/v1" }, "https://a.example/v1"],
  ["a base that is no address", { BUILD_API_BASE_URL: "a.example/api" }, "API_BASE_URL"],
])("%s is an error that names what is wrong", (_name, table, named) => {
  expect(() => getRuntimeConfig(table)).toThrow(named);
});

test("invitations lead only where others can follow them safely", () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const accepted = [
    "https://norvane.example",
    "http://192.168.1.5:80",
    "http://10.0.0.1",
    "http://[fe80::1]",
    "http://[fd00::1]",
    "http://x.localhost",
  ];
  const refused = [
    "http://norvane.example",
    "http://127.0.0.2",
    "http://172.32.0.1",
    "http://[2001:db8::1]",
    "ftp://localhost",
  ];
  // A refused base doesn't throw: the configuration comes back without a public address, and one
  // warning is logged for each.
  const bases = [...accepted, ...refused].filter(
    (base) => getRuntimeConfig({ ...api, BUILD_PUBLIC_WEB_BASE_URL: base }).publicWebBaseUrl,
  );
  expect(bases).toEqual(accepted);
  expect(warn).toHaveBeenCalledTimes(refused.length);

  expect(buildInviteUrl("https://norvane.example/", ` ${token} `)).toBe(
    `https://norvane.example/invite/${token}`,
  );
  expect(() => buildInviteUrl("https://norvane.example", "../../admin-token")).toThrow(
    "Invalid invitation token",
  );
  // The check itself doesn't trim, so a leading space fails here, while buildInviteUrl above
  // accepts the padded token.
  expect([` ${token}`, token.slice(1), "a".repeat(65), 5].filter(isValidInvitationToken)).toEqual([]);
});

// A leading /api is dropped because the base already ends in it, but only as a whole segment:
// /apix stays.
test.each([
  ["/api/items", "/items"],
  ["items", "/items"],
  ["/api", ""],
  ["/apix", "/apix"],
])("the path %s stands below the base as %s", (path, joined) => {
  expect(joinApiUrl("https://a.example/api", path)).toBe(`https://a.example/api${joined}`);
});

test("links to the web front", () => {
  // Cutting the known end off an invite link leaves the front's address, whatever the build set.
  const front = createInviteLink(token).replace(`/invite/${token}`, "");
  // The slash in the id is encoded so that it stays one segment, and the missing share id leaves
  // no empty parameter.
  expect(buildDocHtmlShareUrl("a/b", "h", undefined, "f")).toBe(
    `${front}/shared/docs/a%2Fb/html/h?file_id=f`,
  );
});
