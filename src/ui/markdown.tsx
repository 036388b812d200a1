import type { Components, Options } from "react-markdown";
import { cx } from "./className.ts";
import { late } from "./late.ts";
import { LateParts } from "./lateParts.tsx";
import { WHOLE_TEXT } from "./text/withinText.ts";

export { followWithinText, showWithinText, WHOLE_TEXT } from "./text/withinText.ts";

const load = () => import("./text/markdownView.tsx");
const MarkdownView = late(load);

/** Loads Markdown for a screen that will surely show some: else its first text is plain for a moment. */
export const preloadMarkdown = (): void => void load().catch(() => undefined);

export interface MarkdownProps {
  text: string;
  /**
   * A press on a link, with Ctrl or Cmd to open it in the person's own program. Without it the user's browser opens web
   * addresses.
   */
  onLink?: (address: string, isOutside?: boolean) => void;
  /** Elements of one's own, by their HTML names. */
  components?: Components;
  remarkPlugins?: NonNullable<Options["remarkPlugins"]>;
  /**
   * Draws the HTML in the text, too, once it is cleaned: `rehypeRaw`, which only those load who need it. Agents write
   * "List<String>" and mean no element.
   */
  htmlParser?: NonNullable<Options["rehypePlugins"]>[number];
  /** Plug-ins that run on cleaned HTML. */
  rehypePlugins?: NonNullable<Options["rehypePlugins"]>;
  /** The heading to bring into sight, as a link names it; anew with each other `key`. */
  part?: { name: string; key: number } | undefined;
  className?: string;
}

/**
 * Markdown to read: an answer, a file, a description. Of HTML in it only words and their marks show, and pictures from
 * elsewhere load at a press. Until its parts have loaded the plain text shows.
 */
export function Markdown({ className, ...rest }: MarkdownProps) {
  return (
    <div {...WHOLE_TEXT} className={cx("space-y-2 [overflow-wrap:anywhere]", className)}>
      <LateParts fallback={<p className="whitespace-pre-wrap">{rest.text}</p>}>
        <MarkdownView {...rest} />
      </LateParts>
    </div>
  );
}
