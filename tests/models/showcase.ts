/*
 * Answers a model request as a scripted agent would, and keeps no state between requests: where
 * the conversation stands is worked out from its messages. The tool results since the person's
 * last message are counted, and their number picks the next turn. Most first requests go to
 * huntBug, until a widget is offered; its button sends a fixed sentence, and that sentence leads
 * to prepareSale instead. There the answers of earlier tools are searched for ids and addresses,
 * which go into the plan and the closing text.
 */
import { huntBug } from "./bugHunt.ts";
import { type ModelRequest, type Turn, textOf } from "./scriptedServer.ts";

/** What a press in the picture below the first answer asks. */
const SALE =
  "Prepare our autumn sale: the orders as a table, a plan that we can all edit, and slides for Monday.";

/**
 * Plays an agent that mends the failing test, offers to go on, and then makes a table, a document and a presentation:
 * what Norvane can do, in two minutes.
 */
export function showAround(request: ModelRequest): Turn {
  const { messages } = request;
  const asked = messages.findLastIndex(({ role }) => role === "user");
  // Only results after the last user message count, so each new message starts again at 0. Calls
  // made together in one turn add one result each.
  const results = messages.slice(asked + 1).filter(({ role }) => role === "tool");
  const answers = results.map(({ content }) => textOf(content));
  if (textOf(messages[asked]?.content).includes(SALE)) return prepareSale(answers);
  const turn = huntBug(request);
  // Up to the fourth result the turn of huntBug is passed on as it is, and so is a refusal at any
  // time, since it has no steps to add to. With five results the widget is added to its steps;
  // from the sixth on, only the closing sentence comes.
  if (answers.length < 5 || !Array.isArray(turn)) return turn;
  return answers.length === 5
    ? [...turn, { call: "show_widget", input: offer }]
    : [{ text: "Press there, or ask me for something else." }];
}

/**
 * SALE is put into a string in single quotes within an attribute in double quotes, so it may
 * contain neither. showAround looks for the same constant, which keeps button and answer in step.
 * At the start the slider shows 12 orders, 120 a month.
 */
const offer = {
  title: "What the discount costs",
  loading_message: "Counting what the change costs",
  format: "html",
  code: `<p>Orders of exactly 100 now get their tenth off. How many are there a month?</p>
<p><label>Orders <input id="orders" type="range" min="0" max="60" value="12" oninput="show()"></label>
<b id="cost"></b></p>
<p><button onclick="sendPrompt('${SALE}')">Prepare the autumn sale</button></p>
<script>function show() { cost.textContent = orders.value + ' orders, ' + orders.value * 10 + ' a month'; } show();</script>`,
};

/**
 * The plan and the chart repeat these numbers by hand and must change with them. The tea pots make
 * 100 + 300 + 100 = 500 of 647, which is "more than half" and the first bar.
 */
const ORDERS: [product: string, status: string, day: number, amount: number][] = [
  ["Tea pot", "Shipped", 2, 100],
  ["Mugs, set of four", "Shipped", 3, 64],
  ["Linen cloth", "Shipped", 5, 38],
  ["Tea pot", "Paid", 8, 300],
  ["Bread board", "Paid", 11, 45],
  ["Tea pot", "New", 21, 100],
];

function prepareSale(answers: string[]): Turn {
  // The first turn makes one call and so leads to 1. The second makes two, which leads to 3 and
  // the closing text. The answers stand in the order table, document, slides, and the links below
  // rely on that.
  switch (answers.length) {
    case 0:
      return [
        { text: "I begin with the orders, as a table that all of you can sort and edit." },
        {
          call: "create_table",
          input: {
            name: "Orders in September",
            fields: [
              { name: "Order", type: "text" },
              { name: "Product", type: "text" },
              { name: "Status", type: "select", choices: ["New", "Paid", "Shipped"] },
              { name: "Date", type: "date" },
              { name: "Amount", type: "number" },
            ],
            records: ORDERS.map(([Product, Status, day, Amount], index) => ({
              Order: `A-${index + 101}`,
              Product,
              Status,
              Date: `2026-09-${String(day).padStart(2, "0")}`,
              Amount,
            })),
          },
        },
      ];
    case 1:
      return [
        { text: "Tea pots bring in most, so the sale begins with them. Now the plan and the slides." },
        { call: "create_document", input: { title: "Autumn sale", markdown: planWith(answers[0]!) } },
        { call: "create_slides", input: slides },
      ];
    default:
      return [
        {
          text: `The autumn sale is prepared:

- ${linkFrom(answers[0], "Orders in September")} is a table: sort it, or look at it as a board.
- ${linkFrom(answers[1], "Autumn sale")} is the plan. The table stands in it, live, and others can write while you do.
- ${linkFrom(answers[2], "Tea pots first")} are the slides for Monday.

Your colleagues are at it, too: Ben and Mira wait in **Messages**, where Mira shares a task of hers, and **Projects** shows who does what.`,
        },
      ];
  }
}

/** A tool's answer says by which address the person opens what it made. */
function linkFrom(answer = "", name: string): string {
  // Takes the first address found in the answer. A missing answer, or one without an address,
  // leaves the name in bold rather than a dead link.
  const address = /norvane:\/\/resource\/[\w/-]+/.exec(answer)?.[0];
  return address ? `[${name}](${address})` : `**${name}**`;
}

/** The table shows within the text. */
function planWith(tableAnswer: string): string {
  // The id is what follows "kivdata/" in the tool's answer. Without one the plan leaves the live
  // table out and ends at its heading.
  const tableId = /kivdata\/([\w-]+)/.exec(tableAnswer)?.[1];
  return `**Tea pots first:** they bring in more than half of what we earn, and each costs exactly 100, where the discount begins.

## To do

- [ ] Ben: order the bags
- [ ] Mira: write to our regulars
- [ ] Ada: check the discount

## Orders
${tableId ? `\n:::kivdata{tableId="${tableId}" title="Orders in September"}\n:::\n` : ""}`;
}

const INK = "#16323a";
/**
 * Every text gets the same left edge and width as the chart, so only top, height, size and colour
 * are left to choose.
 */
const text = (id: string, content: string, top: number, height: number, size: number, color = INK) => ({
  id,
  type: "text",
  content: `<p>${content}</p>`,
  x: 80,
  y: top,
  width: 1_120,
  height,
  defaultFontSize: size,
  defaultColor: color,
});

const slides = {
  title: "Tea pots first",
  theme: {
    backgroundColor: "#f8f3ea",
    fontColor: INK,
    fontName: "Inter",
    themeColors: ["#1f4f59", "#d06f34", "#d9b25f", "#87a1aa", "#7b9a6d", "#8a6fa0"],
  },
  pages: [
    {
      background: { type: "color", value: INK },
      elements: [
        text("title", "<strong>Tea pots first</strong>", 250, 110, 60, "#f8f3ea"),
        text("about", "Our autumn sale, from 1 October", 380, 60, 26, "#d9b25f"),
      ],
    },
    {
      elements: [
        text("title", "<strong>More than half comes from one product</strong>", 64, 76, 38),
        {
          id: "chart",
          type: "chart",
          chartType: "bar",
          x: 80,
          y: 180,
          width: 1_120,
          height: 460,
          data: {
            labels: ["Tea pot", "Mugs", "Bread board", "Linen cloth"],
            legends: ["September"],
            series: [[500, 64, 45, 38]],
          },
          themeColors: ["#d06f34"],
          options: { showDataLabel: true },
        },
      ],
    },
  ],
};
