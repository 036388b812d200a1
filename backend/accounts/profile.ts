/*
 * Adds the routes with which signed-in people read and change their profile and language. The
 * account is taken from the session and never from the request, so nobody can name another
 * person's account.
 */
import { z } from "zod";
import { AUTH } from "#protocol/api/auth.ts";
import type { Backend } from "../core/backend.ts";
import { answer, readBody } from "../core/http.ts";
import { accountUserOf, type Users } from "./users.ts";

/**
 * A username has 3 to 20 characters and starts with a letter. Fields left out of a profile change
 * are undefined, while an empty avatar is a value of its own; the language may be null.
 */
const requests = {
  profile: z.object({
    nickname: z.string().trim().min(1).max(50).optional(),
    username: z
      .string()
      .regex(/^[A-Za-z]\w{2,19}$/)
      .optional(),
    avatar: z.union([z.literal(""), z.url({ protocol: /^https?$/ }).max(2048)]).optional(),
  }),
  language: z.object({
    language: z
      .string()
      .regex(/^(system|[a-z]{2}-[A-Z]{2})$/)
      .nullable(),
  }),
};

/** What people keep about themselves. */
export function ownProfile(backend: Backend, users: Users) {
  const { api, db, hooks, sessions } = backend;

  api.get(AUTH.PROFILE, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof AUTH.PROFILE>(c, accountUserOf(users.get(userId)));
  });

  api.patch(AUTH.PROFILE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const user = users.update(userId, await readBody(c, requests.profile));
    // Runs after the update, so a refused change, such as a taken username, announces nothing.
    hooks.run("profileChanged", { userId });
    return answer<typeof AUTH.PROFILE>(c, accountUserOf(user));
  });

  api.get(AUTH.LANGUAGE, (c) => {
    const { userId } = sessions.signedIn(c.req);
    return answer<typeof AUTH.LANGUAGE>(c, { language: users.get(userId).language });
  });

  api.put(AUTH.LANGUAGE, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { language } = await readBody(c, requests.language);
    db.run`UPDATE users SET language = ${language} WHERE id = ${userId}`;
    return answer<typeof AUTH.LANGUAGE>(c, { language });
  });
}
