/*
 * Runs the lease registry against a server that does not answer, moving fake time forward by hand.
 * Whether a connection counts as open is read from the services store, where the registry reports
 * each shared document under its key. The tests cover shared leases and delayed closing, unsent
 * edits, token renewal, and keys that clash.
 */
import { expect, it, vi } from "vitest";
import { apiService } from "#src/services/api.ts";
import { useCollabServicesStore } from "../collabServices.ts";
import { acquireSharedCollabProvider } from "./registry.ts";
import { optionsOf, withSilentServer } from "./testing.ts";

withSilentServer();
const options = optionsOf("notes");
const isOpen = () => "notes" in useCollabServicesStore.getState().services;

it("keeps one connection for all views of a document, and for a moment after the last", () => {
  const [one, other] = [
    acquireSharedCollabProvider("notes", options),
    acquireSharedCollabProvider("notes", options),
  ];
  expect(other.provider).toBe(one.provider);
  one.release();
  // A second release of the same lease must not count against the other holder, so the connection
  // is still open a minute later.
  one.release();
  vi.advanceTimersByTime(60_000);
  expect(isOpen()).toBe(true);

  other.release();
  // One second is shorter than the release delay, so the next holder gets the same provider, and
  // the pending close must not fire afterwards.
  vi.advanceTimersByTime(1_000);
  const next = acquireSharedCollabProvider("notes", options);
  expect(next.provider).toBe(one.provider);
  vi.advanceTimersByTime(60_000);
  expect(isOpen()).toBe(true);

  next.release();
  vi.advanceTimersByTime(60_000);
  expect(isOpen()).toBe(false);
  expect(next.provider.getState().status).toBe("initial");
});

it("stays connected while the only copy of an edit is on its way", () => {
  const { provider, release } = acquireSharedCollabProvider("notes", options);
  provider.getYDoc().getText("body").insert(0, "unsent");
  release();
  vi.advanceTimersByTime(60_000);
  expect(isOpen()).toBe(true);
});

it("gets a renewed token as soon as the way to the backend is back, and keeps it", async () => {
  const ensure = vi.spyOn(apiService, "ensureAccessToken").mockResolvedValue("first");
  const refresh = vi.spyOn(apiService, "refreshAccessTokenWithLock").mockRejectedValue(new Error("offline"));
  const onTokenRefreshRequired = vi.fn();
  const lease = acquireSharedCollabProvider("notes", { ...options, onTokenRefreshRequired });
  const update = vi.spyOn(lease.provider, "updateToken");

  lease.provider.handleStatelessMessage('{"type":"token_refresh_required"}');
  await vi.advanceTimersByTimeAsync(12_000);
  // Each failed refresh is followed by a pause, and three tries fit into 12 seconds.
  expect(refresh).toHaveBeenCalledTimes(3);
  ensure.mockResolvedValue("renewed by another window");
  await vi.advanceTimersByTimeAsync(5_000);
  // Neither update reaches the provider: the first repeats the token the lease came with, the
  // second is empty.
  lease.update({ ...options });
  lease.update({ ...options, token: "" });
  expect(update.mock.calls).toEqual([["renewed by another window"]]);
  expect(onTokenRefreshRequired).toHaveBeenCalledOnce();
});

it("never lets one key stand for two documents", () => {
  acquireSharedCollabProvider("notes", options);
  expect(() => acquireSharedCollabProvider("notes", { ...options, documentName: "diary" })).toThrow("notes");
});
