import { humanizeSkillName, isSkillName, plainSkillSlug, slugifySkillName } from "./names.ts";

/**
 * What stands between the two "---" at the top of a SKILL.md. Each edit changes only the lines it is about: whatever
 * else people wrote there stays as it is, down to its blanks.
 */
export interface SkillFrontmatter {
  name: string;
  displayName: string;
  description: string;
  version: string;
  /** What stands below the frontmatter. */
  body: string;
  /** The keys as they are written, nested ones, too; one that stands at the margin comes first. */
  rawFrontmatter: Record<string, string>;
}

export function parseSkillFrontmatter(text: string): SkillFrontmatter {
  const parts = takeApart(text);
  if (!parts)
    return { name: "", displayName: "", description: "", version: "", body: text.trim(), rawFrontmatter: {} };
  const entries = entriesOf(parts.lines);
  // a later one replaces an earlier one, and those at the margin all others
  const ordered = [...entries.filter(({ indent }) => indent > 0), ...entries.filter(isAtMargin)];
  const rawFrontmatter = Object.fromEntries(ordered.map(({ key, value }) => [key, value]));
  const of = (key: string) => (Object.hasOwn(rawFrontmatter, key) ? rawFrontmatter[key]! : "");
  const name = of("name");
  return {
    name,
    displayName:
      of("displayName") ||
      of("display_name") ||
      (isSkillName(name) ? humanizeSkillName(plainSkillSlug(name)) : name),
    description: of("description"),
    version: of("version"),
    body: parts.after.replace(/^---.*/, "").trim(),
    rawFrontmatter,
  };
}

/** A list in it, such as the programs that the skill needs: "[jq, curl]", or each on a line of its own with a dash. */
export function listInFrontmatter(text: string, key: string): string[] {
  const lines = takeApart(text)?.lines ?? [];
  const entry = entriesOf(lines).findLast((each) => each.key === key);
  if (!entry) return [];
  const rest = lines.slice(entry.end);
  const length = rest.findIndex((line) => !/^\s*-\s/.test(line));
  const items = entry.value
    ? entry.value.replace(/^\[(.*)\]$/s, "$1").split(",")
    : rest.slice(0, length < 0 ? undefined : length).map((line) => line.replace(/^\s*-\s+/, ""));
  return items.map((item) => unquote(item.trim())).filter(Boolean);
}

/** Takes the version out of a skill's text, as versions have numbers of their own beside it. */
export function removeFrontmatterVersion(text: string): string {
  return edit(text, (lines) => {
    const parents: Entry[] = [];
    const versions = entriesOf(lines).filter((entry) => {
      while (parents.length > 0 && parents.at(-1)!.indent >= entry.indent) parents.pop();
      const parent = parents.at(-1);
      if (entry.value === "") parents.push(entry);
      const isOfSkill = entry.indent === 0 || (parent?.key === "metadata" && parent.indent === 0);
      return entry.key === "version" && isOfSkill;
    });
    return replaceEach(lines, versions, () => []);
  });
}

export function setFrontmatterName(text: string, newName: string): string {
  const name = newName.trim();
  if (!isSkillName(name)) return text;
  return edit(text, (lines) => {
    const names = entriesOf(lines).filter((entry) => isAtMargin(entry) && entry.key === "name");
    const line = `name: ${name}`;
    return names.length > 0 ? replaceEach(lines, names, () => [line]) : [line, ...lines];
  });
}

/** Gives a skill's text a description where it lacks one, as agents choose skills by it. */
export function ensureFrontmatterDescription(text: string): string {
  const { description, displayName, name } = parseSkillFrontmatter(text);
  const words = displayName.trim() || humanizeSkillName(name) || name.trim();
  if (description.trim() || !words) return text;
  return edit(text, (lines) => setDescription(lines, quote(words), (entry) => entry.key === "name"));
}

/** A SKILL.md as the skill is published and lies on people's computers: its name is that of its folder. */
export function normalizeSkillMd(text: string, slug: string): string {
  const { name, displayName } = parseSkillFrontmatter(text);
  const named = setFrontmatterName(removeFrontmatterVersion(text), slug);
  // one that was written for people goes on as the name that they see
  const isLost = name && !isSkillName(name) && parseSkillFrontmatter(named).displayName !== displayName;
  return ensureFrontmatterDescription(
    isLost ? edit(named, (lines) => setDisplayName(lines, asScalar(displayName))) : named,
  );
}

/** Gives the skill another name for people, and what was derived from the old one follows. */
export function applySkillDisplayName(text: string, newName: string): string {
  const displayName = newName.trim();
  if (!displayName) return text;
  const old = parseSkillFrontmatter(text);
  const [oldName, oldDescription] = [old.displayName.trim(), old.description.trim()];
  const parts = takeApart(text);
  if (!parts) return retitle(text, oldName, displayName);

  const slug = slugifySkillName(displayName);
  const scalar = asScalar(displayName);
  let { lines } = parts;
  if (slug !== "skill") {
    const names = entriesOf(lines).filter((entry) => isAtMargin(entry) && entry.key === "name");
    const line = `name: ${slug}`;
    lines = names.length > 0 ? replaceEach(lines, names, () => [line]) : [line, ...lines];
  }
  if (!oldDescription || oldDescription === oldName)
    lines = setDescription(lines, scalar, (entry) => isAtMargin(entry) && entry.key === "name");
  lines = setDisplayName(lines, scalar);
  const [marker = "", ...body] = parts.after.split(/(?<=\n)/);
  return [
    parts.before,
    ...lines.map((line) => `${line}\n`),
    marker,
    retitle(body.join(""), oldName, displayName),
  ].join("");
}

