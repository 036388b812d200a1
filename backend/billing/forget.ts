import type { Backend } from "../core/backend.ts";
import { inSlices } from "../core/slices.ts";
import { DAY } from "../core/time.ts";

const KEPT_FOR = 400 * DAY;
const AT_ONCE = 500;

/** Single requests go after a year and some weeks; the sums of each day stay. */
export function forgetOldEvents({ db, now }: Backend): Promise<void> {
  const oldest = now() - KEPT_FOR;
  return inSlices(
    (function* () {
      // they came in order of time, but for a clock that was set back
      while (
        db.run`DELETE FROM usage_events WHERE id IN (
          SELECT id FROM (SELECT id, at FROM usage_events ORDER BY id LIMIT ${AT_ONCE}) WHERE at < ${oldest})`
      )
        yield;
    })(),
  );
}
