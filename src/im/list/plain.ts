/** Nothing in it means anything in Markdown, as in most of what people write to each other: it needn't be parsed. */
export const isPlain = (text: string): boolean =>
  !/[*_`#>|[\]~<&\\$]|^\s*(?:[-+=]|\d+[.)])|^(?: {4}|\t)|\n\s*\n|:\/\/|www\.|\S@\S|^\s|\s$/m.test(text);
