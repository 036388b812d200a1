/*
 * Describes each language as a table of rules that simpleMode turns into a stream parser for
 * languages.ts. At each position the rules of the current state are tried from top to bottom and
 * the first match wins, so order matters: three quotes stand before QUOTED, which would take the
 * first two as an empty string. Descriptions, heredocs and block comments span lines and so have a
 * state of their own, entered and left through next. Each start state ends with a rule without a
 * token that swallows a whole word, lest a keyword be found in the middle of one.
 */
import type { StreamParser } from "@codemirror/language";
import { simpleMode } from "@codemirror/legacy-modes/mode/simple-mode";
import type { OwnLanguage } from "./languages.ts";

/** Words between quotes, which may hold quotes after a backslash. */
const QUOTED = /"(?:[^\\"]|\\.)*"?/;
/**
 * Allows underscores among the digits, a fraction and an exponent, so 1_000.5e-3 is one number.
 * The closing boundary keeps out words that begin with digits: in 12px it fails after 12, and
 * after 1 as well, so nothing matches. A point counts only with a digit behind it, so of 1..5 this
 * takes the 1 alone. The flag admits E as well as e.
 */
const NUMBER = /-?\b\d[\d_]*(?:\.\d+)?(?:e[+-]?\d+)?\b/i;

/**
 * The group makes the boundary hold for all alternatives: "for in" becomes (?:for|in)\b, which
 * matches in "for x" but not in for_each, where an underscore follows, so hcl goes on to its
 * property rule. Entries are pieces of regular expression, not plain words: def\w* in the elixir
 * list also covers defmodule before a capitalised name, which the def rule above it leaves. The
 * list is split at single spaces, so a doubled one would add an empty alternative.
 */
const words = (list: string, flags = "") => new RegExp(`(?:${list.split(" ").join("|")})\\b`, flags);

/** Languages that the editor's own collection lacks. */
export const OWN_LANGUAGES: Record<OwnLanguage, StreamParser<unknown>> = {
  graphql: simpleMode({
    start: [
      { regex: /#.*/, token: "comment" },
      { regex: /"""/, token: "string", next: "description" },
      { regex: QUOTED, token: "string" },
      { regex: NUMBER, token: "number" },
      { regex: /(?:true|false|null)\b/, token: "atom" },
      {
        regex: words(
          "query mutation subscription fragment on type interface union enum input scalar schema directive extend implements repeatable",
        ),
        token: "keyword",
      },
      { regex: /@\w+/, token: "meta" },
      { regex: /\$\w+/, token: "variable-2" },
      { regex: /[A-Z]\w*/, token: "type" },
      { regex: /\w+(?=\s*[:(])/, token: "property" },
      { regex: /[{([]/, indent: true },
      { regex: /[})\]]/, dedent: true },
      { regex: /\w+/ },
    ],
    description: [
      { regex: /.*?"""/, token: "string", next: "start" },
      { regex: /.*/, token: "string" },
    ],
    languageData: { commentTokens: { line: "#" } },
  }),

  elixir: simpleMode({
    start: [
      { regex: /#.*/, token: "comment" },
      { regex: /"""/, token: "string", next: "heredoc" },
      {
        regex: /~[a-zA-Z](?:\/(?:[^\\/]|\\.)*\/|"(?:[^\\"]|\\.)*"|\([^)]*\)|\[[^\]]*\]|\{[^}]*\})\w*/,
        token: "string",
      },
      { regex: QUOTED, token: "string" },
      { regex: /'(?:[^\\']|\\.)*'?/, token: "string" },
      { regex: /(?:true|false|nil)\b/, token: "atom" },
      { regex: /\w+[?!]?:(?=\s)/, token: "atom" },
      { regex: /:(?:"(?:[^\\"]|\\.)*"|[a-zA-Z_]\w*[?!]?)/, token: "atom" },
      { regex: /@\w+/, token: "meta" },
      { regex: /(def\w*)(\s+)([a-z_]\w*[?!]?)/, token: ["keyword", "", "def"] },
      { regex: /(?:do|fn)\b/, token: "keyword", indent: true },
      { regex: /end\b/, token: "keyword", dedent: true },
      {
        regex: words(
          "after alias and case catch cond def\\w* else for if import in not or quote raise receive require rescue super throw try unless unquote use when with",
        ),
        token: "keyword",
      },
      { regex: NUMBER, token: "number" },
      { regex: /[A-Z]\w*/, token: "type" },
      { regex: /[a-z_]\w*[?!]?/ },
    ],
    heredoc: [
      { regex: /.*?"""/, token: "string", next: "start" },
      { regex: /.*/, token: "string" },
    ],
    languageData: { commentTokens: { line: "#" } },
  }),

  hcl: simpleMode({
    start: [
      { regex: /(?:#|\/\/).*/, token: "comment" },
      { regex: /\/\*/, token: "comment", next: "comment" },
      { regex: QUOTED, token: "string" },
      { regex: NUMBER, token: "number" },
      { regex: /(?:true|false|null)\b/, token: "atom" },
      { regex: words("for in if else endif endfor"), token: "keyword" },
      { regex: /[\w-]+(?=\s*(?:"[^"]*"\s*)*\{)/, token: "keyword" },
      { regex: /[\w-]+(?=\s*=(?!=))/, token: "property" },
      { regex: /\w+(?=\()/, token: "builtin" },
      { regex: /[{[(]/, indent: true },
      { regex: /[}\])]/, dedent: true },
      { regex: /[\w-]+/ },
    ],
    comment: [
      { regex: /.*?\*\//, token: "comment", next: "start" },
      { regex: /.*/, token: "comment" },
    ],
    languageData: { commentTokens: { line: "#", block: { open: "/*", close: "*/" } } },
  }),

  bat: simpleMode({
    start: [
      { regex: /\s*(?:@?rem\b|::).*/i, token: "comment", sol: true },
      { regex: /\s*:[\w-]+/, token: "def", sol: true },
      { regex: QUOTED, token: "string" },
      { regex: /%%?~?\w+%?|![\w-]+!|%[^%\s]+%/, token: "variable-2" },
      {
        regex: words(
          "call cd chdir copy defined del dir do echo else endlocal equ errorlevel exist exit for geq goto gtr if in leq lss md mkdir move neq not pause popd pushd rd ren rmdir set setlocal shift start title type xcopy",
          "i",
        ),
        token: "keyword",
      },
      { regex: NUMBER, token: "number" },
      { regex: /[\w.-]+/ },
    ],
    languageData: { commentTokens: { line: "rem" } },
  }),

  restructuredtext: simpleMode({
    start: [
      { regex: /([=\-~^"'#*+`])\1{3,}\s*$/, token: "heading", sol: true },
      { regex: /\s*\.\. [\w-]+::/, token: "keyword", sol: true },
      { regex: /\s*\.\. _[^:]+:/, token: "link", sol: true },
      { regex: /\s*\.\.(?:\s.*)?$/, token: "comment", sol: true },
      { regex: /\s*:[\w -]+:/, token: "attribute", sol: true },
      { regex: /``.+?``/, token: "string" },
      { regex: /:[\w-]+:`[^`]+`/, token: "link" },
      { regex: /`[^`]+`__?/, token: "link" },
      { regex: /\*\*[^*]+\*\*/, token: "strong" },
      { regex: /\*[^*\s][^*]*\*/, token: "em" },
      { regex: /\S+/ },
    ],
  }),
};
