import { type ComponentProps, createContext, memo, use } from "react";
import rehypeRaw from "rehype-raw";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { cx } from "#src/ui/className.ts";
import { ErrorBoundary } from "#src/ui/errorBoundary.tsx";
import { useFormulas } from "#src/ui/formulas.ts";
import { Markdown } from "#src/ui/markdown.tsx";
import { Picture } from "#src/ui/picture.tsx";
import { LocalPicture } from "./localPicture.tsx";
import { resolveMarkdownAssetUrl } from "./markdownAssets.ts";

export interface MarkdownViewerProps {
  content: string;
  /** The path of the text itself: its pictures lie beside it. */
  filePath?: string | undefined;
  /** Called for a link; without it only addresses of the web and of mail open. */
  onLink?: ((address: string, isOutside?: boolean) => void) | undefined;
  part?: ComponentProps<typeof Markdown>["part"];
  className?: string | undefined;
}

/** A Markdown file to read, with the HTML in it. */
export const MarkdownViewer = memo(function MarkdownViewer({
  content,
  filePath,
  onLink = openWebAddress,
  part,
  className,
}: MarkdownViewerProps) {
  const formulas = useFormulas(content.replace(FRONT_MATTER, ""), "document");
  return (
    <ErrorBoundary
      resetKeys={[content]}
      fallback={<p className={cx("leading-[1.7] whitespace-pre-wrap", className)}>{content}</p>}
    >
      <FolderContext value={filePath && folderOf(filePath)}>
        <Markdown
          {...formulas}
          onLink={onLink}
          part={part}
          htmlParser={rehypeRaw}
          components={{ img: FilePicture }}
          className={cx(
            // a column is at least as wide as its longest word
            "leading-[1.7] [&_table]:min-w-full [&_table]:[overflow-wrap:normal]",
            className,
          )}
        />
      </FolderContext>
    </ErrorBoundary>
  );
});

/** Finds what is for programs: title, tags and the like, between two lines of dashes at the very beginning. */
const FRONT_MATTER =
  /^\uFEFF?---[^\S\n]*\n(?:[\w-]+:.*\n(?:[^\S\n]+.*\n|-.*\n|[^\S\n]*\n)*)+---[^\S\n]*(?:\n|$)/;

function openWebAddress(address: string, external = false): void {
  if (/^(https?|mailto):/i.test(address)) void openResourceUrlInSpace(address, null, { external });
}

/** The folder in which the text lies. */
const FolderContext = createContext<string | undefined>(undefined);

function FilePicture({ src, alt = "" }: ComponentProps<"img">) {
  const folder = use(FolderContext);
  const address = resolveMarkdownAssetUrl(src ?? "", folder);
  if (/^(https?|data):/i.test(address)) return <Picture src={address} alt={alt} />;
  // nobody can mend it here
  if (!address.startsWith("norvane-file:")) return null;
  return <LocalPicture address={address} alt={alt} className="inline max-w-full" fallback={null} />;
}

const folderOf = (filePath: string) => filePath.replace(/[\\/][^\\/]*$/, "");
