/*
 * Gives agents four tools for presentations: reading, making, editing, and viewing a page as a
 * picture. All of them work through requests made for the user of the run's session, so the deck
 * itself stays with the backend. The two that write have a check that tries out what can fail
 * beforehand, and a run that first swaps named files for what a deck can hold and then sends the
 * change. Their answers include the faults that look finds on the pages. What is read is shortened
 * before it goes to the model, by outline or by leaving out default values.
 */
import { z } from "zod";
import { withQuery } from "#protocol/api/path.ts";
import { type ProjectPage, SLIDE, type SlideEdit, type SlideProject } from "#protocol/api/slide.ts";
import {
  type SlideElement,
  SLIDE_PRESET_SIZES,
  type SlidePreset,
  type SlideTheme,
} from "#protocol/slides/model.ts";
import { normalizeSlidePageId } from "#protocol/slides/links.ts";
import { projectElementToSlideElement } from "#protocol/slides/records/elements.ts";
import { isSame } from "#protocol/slides/same.ts";
import { wordsOfElement } from "#protocol/slides/words.ts";
import type { OwnRequests } from "../../requests/ownRequests.ts";
import type { Access, Tool, ToolJob } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { fitPicture } from "./fitPicture.ts";
import { accessToFiles, requireFiles, withFiles } from "./givenFiles.ts";
import { keepMadePictures, keepPicture } from "./pictures.ts";
import { explainAs, linkTo, placeForNew } from "./resources.ts";

export const CHANGING_SLIDES = ["create_slides", "edit_slides"];

const id = z.string().min(1);
/**
 * Any keys and values pass, so the schemas below check the frame of a page or edit but not what is
 * in it.
 */
const fields = z.record(z.string(), z.unknown());
/**
 * A preset stands for a fixed canvas size in create_slides, which "custom" can't give. The cast is
 * needed because z.enum wants a list with at least one entry.
 */
const PRESETS = Object.keys(SLIDE_PRESET_SIZES).filter((name) => name !== "custom") as [
  SlidePreset,
  ...SlidePreset[],
];
const OPS = [
  "add_page",
  "change_page",
  "move_page",
  "delete_page",
  "add_element",
  "change_element",
  "delete_element",
] as const;

const inputs = {
  read: z.object({
    slide_id: id,
    pages: z.array(z.string()).optional().describe('Ids, or "page-2"; all without it'),
    detail: z.enum(["outline", "full"]).optional().describe("Full: with all elements, to change them"),
  }),
  create: z.object({
    title: z.string().min(1).max(200),
    preset: z.enum(PRESETS).optional().describe("16:9 has 1280 × 720 pixels"),
    theme: fields.optional().describe("backgroundColor, fontColor, fontName, themeColors (six)"),
    pages: z
      .array(fields)
      .min(1)
      .describe(
        "Each {elements, background?, notes?, turningMode?}. An element has type (text, image, shape, line, table, chart, latex), x, y, width, height in pixels, and its own fields: text has content (HTML), defaultFontSize (points), defaultColor; image has src (a file or address); shape has pathFormula (rect, roundRect, ellipse, triangle, rightArrow, chevron, star5 …), fill, text; line has start, end ([x, y], from its own x, y); table has data (rows of texts, the first with the names of the columns); chart has chartType (bar stands, column lies, line, area, pie, ring, radar, scatter), data {labels, legends, series}. What says no colour gets one that can be read.",
      ),
  }),
  edit: z.object({
    slide_id: id,
    edits: z
      .array(
        z.object({
          op: z.enum(OPS),
          page: z.string().optional().describe('Its id or "page-2"; not for add_page'),
          element: z.string().optional().describe("The id of the element to change or delete"),
          fields: fields.optional().describe("Of the new page or element, or those that change"),
          after: z
            .string()
            .optional()
            .describe('The page behind which it comes; "" puts it first, nothing puts it last'),
        }),
      )
      .min(1),
  }),
  view: z.object({ slide_id: id, page: z.string().min(1).describe('Its id or "page-2"') }),
};

