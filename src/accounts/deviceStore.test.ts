/*
 * Runs the device store and the heartbeat together against a fake host bridge: `window.Norvane`
 * supplies token and identity, and passes API requests to the replaceable `answer`, while `sent`
 * records their paths. Tests change `answer` or the beacon's result and then wait for effects,
 * since heartbeats run in the background. Module state outlives a test, so the hooks stop the
 * timer and run the logout resets.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DEVICE } from "#protocol/api/device.ts";
import type { ApiProxyRequest } from "#protocol/host/http.ts";
import { whenDeviceIdentityReady } from "#src/services/deviceIdentity.ts";
import { runAllResetActions } from "#src/services/resets.ts";
import { startDeviceHeartbeat, stopDeviceHeartbeat } from "./deviceHeartbeat.ts";
import { useDeviceStore } from "./deviceStore.ts";

const laptop = { id: "laptop", name: "Laptop", fingerprint: "print", status: "online" };
const identity = { fingerprint: "print", name: "Laptop", platform: "linux", arch: "x64", osVersion: "6" };
const beacon = vi.fn<typeof navigator.sendBeacon>();

let answer: (path: string) => Promise<{ status: number; data?: unknown }>;
const sent: string[] = [];

beforeEach(async () => {
  sent.length = 0;
  answer = async () => ({ status: 200, data: laptop });
  vi.spyOn(console, "warn").mockReturnValue();
  navigator.sendBeacon = beacon.mockReset().mockReturnValue(true);
  window.Norvane = {
    auth: { getAccessToken: async () => ({ success: true, token: "token" }) },
    desktop: { getDeviceIdentity: async () => identity },
    async apiRequest({ url }: ApiProxyRequest) {
      // Without the `/api` prefix the path can be compared with the bare `DEVICE` constants.
      const path = new URL(url).pathname.replace("/api", "");
      sent.push(path);
      const { status, data } = await answer(path);
      return { status, headers: {}, data: { success: status === 200, data } };
    },
  } as never;
  // A beat without a fingerprint sends nothing, so the identity has to be there before a test
  // starts.
  await whenDeviceIdentityReady();
});
afterEach(async () => {
  stopDeviceHeartbeat();
  await runAllResetActions("logout");
  delete window.Norvane;
});

test("a registration that ends after its user has left belongs to nobody", async () => {
  const late = Promise.withResolvers<{ status: number; data: unknown }>();
  answer = () => late.promise;
  const registration = useDeviceStore.getState().registerDevice();
  // The logout must fall between the request and its answer; only then does the registration find
  // the account changed.
  await vi.waitFor(() => expect(sent).toEqual([DEVICE.REGISTER]));
  await runAllResetActions("logout");
  late.resolve({ status: 200, data: laptop });
  expect(await registration).toBe(false);
  expect(useDeviceStore.getState()).toMatchObject({ registered: false, currentDevice: null, devices: [] });
});

test("a device that was removed from the account while it works is back with the next heartbeat", async () => {
  // Only the heartbeat gets the 404. The first beat doesn't wait for the interval, and its refusal
  // leads to a registration, which fills `currentDevice`.
  answer = async (path) => (path === DEVICE.HEARTBEAT ? { status: 404 } : { status: 200, data: laptop });
  startDeviceHeartbeat();
  await vi.waitFor(() => expect(useDeviceStore.getState().currentDevice).toEqual(laptop));
});

test("a closing window reports the device offline, by a request of its own when the browser takes no beacon", async () => {
  startDeviceHeartbeat();
  // The token is remembered before the first beat goes out, so once that beat is seen the closing
  // report has a token.
  await vi.waitFor(() => expect(sent).toContain(DEVICE.HEARTBEAT));
  window.dispatchEvent(new Event("pagehide"));
  const [url, body] = beacon.mock.lastCall!;
  expect(url).toMatch(new RegExp(`${DEVICE.OFFLINE}$`));
  expect(JSON.parse(await (body as Blob).text())).toEqual({ fingerprint: "print", _token: "token" });

  // Replaces the synchronous fallback request; the error ends in the catch of `sendAndWait`.
  const send = vi.spyOn(XMLHttpRequest.prototype, "send").mockImplementation(() => {
    throw new Error("no network");
  });
  beacon.mockReturnValueOnce(false);
  window.dispatchEvent(new Event("pagehide"));
  expect(send).toHaveBeenCalledWith(JSON.stringify({ fingerprint: "print", _token: "token" }));
});

test("a window that closes while another is open leaves the device online", async () => {
  startDeviceHeartbeat();
  await vi.waitFor(() => expect(sent).toContain(DEVICE.HEARTBEAT));
  // A second channel of the same name plays the other window, as a channel object doesn't hear its
  // own messages.
  const other = new BroadcastChannel("norvane:device-windows");
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel reaches this origin alone
  const say = (kind: string) => other.postMessage({ kind, windowId: "other" });
  // The window's id is noted before the greeting is answered, so after this answer the page knows
  // that it isn't the last one.
  const greeted = new Promise((resolve) => other.addEventListener("message", resolve, { once: true }));
  say("here");
  await greeted;
  window.dispatchEvent(new Event("pagehide"));
  expect(beacon).not.toHaveBeenCalled();

  say("gone");
  // Nothing answers a goodbye, so the page is closed repeatedly until it has arrived.
  await vi.waitFor(() => {
    window.dispatchEvent(new Event("pagehide"));
    expect(beacon).toHaveBeenCalled();
  });
  other.close();
});
