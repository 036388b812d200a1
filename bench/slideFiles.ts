/*
 * Times a test backend at exporting, drawing and importing slides, and gives the middle of a few
 * runs for each. The heavy file is made first: a deck is exported as PPTX, unzipped, given photos
 * and zipped again. Only then does the watch on the event loop begin, and it ends before the
 * import, so its figure covers exports and pictures alone. Each measurement is awaited before the
 * next one starts, so they don't compete.
 */
import { randomFillSync } from "node:crypto";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { unzipSync, zipSync } from "fflate";
import sharp from "sharp";
import { type PptxImportStatus, SLIDE, type SlideProject } from "#protocol/api/slide.ts";
import { withQuery } from "#protocol/api/path.ts";
import { slidePagesToProjectPages } from "#protocol/slides/record.ts";
import { startTestBackend } from "../backend/testing.ts";
import { TEST_BROWSER } from "../host/browser/testing.ts";
import { largeDeck } from "./pages/largeDeck.ts";

const RUNS = 3;
/** How long an agent thinks between two looks, at the least. */
const AGENT_THINKS_MS = 1_000;
const MEGABYTE = 1024 * 1024;

/** What a backend does with a deck of 300 pages, and with a file of 80 pages and 50 MB. */
export default async function measureSlideFiles() {
  const backend = await startTestBackend(undefined, TEST_BROWSER.path);
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  try {
    const { owner, id: organization_id } = await backend.createTeam();
    const { token } = owner;
    // Unwraps the answer, so that a refused request ends the bench instead of giving a quick time.
    const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
      const { success, message, data } = await backend.request<Data>(method, path, { token, body });
      if (!success) throw new Error(message);
      return data!;
    };
    const create = (name: string, pages: number) =>
      ask<SlideProject>("POST", SLIDE.CREATE, {
        organization_id,
        name,
        pages: slidePagesToProjectPages(largeDeck(pages).pages),
      });
    // The export answers with an address; fetching the whole file from it is part of the measured
    // time.
    const exportAs = async (id: string, format: string) => {
      const { download_url } = await ask<{ download_url: string }>("POST", SLIDE.EXPORT(id), { format });
      return new Uint8Array(await (await fetch(download_url)).arrayBuffer());
    };
    const { id } = await create("Large", 300);
    const look = withQuery(SLIDE.PICTURE(id), { page: "page-7", width: 960 });
    // starts the browser
    await exportAs(id, "pdf");
    // Made before the pauses are counted, as the photos are drawn and packed in this same process.
    const heavy = await addPhotos(await exportAs((await create("Heavy", 80)).id, "pptx"));

    pauses.enable();
    const drawn = {
      "slides: PDF of 300 pages": await middleOf(() => exportAs(id, "pdf")),
      "slides: PPTX of 300 pages": await middleOf(() => exportAs(id, "pptx")),
      "slides: an agent sees a page in": await middleOf(
        () =>
          fetch(`${backend.url}/api${look}`, { headers: backend.headersOf(token) }).then((answer) =>
            answer.blob(),
          ),
        AGENT_THINKS_MS,
      ),
    };
    pauses.disable();
    // The histogram counts in nanoseconds, hence the division by 1e6.
    return {
      ...drawn,
      "slides: longest pause of the backend meanwhile": `${Math.round(pauses.max / 1e6)} ms`,
      [`slides: PPTX of 80 pages and ${Math.round(heavy.length / MEGABYTE)} MB comes in`]: await middleOf(
        async () => {
          const form = new FormData();
          form.append("file", new File([heavy as Uint8Array<ArrayBuffer>], "heavy.pptx"));
          const answer = await fetch(
            `${backend.url}/api${withQuery(SLIDE.IMPORT_PPTX, { organization_id })}`,
            { method: "POST", headers: backend.headersOf(token), body: form },
          );
          const { data } = (await answer.json()) as { data: { task_id: string } };
          // The upload only starts a task, so the time runs until its status is "completed".
          // Looking every 20 ms makes the figure coarser by about that much.
          for (;;) {
            const state = await ask<PptxImportStatus>("GET", SLIDE.IMPORT_STATUS(data.task_id));
            if (state.status === "failed") throw new Error(state.error);
            if (state.status === "completed") return;
            await new Promise((resolve) => setTimeout(resolve, 20));
          }
        },
      ),
    };
  } finally {
    await backend.close();
  }
}

/**
 * The pause comes before the clock starts, so it spaces the runs without counting.
 */
async function middleOf(work: () => Promise<unknown>, pause = 0): Promise<string> {
  const times = [];
  for (let run = 0; run < RUNS; run++) {
    await new Promise((resolve) => setTimeout(resolve, pause));
    const begun = performance.now();
    await work();
    times.push(performance.now() - begun);
  }
  // With three runs this is index 1, so a single slow run doesn't move the figure.
  const middle = times.toSorted((a, b) => a - b)[RUNS >> 1]!;
  // 850.4 becomes "850 ms", and 12,340 becomes "12.3 s".
  return middle < 1_000 ? `${Math.round(middle)} ms` : `${(middle / 1_000).toFixed(1)} s`;
}

/**
 * Photo 16 goes onto slide 80, so the deck needs at least 80 pages: `text` throws for a part that
 * isn't in the file.
 */
const PHOTOS = 16;

/** With a photo of some MB on every fifth page, as cameras write them. */
async function addPhotos(file: Uint8Array): Promise<Uint8Array> {
  const parts = unzipSync(file);
  // Reads a part as text and puts the changed bytes back under the same name.
  const text = (name: string, change: (xml: string) => string) => {
    parts[name] = Buffer.from(change(Buffer.from(parts[name]!).toString()));
  };
  // A package declares each extension once, so the entry is added only if it is missing. The
  // pattern has no `g` and touches just the first Default.
  text("[Content_Types].xml", (xml) =>
    xml.includes('Extension="jpeg"')
      ? xml
      : xml.replace(/<Default /, '<Default Extension="jpeg" ContentType="image/jpeg"/><Default '),
  );
  for (let photo = 1; photo <= PHOTOS; photo++) {
    // Noise hardly compresses, so about 9.5 MB of raw pixels still make a large JPEG.
    const noise = randomFillSync(Buffer.alloc(2_050 * 1_540 * 3));
    const raw = { width: 2_050, height: 1_540, channels: 3 } as const;
    parts[`ppt/media/photo${photo}.jpeg`] = await sharp(noise, { raw }).jpeg({ quality: 95 }).toBuffer();
    const slide = photo * 5;
    // The id "photo" is what `r:embed` names below. It has to be unique only within this slide's
    // relationships, so all slides can use the same one.
    text(`ppt/slides/_rels/slide${slide}.xml.rels`, (xml) =>
      xml.replace(
        "</Relationships>",
        `<Relationship Id="photo" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/image" Target="../media/photo${photo}.jpeg"/></Relationships>`,
      ),
    );
    // Put in as the last shape of the tree, which draws the photo above the others.
    text(`ppt/slides/slide${slide}.xml`, (xml) =>
      xml.replace(
        "</p:spTree>",
        `<p:pic><p:nvPicPr><p:cNvPr id="9000" name="photo"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="photo"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="3000000" cy="2000000"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr></p:pic></p:spTree>`,
      ),
    );
  }
  // The lowest level of compression saves time, and JPEGs would hardly shrink at a higher one.
  return zipSync(parts, { level: 1 });
}
