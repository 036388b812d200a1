import { bundleHashOf, sha256 } from "#machine/skillBundle.ts";
import type { PublishSkillRequest, SkillPackage, SkillVersion } from "#protocol/api/skills.ts";
import { SKILLS } from "#protocol/api/skills.ts";
import {
  findSamePath,
  hasSkillMd,
  isIgnoredInSkill,
  isSafeSkillPath,
  SKILL_LIMITS,
  SKILL_MD,
} from "#protocol/skills/files.ts";
import { normalizeSkillMd } from "#protocol/skills/frontmatter.ts";
import {
  formatSkillVersion,
  suggestNextSkillVersion,
  validateNewSkillVersion,
} from "#protocol/skills/skillSemver.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { isoTime } from "../core/time.ts";
import { skillFailure } from "./failures.ts";
import { FILE_CONTEXT, type GivenFiles, type SkillRow, type StoredFile, type VersionRow } from "./schema.ts";

/** Files that have come whole, and are safe to be written on any computer. */
export interface CheckedFiles {
  files: { path: string; sha256: string; content: Buffer; isText: boolean }[];
  /** A mark of the files: the same for the same ones, in whatever order they came. */
  bundleHash: string;
  docContent: string;
}

export function checkFiles(given: GivenFiles): CheckedFiles {
  const files = given
    .filter(({ path }) => !isIgnoredInSkill(path))
    .map(({ path, content, encoding }) => {
      const bytes = Buffer.from(content, encoding ?? "utf8");
      return { path, sha256: sha256(bytes), content: bytes, isText: encoding === undefined };
    });
  if (!hasSkillMd(files)) throw skillFailure("NO_SKILL_MD");
  const paths = files.map(({ path }) => path);
  const unsafe = paths.find((path) => !isSafeSkillPath(path)) ?? findSamePath(paths);
  if (unsafe !== undefined) throw skillFailure("UNSAFE_PATH", { values: { path: unsafe.slice(0, 200) } });
  const total = files.reduce((sum, { content }) => sum + content.length, 0);
  const isLarge = ({ content, isText }: (typeof files)[number]) =>
    isText && content.length > SKILL_LIMITS.textBytes;
  if (files.length > SKILL_LIMITS.files || total > SKILL_LIMITS.totalBytes || files.some(isLarge))
    throw skillFailure("SKILL_TOO_LARGE");
  return describeFiles(files);
}

/** Names a skill's files: it is called so from now on, also in its own words. */
export function nameFiles({ files }: CheckedFiles, slug: string): CheckedFiles {
  return describeFiles(
    files.map((file) => {
      if (file.path !== SKILL_MD) return file;
      const content = Buffer.from(normalizeSkillMd(file.content.toString(), slug));
      return { ...file, content, sha256: sha256(content) };
    }),
  );
}

const describeFiles = (files: CheckedFiles["files"]): CheckedFiles => ({
  files,
  bundleHash: bundleHashOf(files),
  docContent: files.find(({ path }) => path === SKILL_MD)!.content.toString(),
});

/** A content that the skill has already isn't stored a second time. */
export async function storeFiles(
  { db, storage }: Pick<Backend, "db" | "storage">,
  owner: Pick<SkillRow, "id" | "organization_id" | "user_id">,
  { files }: CheckedFiles,
): Promise<StoredFile[]> {
  const earlier = db.all<
    Pick<VersionRow, "files">
  >`SELECT files FROM skill_versions WHERE skill_id = ${owner.id}`;
  const stored = new Map<string, Promise<string>>(
    earlier
      .flatMap((version) => JSON.parse(version.files) as StoredFile[])
      .map((file) => [file.sha256, Promise.resolve(file.file_id)]),
  );
  const store = async ({ path, content, isText }: (typeof files)[number]) => {
    const content_type = isText ? "text/plain; charset=utf-8" : "application/octet-stream";
    const { organization_id, user_id } = owner;
    const file = { name: path.split("/").at(-1)!, content_type, content, organization_id, user_id };
    return (await storage.add(file, FILE_CONTEXT, owner.id)).file_id;
  };
  return Promise.all(
    files.map(async (file) => {
      const { path, sha256, content, isText } = file;
      const known = stored.get(sha256) ?? store(file);
      stored.set(sha256, known);
      const content_type = isText ? "text/plain" : "application/octet-stream";
      return { path, sha256, size: content.length, content_type, file_id: await known };
    }),
  );
}

