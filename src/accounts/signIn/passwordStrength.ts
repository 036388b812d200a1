import { zxcvbn, zxcvbnOptions } from "@zxcvbn-ts/core";
import { adjacencyGraphs, dictionary as common } from "@zxcvbn-ts/language-common";
import { dictionary as english } from "@zxcvbn-ts/language-en";
import { describePasswordStrength, type PasswordStrength } from "./password.ts";

/**
 * How hard a password is to guess. Over a megabyte of words comes with this module: load it when somebody chooses
 * a password, never with a screen.
 */

zxcvbnOptions.setOptions({
  dictionary: { ...common, ...english },
  graphs: adjacencyGraphs,
  // of the ways to read "P@ssw0rd!": ten times as many take ten times as long and change no rating
  l33tMaxSubstitutions: 50,
});

/** What lies behind makes a password no easier to guess, and the time grows much faster than the length. */
const RATED_LENGTH = 40;

export function evaluatePasswordStrength(password: string): PasswordStrength {
  return describePasswordStrength(password, zxcvbn(password.slice(0, RATED_LENGTH)).score);
}
