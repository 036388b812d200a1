/*
 * Registers the routes that list, read, download, publish, activate and upgrade a skill's
 * versions. A handler first settles who is signed in, then finds the skill by the id or key in the
 * path, and works from that row. Listing, reading and downloading pass on whether the person is
 * the author, which opens drafts and private versions. Publishing, activating and upgrading write
 * the chosen version_seq through changeSettings and only then announce the organization.
 */
import { z } from "zod";
import { SKILLS } from "#protocol/api/skills.ts";
import { describeSkill } from "#protocol/skills/describe.ts";
import type { Backend } from "../core/backend.ts";
import { failure } from "../core/failure.ts";
import { answer, pathId, readBody, readQuery, route } from "../core/http.ts";
import { isoTime } from "../core/time.ts";
import { announce, homeOf, placeOf, recordFor } from "./desk.ts";
import { files, MAX_BODY, visibility } from "./ownRoutes.ts";
import { latestOf, look, ownSkill, readSkill, versionUsed } from "./records.ts";
import { FILE_CONTEXT, type StoredDescription, type StoredFile } from "./schema.ts";
import { changeSettings } from "./settings.ts";
import {
  addVersion,
  checkFiles,
  nameFiles,
  nextLabel,
  packageOf,
  readVersion,
  requireNextLabel,
  storeFiles,
  versionRecordOf,
  versionsOf,
} from "./versions.ts";

const id = z.string().min(1).max(200);

/**
 * quick_use is measured by its JSON text, so brackets, quotes and commas count towards the 65,536
 * characters.
 */
const requests = {
  inOrganization: z.object({ organization_id: id }),
  version: z.object({ organization_id: id.optional() }),
  publish: z.object({
    version_label: z.string().trim().max(50),
    visibility,
    change_note: z.string().max(2_000).default(""),
    files,
    quick_use: z
      .array(z.unknown())
      .refine((items) => JSON.stringify(items).length <= 64 * 1024)
      .optional(),
    is_draft: z.boolean().default(false),
    is_copy: z.boolean().default(false),
  }),
  activate: z.object({ organization_id: id, version_seq: z.number().int() }),
  upgrade: z.object({
    organization_id: id,
    is_changed: z.boolean().default(false),
    resolution: z.enum(["keep_local", "accept_new", "fork_as_copy"]).optional(),
  }),
};

