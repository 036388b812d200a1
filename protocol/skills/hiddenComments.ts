const HIDDEN = /<!--([^]*?)(?:-->|$(?![^]))|^ {0,3}\[[^\]\n]+\]:[ \t]*(?:#|<>)[ \t]+(.+)$/gm;

/** People who look at the page see neither comments nor links that nothing points to, and agents read both. */
export const hiddenCommentsIn = (markdown: string): string =>
  [...markdown.matchAll(HIDDEN)]
    .map(([, comment = "", link = ""]) => (comment + link).trim())
    .filter(Boolean)
    .join("\n");
