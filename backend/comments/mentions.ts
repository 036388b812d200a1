import { z } from "zod";
import type { MentionCandidateRecord } from "#protocol/api/comment.ts";
import { named, nameIn } from "../access/grants.ts";
import { roleOn } from "../access/roles.ts";
import type { Backend } from "../core/backend.ts";
import type { ResourceFacts } from "../core/resourceDesk.ts";
import { notify } from "../notifications/notify.ts";
import { profilesIn } from "../organizations/profiles.ts";

const LONGEST_QUOTE = 200;
/** What a notice says of a comment. */
export const quoted = (body: string): string => body.slice(0, LONGEST_QUOTE).toWellFormed();

export const mentionQuery = z.object({
  q: z.string().trim().optional(),
  limit: z.coerce.number().int().min(1).max(200).default(50),
});

/** Everybody in the organisation whose name holds these letters; those who may read the resource come first. */
export function mentionable(
  backend: Backend,
  facts: ResourceFacts,
  { q = "", limit }: z.infer<typeof mentionQuery>,
): MentionCandidateRecord[] {
  const members = backend.sessions.membersOf(facts.organization_id);
  const letters = q.toLowerCase();
  const found = profilesIn(backend.db, facts.organization_id, members).filter(({ nickname, username }) =>
    `${nickname}\n${username}`.toLowerCase().includes(letters),
  );
  const people = found.map((profile) => ({
    ...profile,
    can_read: roleOn(backend, profile.id, facts) !== null,
  }));
  return people.sort((one, other) => Number(other.can_read) - Number(one.can_read)).slice(0, limit);
}

/** The key of all notices about a comment, by which they go with it. */
export const mentionKey = (commentId: string) => `comment:${commentId}`;

/**
 * Puts it into the bells of those whom a comment calls. Whoever may not read the resource learns that somebody asks
 * for them there, and can ask for access, but reads no word of it.
 */
export function tellMentioned(
  backend: Backend,
  facts: ResourceFacts,
  { id, body, by }: { id: string; body: string; by: string },
  people: readonly string[],
  /** Where in the resource people were called, for the window that opens it. */
  where: object = {},
) {
  const name = nameIn(backend, facts.organization_id, by);
  const [topic] = backend.resources.kindOf(facts.type)?.topics ?? [];
  for (const userId of people) {
    const mayRead = roleOn(backend, userId, facts) !== null;
    const it = named(mayRead ? facts : { ...facts, title: "" });
    notify(backend, userId, {
      type: "comment_mention",
      title: {
        zh: `${name} 在${it.zh}的评论中提到了你`,
        en: `${name} mentioned you in a comment on ${it.en}`,
      },
      body: mayRead ? quoted(body) : "",
      metadata: {
        resource_type: facts.type,
        resource_id: facts.id,
        comment_id: id,
        by_name: name,
        ...where,
        ...(mayRead && { resource_title: facts.title }),
      },
      organizationId: facts.organization_id,
      key: mentionKey(id),
      // whoever never could read it learns that somebody asks for them there
      ...(mayRead && topic && { topic: `${topic}.${facts.id}` }),
    });
  }
}
