import { isAbsolute } from "node:path";
import { forEachChild, parse, type SyntaxNode } from "unbash";
import { isInside, realPath } from "../../core/files.ts";

/** Programs that may stand in front of the file that they run. */
const INTERPRETERS = ["bash", "sh", "node", "python", "python3"];

/** Parts of a command that the shell passes on as they stand. */
const LITERAL = "Script Statement Command Word Literal SingleQuoted DoubleQuoted".split(" ");

/**
 * Whether a command does nothing but run one file in this folder. Whatever else stood in it, such as "; env", would get
 * the keys of the skill as well.
 */
export async function callsFileIn(folder: string, command: string): Promise<boolean> {
  const script = parse(command);
  const [statement, ...others] = script.commands;
  const call = statement?.command;
  if (script.errors?.length || others.length > 0 || statement?.background || call?.type !== "Command")
    return false;
  if (call.prefix.length > 0 || call.redirects.length > 0 || !isLiteral(script)) return false;
  const words = [
    call.name?.value ?? "",
    ...call.args.map((arg) => ("value" in arg ? String(arg.value) : "")),
  ];
  const file = INTERPRETERS.includes(words[0]!) ? words[1] : words[0];
  return file !== undefined && isAbsolute(file) && isInside(folder, await realPath(file));
}

function isLiteral(node: SyntaxNode): boolean {
  let isPlain = LITERAL.includes(node.type);
  forEachChild(node, (child) => void (isPlain &&= isLiteral(child)));
  return isPlain;
}
