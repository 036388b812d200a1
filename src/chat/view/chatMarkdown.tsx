import { memo, useMemo } from "react";
import { CodeBlock } from "#src/ui/code.tsx";
import { cx } from "#src/ui/className.ts";
import { Markdown, preloadMarkdown } from "#src/ui/markdown.tsx";
import { openChatLink } from "./markdown/openLink.ts";
import { splitMarkdown } from "./markdown/splitMarkdown.ts";

preloadMarkdown();

export interface ChatMarkdownProps {
  text: string;
  /** More is to come. */
  isStreaming?: boolean;
  className?: string;
}

/** An agent's words, also while they are coming in. */
export function ChatMarkdown({ text, className }: ChatMarkdownProps) {
  const parts = useMemo(() => splitMarkdown(text), [text]);
  return (
    <div className={cx("markdown-body space-y-2", className)}>
      {parts.map(({ text: own, code }, index) =>
        code ? (
          <CodeBlock key={index} text={code.text} language={code.language || undefined} />
        ) : (
          <Part key={index} text={own} />
        ),
      )}
    </div>
  );
}

const Part = memo(function Part({ text }: { text: string }) {
  return <Markdown text={text} onLink={openChatLink} />;
});