/** A line with a key, and those that its value goes on in. */
interface Entry {
  key: string;
  value: string;
  indent: number;
  start: number;
  end: number;
}

const isAtMargin = ({ indent }: Entry) => indent === 0;

/** Most letters that are read for a skill's settings: nobody writes more there by hand. */
const MOST_LETTERS = 64 * 1024;

/** `after` begins with the closing marker. */
function takeApart(text: string): { before: string; lines: string[]; after: string } | null {
  const opening = /^\s*---[^\S\n]*\n/.exec(text);
  if (!opening) return null;
  const before = opening[0];
  const rest = text.slice(before.length);
  const closing = /^---[^\S\n]*$/m.exec(rest);
  if (!closing || closing.index > MOST_LETTERS) return null;
  return {
    before,
    lines: rest.slice(0, closing.index).split("\n").slice(0, -1),
    after: rest.slice(closing.index),
  };
}

function edit(text: string, change: (lines: string[]) => string[]): string {
  const parts = takeApart(text);
  if (!parts) return text;
  const lineEnd = parts.before.endsWith("\r\n") ? "\r" : "";
  const lines = change(parts.lines).map((line) =>
    lineEnd && !line.endsWith(lineEnd) ? line + lineEnd : line,
  );
  return [parts.before, ...lines.map((line) => `${line}\n`), parts.after].join("");
}

function entriesOf(lines: string[]): Entry[] {
  const entries: Entry[] = [];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!;
    const colon = line.indexOf(":");
    if (colon < 1 || !line.slice(0, colon).trim()) continue;
    const [indent, start] = [indentOf(line), at];
    const first = line.slice(colon + 1).trim();
    // a value goes on in the lines that stand deeper; without one, these are keys of their own
    while (first && at + 1 < lines.length && (isBlank(lines[at + 1]!) || indentOf(lines[at + 1]!) > indent))
      at += 1;
    while (at > start && isBlank(lines[at]!)) at -= 1;
    const more = lines.slice(start + 1, at + 1).map((each) => each.trim());
    entries.push({
      key: line.slice(0, colon).trim(),
      value: joinValue(first, more),
      indent,
      start,
      end: at + 1,
    });
  }
  return entries;
}

const isBlank = (line: string) => line.trim() === "";
const indentOf = (line: string) => line.length - line.trimStart().length;

function joinValue(first: string, more: string[]): string {
  if (/^\|[-+\d]*$/.test(first)) return more.join("\n");
  const words = /^>[-+\d]*$/.test(first) ? more : [first, ...more];
  return unquote(words.join(" ").trim());
}

function unquote(value: string): string {
  const [, quoteSign, inner = ""] = /^(["'])(.*)\1$/s.exec(value) ?? [];
  if (quoteSign === '"') return inner.replace(/\\(["\\])/g, "$1");
  return quoteSign ? inner : value;
}

function replaceEach(lines: string[], entries: Entry[], by: (entry: Entry) => string[]): string[] {
  const starts = new Map(entries.map((entry) => [entry.start, entry]));
  const replaced: string[] = [];
  for (let at = 0; at < lines.length;) {
    const entry = starts.get(at);
    replaced.push(...(entry ? by(entry) : [lines[at]!]));
    at = entry?.end ?? at + 1;
  }
  return replaced;
}

function insertAfter(lines: string[], entry: Entry | undefined, added: string[]): string[] {
  const at = entry?.end ?? 0;
  return [...lines.slice(0, at), ...added, ...lines.slice(at)];
}

/** Writes a skill's description. One at the margin is replaced; a nested one belongs to something else. */
function setDescription(lines: string[], scalar: string, isName: (entry: Entry) => boolean): string[] {
  const entries = entriesOf(lines);
  const line = `description: ${scalar}`;
  const old = entries.filter((entry) => isAtMargin(entry) && entry.key === "description");
  if (old.length > 0) return replaceEach(lines, old, () => [line]);
  return insertAfter(lines, entries.find(isName), [line]);
}

function setDisplayName(lines: string[], scalar: string): string[] {
  const entries = entriesOf(lines);
  const old = entries.filter(({ key }) => key === "displayName" || key === "display_name");
  if (old.length > 0)
    return replaceEach(lines, old, ({ key, indent }) => [`${" ".repeat(indent)}${key}: ${scalar}`]);
  const own = entries.find(({ key, value }) => key === "norvane" && value === "");
  if (own) return insertAfter(lines, own, [`${" ".repeat(own.indent + 2)}displayName: ${scalar}`]);
  const metadata = entries.find((entry) => isAtMargin(entry) && entry.key === "metadata");
  const nested = ["  norvane:", `    displayName: ${scalar}`];
  if (!metadata) return [...lines, "metadata:", ...nested];
  // nothing can be nested in one that stands on a single line
  return metadata.value === "" ? insertAfter(lines, metadata, nested) : [...lines, `displayName: ${scalar}`];
}

/** The heading that the text begins with, unless somebody has given it words of its own. */
function retitle(text: string, oldName: string, newName: string): string {
  return text.replace(/^(\s*#[^\S\n]+)([^\r\n]*)/, (whole, sign: string, title: string) =>
    !oldName || title.trim() === oldName ? sign + newName : whole,
  );
}

const quote = (text: string) => `"${text.replace(/[\\"]/g, "\\$&").replace(/\s+/g, " ")}"`;

/** A text in YAML, without quotes where nobody could take it for anything but text. */
const asScalar = (text: string) =>
  /^\p{L}[\p{L}\p{N} ()/_.-]*$/u.test(text) && !/^(true|false|null|yes|no|on|off)$/i.test(text)
    ? text
    : quote(text);
