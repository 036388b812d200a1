import { ZxcvbnFactory } from "@zxcvbn-ts/core";
import { adjacencyGraphs, dictionary as common } from "@zxcvbn-ts/language-common";
import { dictionary as english } from "@zxcvbn-ts/language-en";
import { describePasswordStrength, type PasswordStrength } from "./password.ts";

/**
 * How hard a password is to guess. Over a megabyte of words comes with this module: load it when somebody chooses
 * a password, never with a screen.
 */
const guesser = new ZxcvbnFactory({ dictionary: { ...common, ...english }, graphs: adjacencyGraphs });

export const evaluatePasswordStrength = (password: string): PasswordStrength =>
  describePasswordStrength(password, guesser.check(password).score);
