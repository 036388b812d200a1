/*
 * Renders Markdown that may still be growing and redoes as little as possible for each addition.
 * The text is split into parts, the parts are cut into groups of fixed size, and each group is
 * memoized by the identity of its parts, so an addition at the end leaves earlier groups alone as
 * long as the splitter hands back the same part objects. Parts with a note are left out of the
 * running text and shown together at the end.
 */
import { type ComponentProps, memo, useCallback, useMemo, useState } from "react";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { openResourceUrlInSpace } from "#src/opening/resourceRouter.ts";
import { cx } from "#src/ui/className.ts";
import { preloadMarkdown, WHOLE_TEXT } from "#src/ui/markdown.tsx";
import { AnswerScope } from "./markdown/answerPicture.tsx";
import { ChatCodeBlock } from "./markdown/chatCodeBlock.tsx";
import { LinkTarget } from "./markdown/linkTarget.ts";
import { MarkdownPart } from "./markdown/markdownPart.tsx";
import { Notes } from "./markdown/notes.tsx";
import { createSplitter, type MarkdownPart as Part } from "./markdown/splitMarkdown.ts";
import { closeOpenMarks } from "./markdown/whileWriting.ts";

// a window that begins with a new task has none to show yet
const showsConversation = Object.values(useChatStore.getState().currentSessionIdBySpaceId).some(Boolean);
// Runs once, when the module loads. Where requestIdleCallback doesn't exist, the other branch
// preloads nothing.
if (showsConversation) preloadMarkdown();
else globalThis.requestIdleCallback?.(preloadMarkdown);

export interface MarkdownRendererProps {
  text: string;
  /** Where links open. */
  tabScopeKey?: string | null;
  /** Whether more of the text is to come. */
  isStreaming?: boolean;
  className?: string;
}

/** An agent's words, also while they are coming in. */
export function MarkdownRenderer({
  text,
  tabScopeKey = null,
  isStreaming = false,
  className,
}: MarkdownRendererProps) {
  // The splitter belongs to this mounted instance and keeps its identity between renders, so the
  // memo below splits again only when the text changes.
  const [split] = useState(createSplitter);
  const parts = useMemo(() => split(text), [split, text]);
  const notes = parts.filter(({ note }) => note);
  // One string instead of a list, so that memoized groups can compare it by value; a list would be
  // new at each render and defeat isSameGroup.
  const names = notes.map(({ note }) => note).join("\n");
  const open = useCallback(
    (address: string, external = false) => void openResourceUrlInSpace(address, tabScopeKey, { external }),
    [tabScopeKey],
  );
  return (
    <LinkTarget value={open}>
      <AnswerScope value={tabScopeKey}>
        <div {...WHOLE_TEXT} className={cx("markdown-body space-y-2", className)}>
          {groupsOf(parts).map((group, place, { length }) => (
            <PartGroup
              key={place}
              parts={group}
              isFirst={place === 0}
              notes={names}
              isGrowing={isStreaming && place === length - 1}
              isFar={place < length - 3}
            />
          ))}
          {notes.length > 0 && <Notes notes={notes} names={names} />}
        </div>
      </AnswerScope>
    </LinkTarget>
  );
}

/** Page and React pass over what hasn't changed, however long the text gets. */
const GROUP_SIZE = 32;

/**
 * 70 parts give three groups of 32, 32 and 6. Groups begin at fixed multiples, so parts added at
 * the end never push earlier ones into another group, and the place can serve as key. Without
 * parts there are no groups.
 */
const groupsOf = (parts: readonly Part[]): (readonly Part[])[] =>
  Array.from({ length: Math.ceil(parts.length / GROUP_SIZE) }, (_, place) =>
    parts.slice(place * GROUP_SIZE, (place + 1) * GROUP_SIZE),
  );

interface PartGroupProps {
  parts: readonly Part[];
  isFirst: boolean;
  notes: string;
  /** Whether more is to come at the group's end. */
  isGrowing: boolean;
  /**
   * True before the last three groups: with five groups, for places 0 and 1. The browser may skip
   * drawing these while they are off screen.
   */
  isFar: boolean;
}

/**
 * The list of parts is sliced anew at each render, so its entries are compared by identity.
 * isFirst can be left out because the place is the group's key and never changes for it. Any other
 * new prop has to be compared here, or its change won't show.
 */
const isSameGroup = (one: PartGroupProps, other: PartGroupProps) =>
  one.notes === other.notes &&
  one.isGrowing === other.isGrowing &&
  one.isFar === other.isFar &&
  one.parts.length === other.parts.length &&
  one.parts.every((part, place) => part === other.parts[place]);

const PartGroup = memo(function PartGroup({ parts, isFirst, notes, isGrowing, isFar }: PartGroupProps) {
  return (
    // the browser remembers its height before it passes over it
    <div
      className={cx("space-y-2 [contain-intrinsic-size:auto_800px]", isFar && "[content-visibility:auto]")}
    >
      {parts.map(({ text, code, note }, place) => {
        // Only the last part of the last group can be unfinished; all others are passed on with
        // their text as it is.
        const isOpen = isGrowing && place === parts.length - 1;
        if (note) return null;
        if (code) return <Code key={place} {...code} isOpen={isOpen} />;
        return (
          <MarkdownPart
            key={place}
            text={isOpen ? closeOpenMarks(text) : text}
            notes={notes}
            isBelow={!isFirst || place > 0}
          />
        );
      })}
    </div>
  );
}, isSameGroup);

/**
 * The fields of a code part are spread into props, so memo compares them one by one and not the
 * object that held them.
 */
const Code = memo((props: ComponentProps<typeof ChatCodeBlock>) => <ChatCodeBlock {...props} />);
