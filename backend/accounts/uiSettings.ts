import { z } from "zod";
import { AUTH, type UiSettings } from "#protocol/api/auth.ts";
import type { Backend } from "../core/backend.ts";
import { answer, readBody } from "../core/http.ts";

const MAX_VALUE_LENGTH = 64 * 1024;
const MAX_SETTINGS = 100;

const request = z.object({
  settings: z
    .record(
      z.string().regex(/^\w{1,64}$/),
      z.object({
        value: z.json().refine((value) => JSON.stringify(value).length <= MAX_VALUE_LENGTH),
        updatedAt: z.number().int().min(0),
      }),
    )
    .refine((settings) => Object.keys(settings).length <= MAX_SETTINGS),
});

/** How people want their windows to look. Of two devices, the later choice stays. */
export function uiSettings({ api, db, sessions, now }: Backend) {
  api.get(AUTH.UI_SETTINGS, (c) => answer<typeof AUTH.UI_SETTINGS>(c, read(sessions.signedIn(c.req).userId)));

  api.put(AUTH.SAVE_UI_SETTINGS, async (c) => {
    const { userId } = sessions.signedIn(c.req);
    const { settings } = await readBody(c, request);
    for (const [name, { value, updatedAt }] of Object.entries(settings)) {
      // a clock that runs ahead must not win for ever
      const time = Math.min(updatedAt, now());
      db.run`INSERT INTO ui_settings (user_id, name, value, updated_at)
        VALUES (${userId}, ${name}, ${JSON.stringify(value)}, ${time})
        ON CONFLICT DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at
          WHERE excluded.updated_at >= ui_settings.updated_at`;
    }
    return answer<typeof AUTH.SAVE_UI_SETTINGS>(c, read(userId));
  });

  function read(userId: string): UiSettings {
    const rows = db.all<{ name: string; value: string; updated_at: number }>`SELECT name, value, updated_at
      FROM ui_settings WHERE user_id = ${userId}`;
    return {
      settings: Object.fromEntries(
        rows.map(({ name, value, updated_at }) => [
          name,
          { value: JSON.parse(value), updatedAt: updated_at },
        ]),
      ),
    };
  }
}
