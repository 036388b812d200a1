import { Search } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { FindSteps } from "#src/ui/findSteps.tsx";
import { Input } from "#src/ui/input.tsx";
import { Spinner } from "#src/ui/progress.tsx";
import type { ChatMessage } from "#src/chat/runtime/types.ts";
import { typedKey } from "#src/ui/ime.ts";
import { findHits, type Hit } from "./findHits.ts";
import { bringToMiddle, clearMarks, markHits, MARKS } from "./markHits.ts";

export interface SearchBarProps {
  field: RefObject<HTMLInputElement | null>;
  /** All messages that are shown; older ones may still come in. */
  messages: readonly ChatMessage[];
  isLoading: boolean;
  /** The element that holds what is drawn of the messages. */
  content: RefObject<HTMLElement | null>;
  /** Draws a message and brings it into sight. */
  onShow: (messageId: string) => void;
  onClose: () => void;
}

/** Finds words in the whole conversation, of which the page holds only what is in sight. */
export function SearchBar({ field, messages, isLoading, content, onShow, onClose }: SearchBarProps) {
  const { t } = useTranslation("chat");
  const [words, setWords] = useState("");
  const [chosen, setChosen] = useState<Hit>();
  const hits = useMemo(() => findHits(messages, words), [messages, words]);
  const known = hits.findIndex((hit) => hit.messageId === chosen?.messageId && hit.place === chosen.place);
  const current = hits[known];

  const show = (hit: Hit | undefined) => {
    setChosen(hit);
    if (!hit) return;
    onShow(hit.messageId);
    requestAnimationFrame(() => {
      const found = content.current && markHits(content.current, words, hit);
      if (found) bringToMiddle(found);
    });
  };
  const step = (by: number) => show(hits.at((known + by) % hits.length));
  // the newest is what most people mean; what was chosen stays while older ones come in
  const latest = useRef(show);
  useEffect(() => {
    latest.current = show;
  });
  const newest = hits.at(-1);
  const isLost = current === undefined;
  useEffect(() => {
    if (isLost) latest.current(newest);
  }, [isLost, newest]);

  useEffect(() => {
    const element = content.current;
    if (!element) return;
    const mark = () => markHits(element, words, current);
    mark();
    const observer = new MutationObserver(mark);
    observer.observe(element, { childList: true, subtree: true, characterData: true });
    return () => {
      observer.disconnect();
      clearMarks();
    };
  }, [content, words, current]);

  const readKeys = (event: KeyboardEvent) => {
    const key = typedKey(event);
    if (key === "Escape") onClose();
    else if (key === "Enter") step(event.shiftKey ? 1 : -1);
    else return;
    event.preventDefault();
  };
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys of its field work on its buttons, too
    <search
      onKeyDown={readKeys}
      className="absolute top-2 right-5 z-10 flex items-center gap-1 rounded-card border border-line bg-raised p-1 shadow-floating"
    >
      <style>{MARKS}</style>
      <Input
        ref={field}
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- somebody has just asked for it
        autoFocus
        size="small"
        type="search"
        icon={<Search aria-hidden />}
        aria-label={t("find.label", "在对话中查找")}
        placeholder={t("find.label", "在对话中查找")}
        value={words}
        onChange={({ target }) => setWords(target.value)}
        trailing={
          <span role="status" className="text-xs text-faint tabular-nums">
            {words.trim() && `${known + 1}/${hits.length}`}
          </span>
        }
        boxClassName="w-64"
      />
      {isLoading && <Spinner />}
      <FindSteps
        labels={{
          previous: t("find.older", "上一处"),
          next: t("find.newer", "下一处"),
          close: t("find.close", "关闭查找"),
        }}
        isEmpty={hits.length === 0}
        onStep={step}
        onClose={onClose}
      />
    </search>
  );
}
