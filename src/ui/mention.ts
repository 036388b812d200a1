export interface Mention {
  /** The place of the mention's "@" in the text. */
  at: number;
  /** What stands behind that, up to the caret. */
  query: string;
}

/** What somebody is looking for with an "@" at the caret. In addresses such as ada@example.com it looks for nothing. */
export function mentionAt(text: string, caret: number): Mention | null {
  const [whole, query] = /(?<![\w.+-])@([^\s@]*)$/.exec(text.slice(0, caret)) ?? [];
  return whole === undefined ? null : { at: caret - whole.length, query: query! };
}
