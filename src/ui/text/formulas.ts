import "katex/dist/katex.min.css";
import "./formulas.css";
import rehypeKatex from "rehype-katex";
import remarkMath from "remark-math";
import type { MarkdownProps } from "../markdown.tsx";

/** What draws formulas; loads with the first of them. */
export const formulaPlugins = {
  remarkPlugins: [[remarkMath, { singleDollarTextMath: false }]],
  // a formula that can't be read stands as it was written
  rehypePlugins: [[rehypeKatex, { throwOnError: false, errorColor: "inherit", maxExpand: 200, maxSize: 40 }]],
} satisfies Pick<MarkdownProps, "remarkPlugins" | "rehypePlugins">;
