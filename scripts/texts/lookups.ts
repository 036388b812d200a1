// Finds the texts that the pages look up, with the compiler's help: each call of a translator, whatever its name is
// and wherever its key comes from, and each "namespace:key" that is written anywhere else.
import { relative } from "node:path";
import type {
  CallExpression,
  Expression,
  Node,
  NoSubstitutionTemplateLiteral,
  ObjectLiteralExpression,
  SourceFile,
  StringLiteral,
} from "typescript/ast";
import {
  isArrayLiteralExpression,
  isCallExpression,
  isObjectLiteralExpression,
  isNoSubstitutionTemplateLiteral,
  isPropertyAssignment,
  isShorthandPropertyAssignment,
  isStringLiteral,
  isTemplateExpression,
} from "typescript/ast/is";
import { createFileSystemLayer } from "typescript/fs";
import { API, type Checker, type Type, TypeFlags } from "typescript/sync";
import { readNamespaces, ROOT } from "./sheets.ts";

export interface Lookup {
  /** "src/accounts/LoginForm.tsx:12" */
  place: string;
  /** Where the text may stand, in this order. */
  namespaces: string[];
  /** The key that is looked up, with "*" for a part that may be anything. */
  key: string;
  /** The text that the code passes along. */
  fallback?: string;
  /** Whether something that fits every language shows when there is no such text. */
  isBacked?: boolean;
  /** The names of the values that the code fills in; unknown when they come from elsewhere. */
  values?: string[];
}

const NAMESPACES = new Set(readNamespaces());
const DEFAULT_NAMESPACE = "common";
const FULL_KEY = /^([a-z][\w-]*):([\w*]+(?:\.[\w*-]+)*)$/i;
/** Data that holds a full key somewhere is typed like this, and found where the key is written. */
export const HELD_ELSEWHERE = "*:*";

/** Finds the lookups of all pages, or of `planted` files only, by their names. */
export function findLookups(planted?: Record<string, string>): Lookup[] {
  const api = new API({ cwd: ROOT });
  try {
    const files = Object.entries(planted ?? {}).map(([name, text]) => [`${ROOT}/${name}`, text] as const);
    const { program, checker } = api
      .createSnapshot({
        openProjects: [`${ROOT}/tsconfig.json`],
        ...(planted && { fileSystem: createFileSystemLayer(files) }),
      })
      .getProjects()[0]!;
    const names = planted ? files.map(([name]) => name) : program.getSourceFileNames();
    return names
      .filter((name) => name.includes(`${ROOT}/src/`) && !/\.(test|d)\.tsx?$/.test(name))
      .toSorted()
      .flatMap((name) => lookupsIn(program.getSourceFile(name)!, checker));
  } finally {
    api.close();
  }
}

/** Whether one of these keys answers the lookup. */
export function isKnown(key: string, keys: Iterable<string> = []): boolean {
  const pattern = new RegExp(`^${key.replaceAll(".", "\\.").replaceAll("*", ".+")}(_other)?$`);
  return [...keys].some((name) => pattern.test(name));
}

