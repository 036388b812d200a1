import { expect, test } from "vitest";
import { HostFailure } from "../../core/failure.ts";
import { asModelFailure, waitBeforeRepeat } from "./failures.ts";

const offline = new HostFailure("NETWORK_ERROR", "Network error: connect ECONNREFUSED");
const unreached = Object.assign(new Error("The service can't be reached."), { statusCode: 502 });
const minutesOf = (error: Error, isUnderWay: boolean) => {
  let ms = 0;
  const failure = asModelFailure(error);
  for (let failures = 1; ; failures++) {
    const wait = waitBeforeRepeat(failure, failures, isUnderWay);
    if (wait === null) return ms / 60_000;
    // so soon the work goes on once the network is back
    expect(wait).toBeLessThanOrEqual(5_000);
    ms += wait;
  }
};

test.each([
  ["offline", offline],
  ["a service that nobody reaches", unreached],
])("work that is under way outlasts some minutes %s; who begins hears of it soon", (_what, error) => {
  expect(minutesOf(error, true)).toBeCloseTo(5, 0);
  expect(minutesOf(error, false)).toBeLessThan(0.5);
});

test("what only developers understand of a lost connection isn't told as a service's own words", () => {
  expect(asModelFailure(offline).reason).toBe("no_connection");
  expect(asModelFailure(unreached)).toMatchObject({ reason: undefined, message: unreached.message });
});
