import { mediaTypeOf } from "../mediaTypes.ts";

/** Code is passed over: what looks like a picture there is an example. */
const CODE = /(?:^|\n)(?<fence>```|~~~)[\s\S]*?\n\k<fence>|`[^`\n]+`/;
const PICTURE = /(?<start>!\[[^\]]*\]\(\s*)(?:<(?<quoted>[^>\n]+)>|(?<plain>[^\s)]+))/;
const PARTS = new RegExp(`${CODE.source}|${PICTURE.source}`, "g");
const ELSEWHERE = /^(?:[a-z][a-z\d+.-]*:|[/\\#])/i;

/** The pictures that a text names by their places on this computer. */
export const picturesNamed = (markdown: string): string[] => [
  ...new Set(
    [...markdown.matchAll(PARTS)]
      .map(({ groups = {} }) => pathOf(groups["quoted"] ?? groups["plain"] ?? ""))
      .filter((path) => path !== "" && !/^(?:[a-z][a-z\d+.-]+:|\/\/|#)/i.test(path)),
  ),
];

/** The same text with other addresses for some of its pictures. */
export const withAddresses = (markdown: string, addresses: ReadonlyMap<string, string>): string =>
  markdown.replace(PARTS, (whole, ...rest) => {
    const { start = "", quoted, plain } = rest.at(-1) as Record<string, string | undefined>;
    const address = addresses.get(pathOf(quoted ?? plain ?? ""));
    return address ? start + address : whole;
  });

/** Much more than any text needs, and less than an import may have. */
const MOST_LETTERS = 60_000_000;

/**
 * Takes the pictures that lie beside a Markdown file into its text. `read` answers one in base 64, by its path from the
 * file's folder, or nothing when it can't be had; its name then stays.
 */
export async function takePicturesBeside(
  markdown: string,
  read: (path: string) => Promise<string | undefined>,
): Promise<string> {
  const parts: string[] = [];
  let [end, letters] = [0, 0];
  for (const { 0: whole, index, groups = {} } of markdown.matchAll(PARTS)) {
    const path = pathOf(groups["quoted"] ?? groups["plain"] ?? "");
    const type = mediaTypeOf(path);
    if (!type.startsWith("image/") || ELSEWHERE.test(path)) continue;
    const picture = await read(path);
    if (!picture || (letters += picture.length) > MOST_LETTERS) continue;
    parts.push(markdown.slice(end, index), `${groups["start"]}data:${type};base64,${picture}`);
    end = index + whole.length;
  }
  return parts.join("") + markdown.slice(end);
}

function pathOf(address: string): string {
  const path = address.replace(/[?#].*$/, "");
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
