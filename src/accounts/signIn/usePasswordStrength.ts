import { useDeferredValue, useEffect, useMemo, useState } from "react";
import { createLogger } from "#src/services/log.ts";
import type { PasswordStrength } from "./password.ts";

const log = createLogger("SignIn");

type Evaluate = (password: string) => PasswordStrength;

/** Rates a password while it is typed. The dictionaries are fetched once somebody needs them. */
export function usePasswordStrength(password: string, isNeeded: boolean) {
  const [evaluate, setEvaluate] = useState<Evaluate | null>();
  useEffect(() => {
    if (!isNeeded || evaluate !== undefined) return;
    import("./passwordStrength.ts")
      .then(({ evaluatePasswordStrength }) => setEvaluate(() => evaluatePasswordStrength))
      .catch((error) => {
        log.warn("passwords are not rated:", error);
        setEvaluate(null);
      });
  }, [isNeeded, evaluate]);

  const settled = useDeferredValue(password);
  const strength = useMemo(
    () => (settled && evaluate ? rated(evaluate, settled) : null),
    [settled, evaluate],
  );
  return { strength, checking: Boolean(password) && evaluate === undefined };
}

/** A password's rating, or none where that fails: advice is no reason to lose a form. */
function rated(evaluate: Evaluate, password: string): PasswordStrength | null {
  try {
    return evaluate(password);
  } catch (error) {
    log.warn("a password could not be rated:", error);
    return null;
  }
}
