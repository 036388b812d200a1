/*
 * Lets people create, import, copy, delete, categorise and share their skills. Incoming files pass
 * checkFiles before createSkill stores them, and a new skill can be attached to an agent in the
 * same request. Routes that make a skill get an organisation and check it with placeOf; those that
 * change one get just its id and take the organisation from its row. Every write ends with
 * announce.
 */
import { z } from "zod";
import { SKILLS, type SkillImportResult } from "#protocol/api/skills.ts";
import { SKILL_LIMITS } from "#protocol/skills/files.ts";
import { normalizeSkillCategory } from "#protocol/skills/skillSemver.ts";
import type { Backend } from "../core/backend.ts";
import { ApiFailure, failure } from "../core/failure.ts";
import { answer, languageOf, pathId, readBody, route } from "../core/http.ts";
import { announce, attach, homeOf, placeOf, recordFor } from "./desk.ts";
import {
  createSkill,
  latestOf,
  look,
  ownSkill,
  type Place,
  readSkill,
  ruledSkill,
  versionUsed,
} from "./records.ts";
import { FILE_CONTEXT, type SkillRow, type StoredFile } from "./schema.ts";
import { forgetSettings } from "./settings.ts";
import { type CheckedFiles, checkFiles, nameFiles, readVersion, versionsOf } from "./versions.ts";

/** How large a request with a skill may be: all its files come as text in a body of JSON. */
export const MAX_BODY = 2 * SKILL_LIMITS.totalBytes;

const id = z.string().min(1).max(200);
const policy = z.enum(["reject", "rename"]).optional();
export const visibility = z.enum(["private", "organization", "public"]);
export const files = z.array(
  z.object({ path: z.string().min(1), content: z.string(), encoding: z.literal("base64").optional() }),
);
/**
 * The slug may be left out and is then an empty string, for which the handlers put the name: slug
 * "" with name "Meeting notes" asks for "Meeting notes". The name is trimmed before its length is
 * checked, so blanks alone are refused.
 */
const newSkill = z.object({
  slug: z.string().max(1_000).default(""),
  name: z.string().trim().min(1).max(200),
  description: z.string().max(10_000).optional(),
  category: z.string().max(100).nullable().optional(),
  files: files.optional(),
  import_source_url: z.string().max(2_048).optional(),
});

const requests = {
  copy: z.object({ organization_id: id, agent_id: id.nullable().optional(), source_skill_id: id }),
  create: newSkill.extend({ organization_id: id, slug_conflict_policy: policy }),
  import: z.object({
    organization_id: id,
    agent_id: id.optional(),
    slug_conflict_policy: policy,
    skills: z.array(newSkill).min(1).max(50),
  }),
  visibility: z.object({ visibility }),
  category: z.object({ category: z.string().max(100).nullable() }),
};