const reading: Access = { kind: "object", name: "slides", writes: false };
/**
 * A new deck has no id yet, so create_slides asks for writing in general, while edit_slides names
 * the one deck it changes.
 */
const writing = (slideId?: string): Access => ({
  kind: "object",
  name: "slides",
  writes: true,
  ...(slideId && { resource: { type: "kivslide", id: slideId } }),
});

/** How wide a view of a page is: enough to be read. */
const VIEW_WIDTH = 960;

/** What agents do with people's presentations. */
export function slideTools(requests: Pick<OwnRequests, "call" | "download">, accounts: string): Tool[] {
  const read: Tool<z.infer<typeof inputs.read>> = {
    name: "read_slides",
    description: "Reads a presentation of Norvane: the outline with its notes, or pages with all elements.",
    input: inputs.read,
    access: () => [reading],
    async run({ slide_id, pages: wanted, detail = "outline" }, { run, signal }) {
      const deck = await requests
        .call(run.session.userId, SLIDE.DETAIL(slide_id), { method: "GET", signal })
        .catch(explain);
      // Page names follow the position, counted from 1, so they shift when a page is added or
      // deleted before them. That is why the answer gives the id next to the name.
      const all = (deck.pages ?? []).map((page, at) => ({ page, name: `page-${at + 1}` }));
      const named = wanted?.map((each) => normalizeSlidePageId(each) ?? each);
      // A page is chosen by its name or its id; ids are compared in the form in which they were
      // given. A name that fits no page is passed over without an error, and an empty list chooses
      // none.
      const chosen = all.filter(
        ({ page, name }) => !named || named.includes(name) || wanted!.includes(page.id),
      );
      const describePage = detail === "full" ? wholePage : outlineOf;
      const pages = chosen.map(({ page, name }) => ({ page: name, id: page.id, ...describePage(page) }));
      const size = `${deck.canvas_width} × ${deck.canvas_height}`;
      // what is added shall look as if it had been there from the beginning
      const { backgroundColor, fontColor, fontName, themeColors } = deck.theme;
      const theme = { backgroundColor, fontColor, fontName, themeColors };
      return { success: true, data: { ...describe(deck), size, theme, total_pages: all.length, pages } };
    },
  };

  const create: Tool<z.infer<typeof inputs.create>> = {
    name: "create_slides",
    description:
      "Makes a presentation that people edit and show in Norvane. Answers its link, and what looks wrong on its pages.",
    input: inputs.create,
    // Files named in the pages need access of their own, besides that to the slides.
    access: ({ pages }) => [writing(), ...accessToFiles(pages)],
    // A missing file or place for the deck comes out here, before the person is asked to approve.
    async check({ pages }, job) {
      await requireFiles(pages, job);
      await placeForNew(requests, "kivslide", job);
    },
    async run({ title, preset = "16:9", theme, pages }, job) {
      const { run, signal } = job;
      const { width: canvas_width, height: canvas_height } = SLIDE_PRESET_SIZES[preset];
      // From here on the pages no longer name files of the working folder. If a file can't be
      // taken, this throws before any deck is made.
      const given = (await withFiles(pages, job)) as unknown as ProjectPage[];
      // check looked up the place as well but hands nothing on, so it is looked up again here.
      const place = await placeForNew(requests, "kivslide", job);
      const body = { ...place, name: title, preset, canvas_width, canvas_height, pages: given };
      const deck = await requests
        .call(run.session.userId, SLIDE.CREATE, {
          method: "POST",
          body: { ...body, ...(theme && { theme: theme as unknown as SlideTheme }) },
          run,
          signal,
        })
        .catch(explain);
      return { success: true, data: { ...describe(deck), ...(await look(deck, job)) } };
    },
  };

  const edit: Tool<z.infer<typeof inputs.edit>> = {
    name: "edit_slides",
    description:
      "Changes a presentation: all edits or none. People may be working in it, so name only the fields that change. Answers what looks wrong on the changed pages.",
    input: inputs.edit,
    access: ({ slide_id, edits }) => [writing(slide_id), ...accessToFiles(edits)],
    // Sends the same edits as a trial, so an edit of a page that isn't there fails before the
    // person is asked. File names are still as the model gave them, as files are only taken over
    // in run. toEdit also throws here when an edit lacks its page or element.
    async check({ slide_id, edits }, job) {
      await requireFiles(edits, job);
      const { run, signal } = job;
      const body = { edits: edits.map(toEdit), is_trial: true };
      await requests
        .call(run.session.userId, SLIDE.EDIT(slide_id), { method: "POST", body, run, signal })
        .catch(explain);
    },
    async run({ slide_id, edits }, job) {
      const { run, signal } = job;
      const { userId } = run.session;
      // Files are replaced in the raw edits first, and only then are these brought into the shape
      // of the request.
      const body = { edits: (await withFiles(edits, job)).map(toEdit) };
      const { page_ids, busy } = await requests
        .call(userId, SLIDE.EDIT(slide_id), { method: "POST", body, run, signal })
        .catch(explain);
      // The deck is read again after the edits, because look names pages by their position and
      // needs the new order.
      const deck = await requests
        .call(userId, SLIDE.DETAIL(slide_id), { method: "GET", signal })
        .catch(explain);
      return { success: true, data: { ...describe(deck), busy, ...(await look(deck, job, page_ids)) } };
    },
  };

  const view: Tool<z.infer<typeof inputs.view>> = {
    name: "view_slide",
    description: "Shows a page of a presentation as a picture, as people see it.",
    input: inputs.view,
    access: () => [reading],
    async run({ slide_id, page }, { run, signal, callId }) {
      const path = withQuery(SLIDE.PICTURE(slide_id), { page, width: VIEW_WIDTH });
      const bytes = await requests.download(run.session.userId, path, { signal }).catch(explain);
      // Without a fitting picture there is nothing to show, so this is answered as a failure and
      // not as an empty result.
      const fitting = await fitPicture(bytes);
      if (!fitting) throw new ToolFailure("upstream_error", "The page could not be drawn.");
      // Kept twice from the same bytes: this one goes to the model in data, the next into the
      // presentation for the person.
      const picture = await keepPicture(accounts, run.session, callId, fitting);
      // the person sees it, too
      const pictures = await keepMadePictures(accounts, run.session, callId, [fitting]);
      return {
        success: true,
        data: { slide_id, page, picture },
        presentation: { kind: "pictures", data: { pictures } },
      };
    },
  };

  return [read, create, edit, view] as Tool[];

  /**
   * Looks for faults in a deck, as whoever places things without seeing them needs to hear of them. Finds none where
   * nothing can draw.
   */
  async function look(deck: SlideProject, { run, signal }: ToolJob, pageIds?: readonly string[]) {
    // An empty list means that the edits left no page to look at, while no list at all means the
    // whole deck, as after create_slides. Without this line an empty list would be sent as an
    // empty pages value.
    if (pageIds?.length === 0) return { faults: [] };
    const query = pageIds ? { pages: pageIds.join() } : {};
    // The deck is already made or changed by now, so a failure here must not make the tool call
    // look failed. It counts as no faults found.
    const { faults } = await requests
      .call(run.session.userId, SLIDE.FAULTS(deck.id), { method: "GET", query, signal })
      .catch(() => ({ faults: [] }));
    // Faults come with page ids and are answered with the names that the model uses: the page at
    // index 2 becomes page-3.
    const nameOf = (pageId: string) =>
      `page-${(deck.pages ?? []).findIndex((page) => page.id === pageId) + 1}`;
    return { faults: faults.map((fault) => ({ ...fault, page: nameOf(fault.page) })) };
  }
}

