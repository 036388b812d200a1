import type { SensitiveCategory } from "./agent/decisionReason.ts";

const BY_NAME: [SensitiveCategory, RegExp][] = [
  ["keys", /^id_(rsa|dsa|ecdsa|ed25519)(_sk)?$/i],
  ["keys", /\.(pem|key|ppk|p12|pfx|jks|keystore|kdbx)$/i],
  ["credentials", /^(\.netrc|\.git-credentials|\.pgpass|\.htpasswd|\.pypirc)$/i],
  ["environment", /^\.env(rc|\..+)?$/i],
];
/** Shown to everybody who reads the repository. */
const MERE_EXAMPLES = /^\.env(\..+)?\.(example|sample|template|dist|defaults?)$/i;

/** What a file of this name holds, wherever it lies; nothing for most files. */
export const secretKindOfName = (name: string): SensitiveCategory | undefined =>
  MERE_EXAMPLES.test(name) ? undefined : BY_NAME.find(([, pattern]) => pattern.test(name))?.[0];