/** A person's own skills: how they come and go, and who else sees them. */
export function ownRoutes(backend: Backend) {
  const { api, db, sessions, storage } = backend;

  api.post(SKILLS.CREATE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, slug_conflict_policy, files, ...skill } = await readBody(
      c,
      requests.create,
      MAX_BODY,
    );
    const place = placeOf(backend, userId, organization_id);
    // A skill may be created without files, which skips the check; an import instead checks an
    // empty list.
    const row = await createSkill(backend, place, {
      ...skill,
      slug: skill.slug || skill.name,
      policy: slug_conflict_policy,
      files: files && checkFiles(files),
    });
    announce(backend, organization_id);
    return answer<typeof SKILLS.CREATE>(c, { skill: recordFor(backend, place, row) }, 201);
  });

  api.post(SKILLS.IMPORT, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, agent_id, slug_conflict_policy, skills } = await readBody(
      c,
      requests.import,
      MAX_BODY,
    );
    const place = placeOf(backend, userId, organization_id);
    const results: SkillImportResult[] = [];
    // One after the other and not at once, so that findSame can find a skill created earlier in
    // the same import. Each has its own try: a refusal leaves the skills before it in place and
    // goes on with the next.
    for (const { files = [], ...skill } of skills) {
      const slug = skill.slug || skill.name;
      try {
        const checked = checkFiles(files);
        // Looked for before creating, so that importing the same files again gives back the skill
        // that exists and does not run into its slug. The hash is worked out anew under each row's
        // slug, since the slug is part of what nameFiles takes.
        const same = findSame(place, checked);
        const row =
          same ??
          (await createSkill(backend, place, {
            ...skill,
            slug,
            policy: slug_conflict_policy,
            files: checked,
          }));
        if (agent_id) db.transaction(() => attach(backend, place, agent_id, row.skill_key));
        // Reports the slug as stored, which may differ from the one asked for; a refused skill is
        // reported under the latter.
        results.push({
          ok: true,
          slug: row.slug,
          skill: recordFor(backend, place, row),
          ...(same && { already_exists: true }),
        });
      } catch (error) {
        // Only a refusal becomes an entry in the results. Anything unexpected ends the whole
        // request.
        if (!(error instanceof ApiFailure)) throw error;
        results.push({ ok: false, slug, code: error.code, message: error.messageIn(languageOf(c)) });
      }
    }
    announce(backend, organization_id);
    // The status is 201 even if some skills were refused, so a client has to look at ok in each
    // result.
    return answer<typeof SKILLS.IMPORT>(c, { results }, 201);
  });

  /**
   * Finds a skill of the person's own whose newest version has exactly these files, perhaps under a name that was free.
   */
  const findSame = ({ userId, organizationId }: Place, files: CheckedFiles): SkillRow | undefined =>
    db.all<SkillRow>`SELECT * FROM skills WHERE user_id = ${userId} AND organization_id = ${organizationId}`.find(
      (row) =>
        latestOf(versionsOf(backend, row, true))?.bundle_sha256 === nameFiles(files, row.slug).bundleHash,
    );

  api.post(SKILLS.SAVE_AS_COPY, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { organization_id, agent_id, source_skill_id } = await readBody(c, requests.copy);
    const place = placeOf(backend, userId, organization_id);
    const source = readSkill(backend, userId, source_skill_id);
    // Copies the version this person uses, which need not be the newest.
    const used = versionUsed(look(backend, place, source));
    // Without a version there are no stored files, and the copy is made without files too.
    const stored = used && (JSON.parse(readVersion(backend, source, used.seq, true).files) as StoredFile[]);
    const files = await Promise.all(
      (stored ?? []).map(async ({ path, file_id }) => {
        // Contents are handed on rather than file ids, because the stored files belong to the
        // source and are dropped when it is deleted.
        const content = await storage.contentOf(file_id, FILE_CONTEXT, source.id);
        // better no copy than one that lacks something
        if (!content) throw failure("NOT_FOUND");
        // Base64 carries bytes that are not text through a string unchanged.
        return { path, content: Buffer.from(content).toString("base64"), encoding: "base64" as const };
      }),
    );
    const { display_name, description } = recordFor(backend, place, source);
    const copy = await createSkill(backend, place, {
      slug: source.slug,
      name: display_name ?? source.slug,
      category: source.category,
      ...(description && { description }),
      ...(files.length > 0 && { files: checkFiles(files) }),
    });
    // Stands apart from createSkill, which has to be awaited, while the transaction's callback
    // runs synchronously.
    if (agent_id) db.transaction(() => attach(backend, place, agent_id, copy.skill_key));
    announce(backend, organization_id);
    return answer<typeof SKILLS.SAVE_AS_COPY>(c, { skill: recordFor(backend, place, copy) }, 201);
  });

  api.delete(route(SKILLS.DELETE, "id"), (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = ruledSkill(backend, userId, pathId(c, "id"));
    // Settings and the agents' words refer to the skill by its key and not its id, so they are
    // cleared here by hand, for everybody who had it. In one transaction, a failure leaves none of
    // the rows half removed.
    db.transaction(() => {
      storage.drop(FILE_CONTEXT, skill.id);
      forgetSettings(backend, { skillKey: skill.skill_key });
      db.run`DELETE FROM agent_skills WHERE skill_key = ${skill.skill_key}`;
      db.run`DELETE FROM skills WHERE id = ${skill.id}`;
    });
    announce(backend, skill.organization_id);
    return answer<typeof SKILLS.DELETE>(c);
  });

  api.patch(route(SKILLS.UPDATE_CATEGORY, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const skill = ownSkill(backend, userId, pathId(c, "id"));
    const { category } = await readBody(c, requests.category);
    db.run`UPDATE skills SET category = ${normalizeSkillCategory(category)} WHERE id = ${skill.id}`;
    announce(backend, skill.organization_id);
    // Reads the row again, because the one in hand still has the old category.
    return answer<typeof SKILLS.UPDATE_CATEGORY>(c, {
      skill: recordFor(backend, homeOf(skill), ownSkill(backend, userId, skill.id)),
    });
  });

  api.patch(route(SKILLS.SET_VISIBILITY, "id"), async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { visibility } = await readBody(c, requests.visibility);
    const id = pathId(c, "id");
    // Making a skill private asks for the same right as deleting it; sharing it asks for the same
    // as changing its category.
    const skill = visibility === "private" ? ruledSkill(backend, userId, id) : ownSkill(backend, userId, id);
    db.transaction(() => {
      db.run`UPDATE skills SET visibility = ${visibility} WHERE id = ${skill.id}`;
      // what is shared is how it stands now, and not what it was
      const latest = latestOf(versionsOf(backend, skill, true));
      // Of versions 1 to 3, only 3 takes the new visibility. A skill without versions changes in
      // its own row alone.
      if (latest)
        db.run`UPDATE skill_versions SET visibility = ${visibility} WHERE skill_id = ${skill.id} AND seq = ${latest.seq}`;
    });
    announce(backend, skill.organization_id);
    // The row in hand was read before the update, so the new visibility is laid over it.
    return answer<typeof SKILLS.SET_VISIBILITY>(c, {
      skill: recordFor(backend, homeOf(skill), { ...skill, visibility }),
    });
  });
}
