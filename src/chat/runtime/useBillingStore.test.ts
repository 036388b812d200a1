import { expect, test } from "vitest";
import { limitReached } from "./useBillingStore.ts";

const NONE = { monthly_used: "0", monthly_limit: null, daily_used: "0", daily_limit: null };
const MONTH = { reason: "member_monthly_limit", until: "month" };
const DAY = { reason: "member_daily_limit", until: "day" };

test.each([
  [{ monthly_used: "100", monthly_limit: "100" }, MONTH],
  [{ monthly_used: "99.99", monthly_limit: "100" }, null],
  [{ daily_used: "5.0", daily_limit: "5" }, DAY],
  [{ monthly_used: "9", monthly_limit: "9", daily_used: "9", daily_limit: "9" }, MONTH],
  [{ monthly_used: "9", monthly_limit: "0", daily_used: "9", daily_limit: "9" }, DAY],
  [{ policy_source: null, monthly_used: "200", monthly_limit: "100" }, null],
])("somebody with the budget %j has reached %j", (status, reached) => {
  const times = { monthly_resets_at: "month", daily_resets_at: "day" };
  expect(limitReached({ policy_source: "member", ...NONE, ...times, ...status })).toEqual(reached);
});
