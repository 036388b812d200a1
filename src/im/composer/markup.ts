import { readPieces } from "#src/ui/editing.ts";
import { splitMentionSegments } from "../model/mentions.ts";

/** Finds the mentions in the field. */
export const MENTION_CHIP = "[data-mention]";

/** A draft as the field shows it: mentions are one piece each. */
export const nodesOf = (content: string): Node[] =>
  splitMentionSegments(content).map((segment) => {
    if (segment.type === "text") return document.createTextNode(segment.value);
    const chip = document.createElement("span");
    chip.contentEditable = "false";
    chip.className = "rounded-[4px] bg-hover px-0.5";
    chip.dataset["mention"] = segment.markdown;
    chip.textContent = segment.label;
    return chip;
  });

/** What the field, or a part of it, will send. */
export const contentOf = (field: Node): string =>
  readPieces(field, ({ dataset }) => dataset["mention"] ?? null).join("");
