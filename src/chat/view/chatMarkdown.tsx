/*
 * Splits an agent's markdown into parts and draws each by its kind: code, notes gathered at the
 * end, or ordinary text. While an answer streams, only the last part is treated as unfinished.
 * Loading the module also triggers the preload of markdown, at once if some space has a current
 * conversation.
 */
import { type ComponentProps, memo, useCallback, useMemo, useState } from "react";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { cx } from "#src/ui/className.ts";
import { preloadMarkdown, WHOLE_TEXT } from "#src/ui/markdown.tsx";
import { CodeView } from "./markdown/codeView.tsx";
import { LinkTarget } from "./markdown/linkTarget.ts";
import { MarkdownPart } from "./markdown/markdownPart.tsx";
import { Notes } from "./markdown/notes.tsx";
import { createSplitter } from "./markdown/splitMarkdown.ts";
import { closeOpenMarks } from "./markdown/whileWriting.ts";

// a window that begins with a new task has none to show yet
const showsConversation = Object.values(useChatStore.getState().currentSessionIdBySpaceId).some(Boolean);
// Without requestIdleCallback in the browser, nothing is loaded ahead here.
if (showsConversation) preloadMarkdown();
else globalThis.requestIdleCallback?.(preloadMarkdown);

export interface ChatMarkdownProps {
  text: string;
  /** Where links open. */
  tabScopeKey?: string | null;
  /** More is to come. */
  isStreaming?: boolean;
  className?: string;
}

/** An agent's words, also while they are coming in. */
export function ChatMarkdown({
  text,
  tabScopeKey = null,
  isStreaming = false,
  className,
}: ChatMarkdownProps) {
  // Passed as an initializer, so createSplitter runs once and each mounted text keeps its own
  // splitter across all its updates.
  const [split] = useState(createSplitter);
  const parts = useMemo(() => split(text), [split, text]);
  const notes = parts.filter(({ note }) => note);
  // One string compares equal from one drawing to the next, where a new array of names never
  // would.
  const names = notes.map(({ note }) => note).join("\n");
  const open = useCallback(
    (address: string, external = false) => void openResourceUrlInSpace(address, tabScopeKey, { external }),
    [tabScopeKey],
  );
  return (
    <LinkTarget value={open}>
      <div {...WHOLE_TEXT} className={cx("markdown-body space-y-2", HEADINGS, className)}>
        {parts.map(({ text: own, code, note }, place) => {
          // Of three parts only the one at place 2 can grow; its open marks are closed for
          // drawing, and the text itself stays as it came.
          const isGrowing = isStreaming && place === parts.length - 1;
          if (note) return null;
          if (code) return <Code key={place} {...code} isOpen={isGrowing} />;
          return <MarkdownPart key={place} text={isGrowing ? closeOpenMarks(own) : own} notes={names} />;
        })}
        {notes.length > 0 && <Notes notes={notes} names={names} />}
      </div>
    </LinkTarget>
  );
}

/** Each stands first in its own part, but has something above it. */
const HEADINGS = "[&>*+*>:is(h1,h2)]:mt-3! [&>*+*>:is(h3,h4,h5,h6)]:mt-2!";

/**
 * The fields of a code part arrive as separate props, so memo compares their values and a finished
 * block is skipped even if its part object is new.
 */
const Code = memo((props: ComponentProps<typeof CodeView>) => <CodeView {...props} />);
