import { beforeEach, expect, test, vi } from "vitest";
import { dayInField } from "./calendarDays.ts";
import { normalizeCell } from "./cells.ts";
import { cellText } from "./cellText.ts";

beforeEach(() => void vi.stubEnv("TZ", "Asia/Shanghai"));

test("times of a field without a zone are those of this computer's clocks, wherever they are read", () => {
  const early = "2027-01-04T23:30:00.000Z";
  expect(cellText({ field_type: "created_time", options: {} }, early)).toBe("2027-01-05 07:30");
  expect(dayInField({ options: {} }, early)).toBe("2027-01-05");
  expect(normalizeCell({ field_type: "date" }, "2027-01-05 7:30")).toEqual({ valid: true, value: early });
});
