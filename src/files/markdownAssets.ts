import { decoded } from "#protocol/values.ts";

/** Where a picture of a Markdown file lies: beside it, also when the address begins with "/". */
export function resolveMarkdownAssetUrl(source: string, baseDirectory: string | undefined): string {
  if (!source || baseDirectory === undefined || /^(https?|data|blob):/i.test(source)) return source;
  const steps: string[] = [];
  for (const step of `${baseDirectory.replaceAll("\\", "/")}/${decoded(source)}`.split("/")) {
    if (step === "..") steps.pop();
    else if (step !== "" && step !== ".") steps.push(step);
  }
  return `norvane-file:///${steps.map(encodeURIComponent).join("/")}`;
}