export function addVersion(
  { db, now }: Pick<Backend, "db" | "now">,
  skill: Pick<SkillRow, "id">,
  { files, bundleHash, docContent }: Omit<CheckedFiles, "files"> & { files: StoredFile[] },
  {
    version_label,
    visibility,
    change_note,
    is_draft = false,
    is_copy = false,
  }: Omit<PublishSkillRequest, "files" | "organization_id">,
): number {
  const { seq } = db.get<{ seq: number }>`SELECT coalesce(max(seq), 0) + 1 AS seq FROM skill_versions
    WHERE skill_id = ${skill.id}`!;
  db.run`INSERT INTO skill_versions
      (skill_id, seq, label, note, visibility, is_draft, is_copy, files, bundle_sha256, doc_content, published_at)
    VALUES (${skill.id}, ${seq}, ${version_label}, ${change_note}, ${visibility}, ${Number(is_draft)}, ${Number(is_copy)},
      ${JSON.stringify(files)}, ${bundleHash}, ${docContent}, ${isoTime(now())})`;
  return seq;
}

/** Refuses a label that isn't the next one, and says which was the last. */
export function requireNextLabel(backend: Pick<Backend, "db">, skill: Pick<SkillRow, "id">, label: string) {
  const published = versionsOf(backend, skill, true).filter(({ is_draft }) => !is_draft);
  const problem = validateNewSkillVersion(
    label,
    published.map((version) => version.label),
  );
  if (problem === "invalid") throw skillFailure("INVALID_VERSION");
  const latest = published[0]?.label ?? "";
  if (problem)
    throw skillFailure("SKILL_VERSION_CONFLICT", { values: { latest }, data: { latest_version: latest } });
}

export const nextLabel = (backend: Pick<Backend, "db">, skill: Pick<SkillRow, "id">): string =>
  formatSkillVersion(suggestNextSkillVersion(versionsOf(backend, skill, true).map(({ label }) => label)));

/** What is known of a skill's version without what its files hold. */
export type VersionSummary = Omit<VersionRow, "files" | "doc_content">;

/**
 * The versions of a skill that this person may read, the newest first. Others than its author see what was published
 * for them.
 */
export const versionsOf = ({ db }: Pick<Backend, "db">, { id }: Pick<SkillRow, "id">, isAuthor: boolean) =>
  db.all<VersionSummary>`SELECT skill_id, seq, label, note, visibility, is_draft, is_copy, bundle_sha256, published_at
    FROM skill_versions WHERE skill_id = ${id} AND (${Number(isAuthor)} OR (visibility <> 'private' AND NOT is_draft))
    ORDER BY seq DESC`;

export function readVersion(
  backend: Pick<Backend, "db">,
  skill: Pick<SkillRow, "id">,
  seq: number,
  isAuthor: boolean,
): VersionRow {
  if (!versionsOf(backend, skill, isAuthor).some((each) => each.seq === seq)) throw failure("NOT_FOUND");
  return backend.db
    .get<VersionRow>`SELECT * FROM skill_versions WHERE skill_id = ${skill.id} AND seq = ${seq}`!;
}

export const versionRecordOf = ({
  seq,
  label,
  note,
  is_draft,
  is_copy,
  published_at,
}: VersionSummary): SkillVersion => ({
  version_seq: seq,
  version_label: label,
  change_note: note,
  review_status: is_draft ? "draft" : "published",
  is_copy: is_copy === 1,
  published_at,
});

export const packageOf = (
  { skill_id, seq, label, bundle_sha256, files }: VersionRow,
  isOwn: boolean,
): SkillPackage => ({
  skill_id,
  is_own: isOwn,
  version_seq: seq,
  version_label: label,
  bundle_sha256,
  files: (JSON.parse(files) as StoredFile[]).map(({ path, sha256, size, content_type }) => ({
    path,
    sha256,
    size,
    content_type,
    download_url: SKILLS.FILE(skill_id, String(seq), sha256),
  })),
});
