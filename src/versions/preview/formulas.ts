import "katex/dist/katex.min.css";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import type { MarkdownProps } from "#src/ui/markdown.tsx";

/** Loads with the first text that may hold one. */
export const formulaPlugins = {
  remarkPlugins: [remarkMath],
  rehypePlugins: [[rehypeKatex, { throwOnError: false, errorColor: "inherit", maxExpand: 200, maxSize: 40 }]],
} satisfies Pick<MarkdownProps, "remarkPlugins" | "rehypePlugins">;
