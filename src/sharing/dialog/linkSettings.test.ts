/*
 * Checks `linkSettings` with a table of cases, each giving the link as it is, one choice, and the
 * whole settings object that should be sent.
 */
import { expect, test } from "vitest";
import type { ResourceType, ShareLink } from "#protocol/api/resource.ts";
import { type LinkChoice, linkSettings } from "./linkSettings.ts";

/**
 * Passed in instead of the real clock, so that the hours left are exact: `link` ends at 12:00 on
 * the same day, which makes `expire_hours` 12.
 */
const NOW = Date.parse("2027-01-01T00:00:00Z");
const link: ShareLink = {
  share_id: "a",
  share_type: "public",
  permission: "view",
  allow_download: true,
  allow_copy: false,
  has_password: true,
  expires_at: "2027-01-01T12:00:00Z",
  created_at: "2026-12-31T12:00:00Z",
};
/**
 * What a new link gets when nothing else is chosen. Cases spread it first and then override what
 * differs.
 */
const open = { permission: "view", expire_hours: null, allow_download: true, allow_copy: true };

test.for<{
  name: string;
  type?: ResourceType;
  current: ShareLink | null;
  choice: LinkChoice;
  sent: object;
}>([
  {
    name: "a new link",
    current: null,
    choice: { scope: "public" },
    sent: { ...open, share_type: "public" },
  },
  {
    name: "one choice leaves all others, and the password",
    current: link,
    choice: { allowCopy: true },
    sent: { ...open, share_type: "public", expire_hours: 12 },
  },
  {
    name: "a password goes away, and so does the end",
    current: link,
    choice: { password: "", expireHours: null },
    sent: { ...open, share_type: "public", allow_copy: false, password: "" },
  },
  {
    name: "nobody outside writes",
    current: { ...link, share_type: "organization", permission: "edit" },
    choice: { scope: "public" },
    sent: { ...open, share_type: "public", allow_copy: false, expire_hours: 12 },
  },
  {
    name: "a table is opened to everybody by somebody who knows it",
    type: "kivdata",
    current: null,
    choice: { scope: "public", acknowledgePublicExposure: true },
    sent: { ...open, share_type: "data", acknowledge_public_exposure: true },
  },
])("$name", ({ type = "kivdoc", current, choice, sent }) => {
  // `toEqual` compares the whole object, so a `password` sent without having been chosen would
  // fail the case, not only a wrong value.
  expect(linkSettings(type, current, choice, NOW)).toEqual(sent);
});
