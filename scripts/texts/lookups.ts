// Finds the texts that the pages look up: t("key") of useTranslation("namespace"), i18n.t("namespace:key"), and
// "namespace:key" held as data in a property named ...Key.
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { parseSync } from "vite";
import { ROOT } from "./sheets.ts";

export interface Lookup {
  /** "src/accounts/LoginForm.tsx:12" */
  place: string;
  /** Where the text may stand, in this order; anywhere when the translator came from outside. */
  namespaces: string[];
  /** With "*" for a part that comes from data. */
  key: string;
  /** The text that the code passes along. */
  fallback?: string;
  /** The names of the values that the code fills in; unknown when they come from elsewhere. */
  values?: string[];
}

type Node = { type: string; start: number } & Record<string, unknown>;
/** Names of translators in force, with their namespaces; nothing for a name that means something else. */
type Scope = Map<string, string[] | undefined>;

const DEFAULT_NAMESPACE = "common";
const FULL_KEY = /^([a-z][\w-]*):([\w-]+(?:\.[\w-]+)*)$/i;

export function findLookups(): Lookup[] {
  return globSync("src/**/*.{ts,tsx}", { cwd: ROOT })
    .filter((file) => !/\.test\.tsx?$/.test(file))
    .sort()
    .flatMap((file) => lookupsIn(file, readFileSync(join(ROOT, file), "utf8")));
}

/** Whether one of these keys answers the lookup. */
export function isKnown(key: string, keys: Iterable<string> = []): boolean {
  const pattern = new RegExp(`^${key.replaceAll(".", "\\.").replaceAll("*", ".+")}(_other)?$`);
  return [...keys].some((name) => pattern.test(name));
}

export function lookupsIn(file: string, source: string): Lookup[] {
  if (!/\bt\(|Key\b/.test(source)) return [];
  const found: Lookup[] = [];
  const add = (node: Node, lookup: Omit<Lookup, "place">) =>
    found.push({ place: `${file}:${source.slice(0, node.start).split("\n").length}`, ...lookup });
  visit(parseSync(file, source).program as unknown as Node, new Map(), add);
  return found;
}

function visit(node: Node, scope: Scope, add: (node: Node, lookup: Omit<Lookup, "place">) => void): void {
  const inner = /Function|^BlockStatement$/.test(node.type) ? new Map(scope) : scope;
  for (const parameter of (node.params as Node[] | undefined) ?? []) declareParameter(parameter, inner);
  if (node.type === "VariableDeclarator") declare(node.id as Node, node.init as Node | undefined, inner);
  if (node.type === "CallExpression") for (const lookup of lookupsOfCall(node, inner)) add(node, lookup);
  if (node.type === "Property") {
    const full = nameOf(node.key).endsWith("Key") && FULL_KEY.exec(textOf(node.value) ?? "");
    if (full) add(node, { namespaces: [full[1]!], key: full[2]! });
  }
  for (const child of children(node)) visit(child, inner, add);
}

/** Remembers `const { t } = useTranslation(...)`; any other `t` hides it. */
function declare(pattern: Node, value: Node | undefined, scope: Scope): void {
  if (pattern.type === "Identifier") scope.set(nameOf(pattern), undefined);
  if (pattern.type !== "ObjectPattern") return;
  const translates = value?.type === "CallExpression" && nameOf(value.callee) === "useTranslation";
  for (const property of pattern.properties as Node[])
    if (property.type === "Property")
      scope.set(
        nameOf(property.value),
        translates && nameOf(property.key) === "t" ? namespacesOf((value.arguments as Node[])[0]) : undefined,
      );
}

/** `t: TFunction` translates too, but only its caller knows from which namespace. */
function declareParameter(parameter: Node, scope: Scope): void {
  const annotation = (parameter.typeAnnotation as Node | undefined)?.typeAnnotation as Node | undefined;
  if (nameOf(annotation?.typeName) === "TFunction") scope.set(nameOf(parameter), []);
  else declare(parameter, undefined, scope);
}

function namespacesOf(argument: Node | undefined): string[] {
  const nodes =
    argument?.type === "ArrayExpression" ? (argument.elements as Node[]) : argument ? [argument] : [];
  const names = nodes.map(textOf).filter((name) => name !== undefined);
  return names.length > 0 ? names : [DEFAULT_NAMESPACE];
}

function lookupsOfCall(call: Node, scope: Scope): Omit<Lookup, "place">[] {
  const callee = call.callee as Node;
  const bound =
    callee.type === "Identifier"
      ? scope.get(nameOf(callee))
      : callee.type === "MemberExpression" &&
          nameOf(callee.object) === "i18n" &&
          nameOf(callee.property) === "t"
        ? [DEFAULT_NAMESPACE]
        : undefined;
  const [first, second, third] = call.arguments as Node[];
  if (!bound || !first) return [];

  const options = [second, third].find((argument) => argument?.type === "ObjectExpression");
  const namespaces = optionOf(options, "ns") ? [optionOf(options, "ns")!] : bound;
  const values = valuesOf(call.arguments as Node[], options);
  const fallback = textOf(second) ?? optionOf(options, "defaultValue");
  return keysOf(first).map((written) => {
    const [key = "", namespace] = written.split(":").reverse();
    return {
      namespaces: namespace ? [namespace] : namespaces,
      key,
      ...(fallback !== undefined && { fallback }),
      ...(values && { values }),
    };
  });
}

/** The keys that an argument may give; none when only running the code can tell. */
function keysOf(node: Node): string[] {
  if (node.type === "ConditionalExpression")
    return [node.consequent, node.alternate].flatMap((way) => keysOf(way as Node));
  const text = node.type === "TemplateLiteral" ? patternOf(node) : textOf(node);
  return text === undefined ? [] : [text];
}

function patternOf(template: Node): string | undefined {
  const parts = (template.quasis as { value: { cooked: string } }[]).map((part) => part.value.cooked);
  return parts[0] ? parts.join("*") : undefined;
}

function valuesOf([, ...others]: Node[], options: Node | undefined): string[] | undefined {
  const isReadable = others.every(
    (node) => node === options || /^(Literal|TemplateLiteral)$/.test(node.type),
  );
  const properties = (options?.properties as Node[] | undefined) ?? [];
  if (!isReadable || properties.some((property) => property.type === "SpreadElement")) return undefined;
  return properties.map((property) => nameOf(property.key));
}

function optionOf(options: Node | undefined, name: string): string | undefined {
  const property = (options?.properties as Node[] | undefined)?.find(
    (property) => nameOf(property.key) === name,
  );
  return textOf(property?.value);
}

function textOf(node: unknown): string | undefined {
  const { type, value } = (node ?? {}) as Node;
  return type === "Literal" && typeof value === "string" ? value : undefined;
}

const nameOf = (node: unknown): string => ((node ?? {}) as { name?: string }).name ?? "";

function children(node: Node): Node[] {
  return Object.values(node)
    .flat()
    .filter((value): value is Node => typeof (value as Node | null)?.type === "string");
}
