import { MEMORY_LENGTH } from "#protocol/api/memory.ts";
import { hasHiddenLetters } from "#protocol/hiddenLetters.ts";

const SECRETS = [
  /-----BEGIN [A-Z ]*PRIVATE KEY/,
  // as many services mark theirs
  /\b(?:sk|pk|rk|ghp|gho|ghs|github_pat|glpat|xox[abprs]|AKIA|AIza|ya29|hf|npm)[-_]?[A-Za-z0-9_-]{16,}/,
  /\beyJ[\w-]{10,}\.[\w-]{10,}\./,
  /\b(?:password|passwd|passphrase|pin|secret|token|api[ _-]?key|passwort|kennwort|mot de passe|contraseña)\b["']?\s*(?:is|=|:|ist|est|es|lautet)\s*\S{4,}/i,
  /(?:密码|口令|密碼|密钥|金鑰|パスワード|비밀번호)\s*(?:是|为|為|は|은|는|[:：=])\s*\S{4,}/,
  // letters and digits mixed as no word mixes them
  /(?<![\w/-])(?=[A-Za-z0-9+_=]*\d[A-Za-z0-9+_=]*[A-Za-z][A-Za-z0-9+_=]*\d)(?=[A-Za-z0-9+_=]*[A-Z])(?=[A-Za-z0-9+_=]*[a-z])[A-Za-z0-9+_=]{24,}/,
];

const looksSecret = (text: string): boolean => SECRETS.some((pattern) => pattern.test(text));

/** A text as it can be noted; nothing for what must not be. */
export function noteable(text: string): string | null {
  const trimmed = text.trim();
  if (!trimmed || hasHiddenLetters(trimmed) || looksSecret(trimmed)) return null;
  return trimmed.length > MEMORY_LENGTH ? `${trimmed.slice(0, MEMORY_LENGTH - 1)}…` : trimmed;
}
