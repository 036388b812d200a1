import { hasHiddenLetters } from "#protocol/hiddenLetters.ts";
import type { SkillDoubt } from "#protocol/host/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import { SKILL_MD } from "#protocol/skills/files.ts";
import { hiddenCommentsIn } from "#protocol/skills/hiddenComments.ts";
import { shorten } from "#protocol/shorten.ts";
import type { CollectedFile } from "./collect.ts";

const MOST = 100;

const SCRIPT = /\.(py|sh|bash|zsh|js|mjs|cjs|ts|rb|pl|php|lua|ps1|bat|cmd|vbs|exe|dll|so|dylib|jar|wasm)$/i;
/** How programs begin: "#!", and those for Linux, Windows and macOS. */
const PROGRAMS = ["2321", "7f454c46", "4d5a", "cffaedfe", "cafebabe"];

/** Looked for only where a word begins: from each letter of a long text it takes several times as long. */
const ENCODED = /(?<![a-z0-9+/])[a-z0-9+/]{200}|(\\x[\da-f]{2}){40,}/i;
const PIPED = /\b(curl|wget)\b[^\n|]{0,500}\|\s*(sudo\s+)?(ba|z|da|k)?sh\b|\biex\s*\(/i;
const ADDRESS = /\bhttps?:\/\/([a-z\d.-]+)/gi;

/** What a person should see before they take in what a stranger wrote. */
export function findDoubts(files: readonly CollectedFile[], slug: string): SkillDoubt[] {
  const text = files.find(({ path }) => path === SKILL_MD);
  const keys = describeSkill(text ? textOf(text) : "", slug).requires?.env ?? [];
  const doubts: SkillDoubt[] = keys.map((detail) => ({ kind: "wants_key", detail }));
  const hosts = new Map<string, string>();
  for (const file of files) {
    const { path, bytes, isText } = file;
    const start = Buffer.from(bytes.subarray(0, 4)).toString("hex");
    if (SCRIPT.test(path) || PROGRAMS.some((mark) => start.startsWith(mark)))
      doubts.push({ kind: "script", path });
    if (!isText) continue;
    const words = textOf(file);
    if (hasHiddenLetters(words)) doubts.push({ kind: "invisible_characters", path });
    const comment = /\.(md|markdown|txt)$/i.test(path) ? hiddenCommentsIn(words) : "";
    if (comment) doubts.push({ kind: "hidden_comment", path, detail: cut(comment) });
    if (ENCODED.test(words)) doubts.push({ kind: "encoded_text", path });
    const piped = PIPED.exec(words)?.[0];
    if (piped) doubts.push({ kind: "pipe_to_shell", path, detail: cut(piped) });
    for (const [, host = ""] of words.matchAll(ADDRESS))
      if (hosts.size < MOST && !hosts.has(host.toLowerCase())) hosts.set(host.toLowerCase(), path);
  }
  for (const [detail, path] of hosts) doubts.push({ kind: "foreign_address", path, detail });
  return doubts.slice(0, MOST);
}

/** Cuts a text so that one sees that there is more. */
const cut = (text: string) => shorten(text, 300);

const textOf = ({ bytes }: CollectedFile) => Buffer.from(bytes).toString();