function lookupsIn(file: SourceFile, checker: Checker): Lookup[] {
  const mayTranslate = /useTranslation|TFunction|i18n|\bt\(/.test(file.text);
  const found: Lookup[] = [];
  const seen = new Set<Node>();
  const visit = (node: Node): void => {
    const lookups = [
      ...(mayTranslate ? lookupsOfCall(node, checker, seen) : []),
      ...(seen.has(node) ? [] : lookupsOfText(node, checker)),
    ];
    if (lookups.length > 0)
      found.push(...lookups.map((lookup) => ({ place: placeOf(node, file), ...lookup })));
    node.forEachChild(visit);
  };
  visit(file);
  return found;
}

/** `t("key", "text", { value })` with whatever the compiler takes for a translator; notes the keys as `seen`. */
function lookupsOfCall(node: Node, checker: Checker, seen: Set<Node>): Omit<Lookup, "place">[] {
  if (!isCallExpression(node) || !node.arguments[0]) return [];
  const translator = checker.typeToString(checker.getTypeAtLocation(node.expression));
  if (!translator.startsWith("TFunction<")) return [];

  const [first, ...others] = node.arguments;
  const bound = [...translator.matchAll(/"(.+?)"/g)].map(([, name]) => name!);
  const { namespace, fallback, isBacked, values } = readOptions(others, checker);
  return alternativesIn(first).flatMap((keyNode, at, all) => {
    seen.add(keyNode);
    return keysOf(keyNode, checker).map((written) => {
      const [key = "", named] = written.split(":").reverse();
      const namespaces = [named ?? namespace ?? bound].flat();
      return {
        namespaces: namespaces.map((name) => (name === "translation" ? DEFAULT_NAMESPACE : name)),
        key: written === HELD_ELSEWHERE ? written : key,
        ...(fallback !== undefined && { fallback }),
        ...((isBacked || at < all.length - 1) && { isBacked: true }),
        ...(values && { values }),
      };
    });
  });
}

/** The keys in an argument: a list of them is tried in its order. */
function alternativesIn(argument: Expression): readonly Expression[] {
  return isArrayLiteralExpression(argument) ? argument.elements : [argument];
}

function keysOf(node: Expression, checker: Checker): string[] {
  return isWritten(node) ? [node.text] : [...new Set(textsOf(checker.getTypeAtLocation(node)))];
}

/** All texts that a type allows, with "*" for what it leaves open. */
function textsOf(type: Type): string[] {
  if (type.isStringLiteralType()) return [type.value];
  if (type.isUnionType()) return type.getTypes().flatMap(textsOf);
  if (type.isTemplateLiteralType()) return [type.texts.join("*")];
  return type.flags & TypeFlags.Nullable ? [] : ["*"];
}

type Options = Pick<Lookup, "fallback" | "isBacked" | "values"> & { namespace?: string };

/** What follows the key: a text, values to fill in, or both. */
function readOptions(given: readonly Expression[], checker: Checker): Options {
  const options: Options = { values: [] };
  for (const node of given) {
    if (isWritten(node)) {
      options.fallback = node.text;
      continue;
    }
    const type = checker.getTypeAtLocation(node);
    if (isText(type)) options.isBacked = true;
    else if (type.flags & TypeFlags.Any || type.getStringIndexType()) delete options.values;
    else options.values?.push(...type.getProperties().map(({ name }) => name));
    if (isObjectLiteralExpression(node)) Object.assign(options, namedOptions(node));
  }
  return options;
}

function namedOptions(node: ObjectLiteralExpression): Options {
  const options: Options = {};
  for (const property of node.properties) {
    if (!isPropertyAssignment(property) && !isShorthandPropertyAssignment(property)) continue;
    const name = property.name.getText();
    const value = isPropertyAssignment(property) ? property.initializer : property.name;
    if (name === "ns" && isWritten(value)) options.namespace = value.text;
    if (name !== "defaultValue") continue;
    if (isWritten(value)) options.fallback = value.text;
    else options.isBacked = true;
  }
  return options;
}

function isText(type: Type): boolean {
  return type.isUnionType()
    ? type.getTypes().some(isText)
    : Boolean(type.flags & (TypeFlags.String | TypeFlags.StringLiteral | TypeFlags.TemplateLiteral));
}

/** A full key in a table, a property or a call of one's own, with the text that may follow it there. */
function lookupsOfText(node: Node, checker: Checker): Omit<Lookup, "place">[] {
  const next =
    isWritten(node) && isCallExpression(node.parent) ? argumentAfter(node, node.parent) : undefined;
  return writtenTexts(node, checker).flatMap((text) => {
    const [, namespace = "", key = ""] = FULL_KEY.exec(text) ?? [];
    if (!NAMESPACES.has(namespace)) return [];
    return [{ namespaces: [namespace], key, ...(next && isWritten(next) && { fallback: next.text }) }];
  });
}

/** A text put together counts where the compiler knows all that may come of it, which a TextKey makes it do. */
function writtenTexts(node: Node, checker: Checker): string[] {
  if (isWritten(node)) return [node.text];
  const mayBeKey = isTemplateExpression(node) && NAMESPACES.has(node.head.text.split(":")[0]!);
  return mayBeKey ? textsOf(checker.getTypeAtLocation(node)) : [];
}

const argumentAfter = (node: Node, call: CallExpression) =>
  call.arguments[call.arguments.indexOf(node as Expression) + 1];

function placeOf(node: Node, file: SourceFile): string {
  const line = file.text.slice(0, node.getStart(file)).split("\n").length;
  return `${relative(ROOT, file.fileName)}:${line}`;
}

function isWritten(node: Node): node is StringLiteral | NoSubstitutionTemplateLiteral {
  return isStringLiteral(node) || isNoSubstitutionTemplateLiteral(node);
}
