/*
 * Checks in temporary folders that a signing key outlives reloading and is replaced once its file
 * is emptied, and that encrypted text opens only unaltered and for its own purpose.
 */
import { mkdtempSync, rmSync, statSync, truncateSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { loadSecrets } from "./secrets.ts";

it("keeps its key, but never signs with one that a full disk or a power cut has emptied", () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-secrets-"));
  const file = join(folder, "signing-key");
  // Loads anew on each call, so equal signatures show that the key came from the file.
  const sign = () => loadSecrets(folder).sign("test", "text");
  const signature = sign();
  expect(sign()).toBe(signature);
  expect(statSync(file).mode & 0o777).toBe(0o600);

  truncateSync(file, 0);
  const renewed = sign();
  expect(statSync(file).size).toBe(32);
  expect(sign()).toBe(renewed);
  rmSync(folder, { recursive: true });
});

it("reads what it has encrypted, for the same purpose only and unless somebody changed it", () => {
  const folder = mkdtempSync(join(tmpdir(), "norvane-secrets-"));
  const secrets = loadSecrets(folder);
  const encrypted = secrets.encrypt("keys", "sk-密钥");
  expect(encrypted).not.toBe(secrets.encrypt("keys", "sk-密钥"));
  expect(loadSecrets(folder).decrypt("keys", encrypted)).toBe("sk-密钥");
  expect(secrets.decrypt("other", encrypted)).toBeNull();
  // The first character carries the nonce's top six bits, so swapping it changes the nonce and the
  // tag no longer fits.
  const forged = (encrypted.startsWith("A") ? "B" : "A") + encrypted.slice(1);
  expect(secrets.decrypt("keys", forged)).toBeNull();
  expect(secrets.decrypt("keys", "")).toBeNull();
  rmSync(folder, { recursive: true });
});