const describe = ({ id: slide_id, name: title }: SlideProject) => ({
  slide_id,
  title,
  link: linkTo("kivslide", slide_id),
});

/**
 * Turns the loose input of the model, in which all fields but op are optional, into the exact
 * shape for each operation. Fields that an operation has no use for are dropped, such as page for
 * add_page.
 */
function toEdit({
  op,
  page,
  element,
  fields = {},
  after,
}: z.infer<typeof inputs.edit>["edits"][number]): SlideEdit {
  // An empty text counts as missing too. The message names the operation and the field, so the
  // model can mend its call.
  const need = (value: string | undefined, name: string) => {
    if (value) return value;
    throw new ToolFailure("missing_required_param", `"${op}" needs "${name}".`);
  };
  // Tests for undefined and not for emptiness, since "" puts the page first while leaving after
  // out puts it last.
  const behind = after === undefined ? {} : { after };
  switch (op) {
    case "add_page":
      return { op, page: fields, ...behind };
    case "move_page":
      return { op, page: need(page, "page"), ...behind };
    case "delete_page":
      return { op, page: need(page, "page") };
    case "change_page":
      return { op, page: need(page, "page"), fields };
    case "add_element":
      return { op, page: need(page, "page"), element: fields };
    case "change_element":
      return { op, page: need(page, "page"), element: need(element, "element"), fields };
    case "delete_element":
      return { op, page: need(page, "page"), element: need(element, "element") };
  }
}

