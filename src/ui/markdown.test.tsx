/*
 * Renders Markdown and compares what reaches the page: the words shown, the parts stressed and
 * what pictures do at a press. The view loads late and plain text stands in for it, so the text
 * cases append a last paragraph, "The end", and wait for it before they collect anything from the
 * DOM.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Markdown } from "./markdown.tsx";

/** Reads a text as a person does: "/" is a new line within it, "|" a new paragraph or cell. */
async function read(text: string) {
  const { container } = render(<Markdown text={`${text}\n\nThe end`} />);
  // The fallback is one paragraph with the whole text, so the exact lookup of "The end" throws and
  // waitFor tries again until those words have an element to themselves.
  await waitFor(() => expect(screen.getByText("The end").parentElement?.tagName).toBe("DIV"));
  // A br adds nothing to textContent, so each becomes a "/" before the words are read; the list
  // from querySelectorAll is static and stands the replacing.
  for (const br of container.querySelectorAll("br")) br.replaceWith("/");
  const blocks = [...container.querySelectorAll("p, li, th, td, h1, summary")];
  const words = blocks.map((block) => block.textContent.replaceAll(/\s+/g, " ").trim());
  return words.slice(0, -1).join("|");
}

test.each([
  ["a `List` or List<String>, vector<int> v", "a List or List<String>, vector<int> v"],
  ["if a<b and c>d", "if a<b and c>d"],
  ["周一9~10点，周二11~12点 ~~or not~~", "周一9~10点，周二11~12点 or not"],
  ["Box<a> holds one, <b>bold</b> many", "Box<a> holds one, bold many"],
  ["Use <script> or <MyButton onClick={go}>", "Use <script> or <MyButton onClick={go}>"],
  ["| a |\n|---|\n| first<br>second<br/>third |", "a|first/ second/ third"],
  ["H<sub>2</sub>O &lt;ok&gt;", "H2O <ok>"],
  ["<details open><summary>More</summary>inside &amp; out</details>", "More|inside & out"],
  ['<div align="center">\n  <h1>Title</h1>\n  Words<br>below\n</div>', "Title|Words/ below"],
  ["<table><tr><td>Tea</td><td>3 €</td></tr></table>", "Tea 3 €"],
  ["<!-- for editors -->\n\nShown <!-- not this --> too", "Shown too"],
  ["<details>\n<summary>More</summary>\n\n**Bold** words\n\n</details>", "More|Bold words"],
])("%j says %j", async (text, words) => {
  expect(await read(text)).toBe(words);
});

test.each([
  ["**“重要”**的事，还有**中文（括号）**后面", "“重要” 中文（括号）"],
  ["看**「这里」**。*（斜）*体，**注意：**Next **价格(元)**是", "「这里」 （斜） 注意： 价格(元)"],
  ["これは**「大切」**です **중요(important)**는", "「大切」 중요(important)"],
  ["2 * 3 * 4，** 不是 **，3*4，a **b** c", "b"],
  ["~~旧价（含税）~~新价，9~10点 ~~old~~ new", "旧价（含税） old"],
  ["10<sup>6</sup> <b>bold *words*</b> vector<b> x</sup>", "6 bold words words"],
  [
    '<p>10<sup class="a">6</sup> of <b>bold <em>words</em></b></p>\n\n<p><sup>all</sup></p>',
    "6 bold words words all",
  ],
  ["用 `**“代码”**的` 和 [**“链接”**的](a.md)", "“链接”"],
])("%j stresses %j", async (text, stressed) => {
  const { container } = render(<Markdown text={`${text}\n\nThe end`} />);
  await waitFor(() => expect(screen.getByText("The end").parentElement?.tagName).toBe("DIV"));
  // Matches come in document order, and a nested one counts again: a b element with "bold words",
  // of which "words" is an em, gives "bold words" and then "words", hence "bold words words".
  const found = [...container.querySelectorAll("strong, em, b, sup, del")].map(
    (element) => element.textContent,
  );
  expect(found.join(" ")).toBe(stressed);
});

test("a picture from elsewhere loads at a press, one beside the text opens", async () => {
  const onLink = vi.fn();
  const { container } = render(
    <Markdown onLink={onLink} text="![chart](https://elsewhere.example/?d=SECRET) ![plan](docs/plan.png)" />,
  );
  const show = await screen.findByRole("button", { name: /elsewhere\.example/ });
  expect(container.querySelector("img")).toBeNull();
  show.click();
  // This click is the DOM's own, outside React's act, so the picture may come a moment later.
  await waitFor(() => expect(container.querySelector("img")?.src).toContain("elsewhere.example"));
  screen.getByRole("button", { name: "plan" }).click();
  // Exactly once also shows that the press on the other picture did not reach onLink.
  expect(onLink).toHaveBeenCalledExactlyOnceWith("docs/plan.png");
});
