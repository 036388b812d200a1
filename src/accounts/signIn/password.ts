/** The rules for new passwords; the backend holds the same. */

export const PASSWORD_MIN_LENGTH = 8;
export const PASSWORD_MAX_LENGTH = 200;
const PASSWORD_MIN_CHAR_CLASSES = 3;

const CJK_IDEOGRAPH = /[\u3400-\u4DBF\u4E00-\u9FFF\uF900-\uFAFF]/;
const UPPER_CASE = /[A-Z]/;
const LOWER_CASE = /[a-z]/;
const DIGIT = /[0-9]/;
/** A special sign in a password: neither a letter nor a number of any script. */
const SPECIAL = /[^\p{L}\p{N}\s]/u;

export const containsCjkIdeograph = (text: string): boolean => CJK_IDEOGRAPH.test(text);
const containsWhitespace = (text: string): boolean => /\s/.test(text);
const containsSpecialChar = (text: string): boolean => SPECIAL.test(text);

export interface SanitizedPassword {
  value: string;
  /** What was taken out. */
  notice?: "cjk" | "whitespace";
}

/** Ideographs come from a paste that went wrong, so nothing of it is kept. */
export function sanitizePasswordInput(typed: string): SanitizedPassword {
  const value = typed.replace(/\s/g, "");
  if (containsCjkIdeograph(value)) return { value: "", notice: "cjk" };
  return value === typed ? { value } : { value, notice: "whitespace" };
}

export function countCharClasses(password: string): number {
  return [UPPER_CASE, LOWER_CASE, DIGIT, SPECIAL].filter((one) => one.test(password)).length;
}

export function meetsPasswordComplexity(password: string): boolean {
  return countCharClasses(password) >= PASSWORD_MIN_CHAR_CLASSES;
}

export type PasswordProblem = "Required" | "NoCjk" | "NoWhitespace" | "TooShort" | "TooLong" | "NotComplex";

/** The first rule that a new password breaks, as the texts of the forms name it. */
export function findPasswordProblem(password: string): PasswordProblem | undefined {
  if (!password.trim()) return "Required";
  if (containsCjkIdeograph(password)) return "NoCjk";
  if (containsWhitespace(password)) return "NoWhitespace";
  if (password.length < PASSWORD_MIN_LENGTH) return "TooShort";
  if (password.length > PASSWORD_MAX_LENGTH) return "TooLong";
  if (!meetsPasswordComplexity(password)) return "NotComplex";
  return undefined;
}

export interface PasswordStrength {
  /** How strong the password is, from 0 to 100. */
  score: number;
  level: string;
  /** Keys of our own suggestions, or texts as they came. */
  suggestions: string[];
}

/** What the estimator's ratings mean, weakest first. */
const SCALE = [
  { score: 0, level: "very_weak" },
  { score: 20, level: "weak" },
  { score: 40, level: "medium" },
  { score: 70, level: "strong" },
  { score: 100, level: "strong" },
] as const;

/** The length below which a password gains most from being longer. */
const COMFORTABLE_LENGTH = 10;

/** What an estimator's rating from 0 to 4 means for a password, and what would make it better. */
export function describePasswordStrength(password: string, rating: 0 | 1 | 2 | 3 | 4): PasswordStrength {
  return { ...SCALE[rating], suggestions: rating === 4 ? ["great"] : suggestionsFor(password, rating) };
}

function suggestionsFor(password: string, rating: number): string[] {
  const found = [
    rating <= 1 && "tooSimple",
    !(UPPER_CASE.test(password) && LOWER_CASE.test(password)) && "requireMixedCase",
    !DIGIT.test(password) && "requireDigits",
    !containsSpecialChar(password) && "requireSpecialChars",
    password.length < COMFORTABLE_LENGTH && "addLength",
  ].filter((suggestion) => suggestion !== false);
  return found.length > 0 ? found : ["moreCharTypes"];
}

const LEVELS = {
  很弱: "veryWeak",
  "very weak": "veryWeak",
  very_weak: "veryWeak",
  弱: "weak",
  weak: "weak",
  中: "medium",
  medium: "medium",
  moderate: "medium",
  强: "strong",
  strong: "strong",
} as const;

/** The catalog key of a strength level, whatever form it came in. */
export function normalizeStrengthLevel(text: string): (typeof LEVELS)[keyof typeof LEVELS] | undefined {
  const level = text.trim();
  return lookUp(LEVELS, level) ?? lookUp(LEVELS, level.toLowerCase());
}

const SUGGESTIONS = {
  "密码强度很好！": "great",
  建议增加密码长度: "addLength",
  建议使用更多字符类型: "moreCharTypes",
  密码太简单: "tooSimple",
  "建议包含大写/小写/数字/特殊字符中的至少3种": "useMixedChars",
  "建议使用大小写字母、数字和特殊字符": "useMixedChars",
  密码过于简单: "wayTooSimple",
  必须包含大小写字母: "requireMixedCase",
  必须包含数字: "requireDigits",
  必须包含特殊字符: "requireSpecialChars",
  长度至少8位: "minLength8",
} as const;

type Suggestion = (typeof SUGGESTIONS)[keyof typeof SUGGESTIONS];

/** The catalog key of a suggestion that came as a key or as its Chinese text. */
export function normalizeStrengthSuggestion(text: string): Suggestion | undefined {
  const suggestion = text.trim();
  return Object.values(SUGGESTIONS).find((key) => key === suggestion) ?? lookUp(SUGGESTIONS, suggestion);
}

function lookUp<Key extends string>(table: Record<string, Key>, key: string): Key | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}