// ---- Pages as agents read them

function outlineOf({ elements, notes }: ProjectPage) {
  const texts = elements.map((element) => ({ element, words: wordsOfElement(element) }));
  const isTitle = ({ element }: (typeof texts)[number]) =>
    element.type === "text" && element.textType === "title";
  // A text marked as title wins wherever it stands among the elements; otherwise the first element
  // with any words gives the title. A marked title without words doesn't fall back to other
  // elements. In the test neither text is marked, so "Our quarter" is found as the first with
  // words.
  const title = (texts.find(isTitle) ?? texts.find(({ words }) => words))?.words;
  return { title: title ?? "", elements: elements.length, ...(notes && { notes }) };
}

function wholePage({ elements, background, notes, animations, turningMode, slide_type }: ProjectPage) {
  // Fields without a value are left out altogether, but elements is there even when the page has
  // none.
  return {
    ...(background && { background }),
    ...(notes && { notes }),
    ...(turningMode && { turningMode }),
    ...(slide_type && { slide_type }),
    ...(animations.length > 0 && { animations }),
    elements: elements.map(withoutDefaults),
  };
}

/**
 * Kept even where they equal the default, so that the model can name each element and knows its
 * place and size.
 */
const ALWAYS = ["id", "type", "x", "y", "width", "height"];
/** Drawings, which are made of the other fields. */
const DRAWN = ["svg", "path", "viewBox", "rasterSrc"];

const WORD_COLOR = ["defaultColor", "defaultColorThemeKey"];

/** What goes without saying would fill the conversation. */
function withoutDefaults(element: SlideElement): Record<string, unknown> {
  // An element built from the type alone shows the default values. A field that equals its default
  // is left out, so a text with a font size of its own shows it and one with the usual size
  // doesn't.
  const standard = (projectElementToSlideElement({ type: element.type }) ?? {}) as Record<string, unknown>;
  // A shape with a pathFormula can be described without its drawn path. One without it keeps path
  // and viewBox, as nothing else would tell its form.
  const isDrawn = element.type === "latex" || (element.type === "shape" && element.pathFormula);
  // A text that takes its colour from the theme key tx1 goes without both colour fields, even
  // where the colour differs from the default.
  const isInDeckColor = element.type === "text" && element.defaultColorThemeKey === "tx1";
  const unsaid = ["allData", ...(isDrawn ? DRAWN : []), ...(isInDeckColor ? WORD_COLOR : [])];
  // ALWAYS is asked first and so outweighs both the comparison with the default and the list of
  // unsaid fields.
  return Object.fromEntries(
    Object.entries(element).filter(
      ([name, value]) => ALWAYS.includes(name) || (!isSame(value, standard[name]) && !unsaid.includes(name)),
    ),
  );
}

/**
 * Turns failed requests into answers that speak of a presentation, as in "There is no such
 * presentation". It can stand below its uses because they run only after the module has loaded.
 */
const explain = explainAs("presentation");
