/*
 * Runs a part of a Nimlet in a closed frame and carries messages both ways. A call from the frame
 * is read, answered by `answerNimlet`, and the answer is queued as a numbered word. Words stay in
 * the message until the frame reports the number it has heard.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import type { InstalledNimlet } from "#protocol/api/nimlet.ts";
import { readNimletCall } from "#protocol/nimlets/calls.ts";
import { isRecord } from "#src/bridge/values.ts";
import { ForeignFrame } from "#src/files/foreignFrame.tsx";
import { answerNimlet } from "./answerNimlet.ts";
import { nimletPage, type NumberedWords } from "./nimletPage.ts";
import { addPart, type NimletPart } from "./parts.ts";
import { storedItemsOf } from "./variables.ts";

interface NimletSandboxViewProps {
  instance: InstalledNimlet;
  part: "panel" | "background";
  className?: string;
}

/** A part of a Nimlet at work, which reaches nothing but what `answerNimlet` does for it. */
export function NimletSandboxView({ instance, part, className }: NimletSandboxViewProps) {
  const { id, nimlet } = instance;
  // other texts are another page; what it keeps meanwhile isn't
  return <Frame key={`${id} ${nimlet.texts_hash}`} {...{ instance, part, className }} />;
}

function Frame({ instance: { id, nimlet }, part, className }: NimletSandboxViewProps) {
  // Built once for each mount, with the items stored at that moment. Later changes to them don't
  // reload the page.
  const [html] = useState(() => nimletPage(nimlet, part, storedItemsOf(id)));
  const [words, setWords] = useState<NumberedWords["norvaneWords"]>([]);
  const message = useMemo((): NumberedWords => ({ norvaneWords: words }), [words]);
  const own = useRef<NimletPart>(undefined);
  useEffect(() => {
    // Numbers start at 1 and grow, because the frame skips any that isn't above the last it heard.
    let count = 0;
    const tell: NimletPart["tell"] = (word) => {
      const numbered = [++count, word] as const;
      setWords((before) => [...before, numbered]);
    };
    own.current = { instanceId: id, isBackground: part === "background", tell };
    // `addPart` hands back the cleanup that React runs when the part goes away.
    return addPart(own.current);
  }, [id, part]);
  const hear = async (data: unknown) => {
    const heard = isRecord(data) && data["norvaneHeard"];
    // When 2 is heard, words 1 and 2 go and 3 stays to be sent again.
    if (typeof heard === "number") return setWords((before) => before.filter(([number]) => number > heard));
    const call = readNimletCall(data);
    // Held before the wait, so the answer goes to the part that asked.
    const caller = own.current;
    if (call && caller) caller.tell(await answerNimlet(id, call, caller));
  };
  return (
    <ForeignFrame
      kind="closed"
      title={nimlet.name}
      html={html}
      message={message}
      onMessage={(data) => void hear(data)}
      className={className}
    />
  );
}