/** What a skill was and is: its versions, their files, and which one a person uses. */
export function versionRoutes(backend: Backend) {
  const { api, db, now, sessions, storage } = backend;

  api.get(route(SKILLS.VERSIONS, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = readSkill(backend, userId, pathId(c, "id"));
    const versions = versionsOf(backend, skill, skill.user_id === userId).map(versionRecordOf);
    return answer<typeof SKILLS.VERSIONS>(c, { versions });
  });

  api.get(route(SKILLS.VERSION, "id", "seq"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = readSkill(backend, userId, pathId(c, "id"));
    const isOwn = skill.user_id === userId;
    // Which version is in use depends on the place; without one in the query, the organization of
    // the skill itself is asked.
    const { organization_id = skill.organization_id } = readQuery(c, requests.version);
    const used = versionUsed(look(backend, { userId, organizationId: organization_id }, skill))?.seq;
    // Versions count from 1, so the 0 for "nothing in use" matches none and readVersion answers
    // NOT_FOUND. A seq that isn't a number becomes NaN and ends the same way.
    const seq = pathId(c, "seq") === "used" ? (used ?? 0) : Number(pathId(c, "seq"));
    return answer<typeof SKILLS.VERSION>(c, packageOf(readVersion(backend, skill, seq, isOwn), isOwn));
  });

  api.get(route(SKILLS.FILE, "id", "seq", "sha256"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = readSkill(backend, userId, pathId(c, "id"));
    const version = readVersion(backend, skill, Number(pathId(c, "seq")), skill.user_id === userId);
    // Two paths with the same content share one stored file, so the first match by hash will do.
    const file = (JSON.parse(version.files) as StoredFile[]).find(
      ({ sha256 }) => sha256 === pathId(c, "sha256"),
    );
    const content = file && (await storage.contentOf(file.file_id, FILE_CONTEXT, skill.id));
    // An unknown hash and content that the storage doesn't give end alike.
    if (!content) throw failure("NOT_FOUND");
    // These headers make a browser save the bytes as they are instead of showing them or guessing
    // a type.
    return c.body(content as Uint8Array<ArrayBuffer>, 200, {
      "Content-Type": "application/octet-stream",
      "Content-Disposition": "attachment",
      "X-Content-Type-Options": "nosniff",
    });
  });

  api.get(route(SKILLS.PACKAGE, "key"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const place = placeOf(backend, userId, readQuery(c, requests.inOrganization).organization_id);
    const skill = readSkill(backend, userId, pathId(c, "key"));
    const version = versionUsed(look(backend, place, skill));
    // The version is settled by versionUsed, so it isn't filtered by authorship again. With none
    // in use the answer is null, not a failure.
    const doc_content = version ? readVersion(backend, skill, version.seq, true).doc_content : null;
    return answer<typeof SKILLS.PACKAGE>(c, { doc_content });
  });

  api.post(route(SKILLS.PUBLISH, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = ownSkill(backend, userId, pathId(c, "id"));
    const { files: given, quick_use, ...version } = await readBody(c, requests.publish, MAX_BODY);
    const { is_draft, visibility } = version;
    // Refuses a wrong label before any file is stored. Drafts skip this, as their label is made
    // below.
    if (!is_draft) requireNextLabel(backend, skill, version.version_label);
    // SKILL.md is rewritten with the slug before storing, so that the stored hash, the bundle hash
    // and docContent all belong to the same text.
    const checked = nameFiles(checkFiles(given), skill.slug);
    // Storing has to be awaited, so it comes before the transaction, whose callback runs without a
    // pause.
    const files = await storeFiles(backend, skill, checked);
    const said = describeSkill(checked.docContent, skill.slug);
    db.transaction(() => {
      // somebody may have published meanwhile
      if (!is_draft) requireNextLabel(backend, skill, version.version_label);
      // A draft's label is suggested from all versions, drafts included; the label that was sent
      // for it is ignored.
      const label = is_draft ? nextLabel(backend, skill) : version.version_label;
      // Must be read before addVersion, or the new text would be compared with itself.
      const before = latestOf(versionsOf(backend, skill, true));
      const saidBefore =
        before && describeSkill(readVersion(backend, skill, before.seq, true).doc_content, skill.slug);
      const seq = addVersion(backend, skill, { ...checked, files }, { ...version, version_label: label });
      // A draft ends here with its row: the version in use, the description and the visibility
      // stay as they were.
      if (is_draft) return;
      changeSettings(backend, homeOf(skill), skill.skill_key, { version_seq: seq });
      // what its author has chosen beside the text holds until the text says something new
      const { display_name }: StoredDescription = JSON.parse(skill.description);
      // If the text said "Plans" before and says so now, a display name chosen by the author
      // stays; if it now says "Budget", that wins.
      const description = said.display_name === saidBefore?.display_name ? { ...said, display_name } : said;
      const category = said.category === saidBefore?.category ? undefined : said.category;
      // A null in coalesce keeps the column. An empty quick_use list is stored as "[]", so it
      // clears the old one, while leaving it out doesn't.
      db.run`UPDATE skills SET description = ${JSON.stringify(description)}, visibility = ${visibility},
        category = coalesce(${category ?? null}, category),
        quick_use = coalesce(${quick_use ? JSON.stringify(quick_use) : null}, quick_use),
        updated_at = ${isoTime(now())} WHERE id = ${skill.id}`;
    });
    announce(backend, skill.organization_id);
    // Reads the skill again, since the row from the start is older than the update.
    return answer<typeof SKILLS.PUBLISH>(
      c,
      { skill: recordFor(backend, homeOf(skill), ownSkill(backend, userId, skill.id)) },
      201,
    );
  });

  api.post(route(SKILLS.ACTIVATE_VERSION, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, version_seq } = await readBody(c, requests.activate);
    const place = placeOf(backend, userId, organization_id);
    const skill = readSkill(backend, userId, pathId(c, "id"));
    // Goes before the setting is written, so a version that the person may not read is never
    // chosen.
    const { seq, label } = readVersion(backend, skill, version_seq, skill.user_id === userId);
    changeSettings(backend, place, skill.skill_key, { version_seq: seq });
    announce(backend, organization_id);
    return answer<typeof SKILLS.ACTIVATE_VERSION>(c, { installed_version_seq: seq, version_label: label });
  });

  api.post(route(SKILLS.UPGRADE, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, is_changed, resolution } = await readBody(c, requests.upgrade);
    const place = placeOf(backend, userId, organization_id);
    const seen = look(backend, place, readSkill(backend, userId, pathId(c, "id")));
    const [used, latest] = [versionUsed(seen), latestOf(seen.versions)];
    // keep_local writes nothing and gets the same answer as having the latest.
    if (!latest || used?.seq === latest.seq || resolution === "keep_local")
      return answer<typeof SKILLS.UPGRADE>(c, { status: "up_to_date" });
    // The caller says whether its copy was changed. With version 2 in use and 3 the latest, a
    // changed copy gets "conflict"; sent again with accept_new or fork_as_copy, it goes on to 3.
    if (is_changed && !resolution) return answer<typeof SKILLS.UPGRADE>(c, { status: "conflict" });
    changeSettings(backend, place, seen.row.skill_key, { version_seq: latest.seq });
    announce(backend, organization_id);
    return answer<typeof SKILLS.UPGRADE>(c, { status: "upgraded", installed_version_seq: latest.seq });
  });
}
