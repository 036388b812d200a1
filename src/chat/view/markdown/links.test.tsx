import { render, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { Markdown } from "#src/ui/markdown.tsx";
import { remarkAutoLinks } from "./links.ts";

test.each([
  ["看 https://a.example/b，其他", ["https://a.example/b"]],
  [
    "见https://a.example/x（或https://b.example/y_(z)）。",
    ["https://a.example/x", "https://b.example/y_(z)"],
  ],
  ["邮箱。www.a.example。", ["www.a.example"]],
  [
    "Look at norvane://resource/kivdoc/a-1. Or norvane://resource/kivdata/t?title=Prices, `norvane://resource/kivdoc/b`",
    ["norvane://resource/kivdoc/a-1", "Prices"],
  ],
  ["[看这里。](https://a.example/路径)", ["看这里。"]],
])("%j has the links %j", async (text, links) => {
  const { container } = render(
    <Markdown text={text} remarkPlugins={[remarkAutoLinks]} onLink={() => undefined} />,
  );
  const found = () => [...container.querySelectorAll("a")].map((link) => link.textContent);
  await waitFor(() => expect(found()).toEqual(links));
  for (const link of container.querySelectorAll("a"))
    expect(link.getAttribute("href")).not.toMatch(/%E3%80%82|%EF%BC/);
});
