import { isRecord, text } from "#src/bridge/values.ts";

/** What a connector has seen of a screen. Its picture may have come beside these words. */
export interface Screenshot {
  kind: "screenshot";
  address: string | undefined;
  /** The screenshot's path, for those who find no picture. */
  path: string | undefined;
  width: number | undefined;
  height: number | undefined;
  format: string | undefined;
  bytes: number | undefined;
  isCompressed: boolean;
  /** The elements on the screen, as text. */
  tree: string | undefined;
  elementCount: number | undefined;
  mode: string | undefined;
}

export interface Timeline {
  kind: "timeline";
  seconds: number | undefined;
  resolution: string | undefined;
  fps: number | undefined;
  sceneCount: number;
  elementCount: number;
  scenes: Scene[];
}

export interface Scene {
  name: string | undefined;
  isMain: boolean;
  trackCount: number;
  tracks: { type: string; name: string; elementCount: number }[];
}

/** Connectors say this each in their own style: "ui_tree" or "uiTree". Nothing for an answer about something else. */
export function readMedia(toolName: string, answer: object): Screenshot | Timeline | null {
  if (!isRecord(answer)) return null;
  return readTimeline(answer) ?? readScreenshot(toolName, answer);
}

function readTimeline(answer: Readonly<Record<string, unknown>>): Timeline | null {
  const read = fieldsOf(answer);
  const scenes = read.any("scenes");
  const isTimeline = read.number("total_duration_sec") !== undefined || read.any("fps") !== undefined;
  if (!isTimeline || !Array.isArray(scenes) || !scenes.every(isRecord)) return null;
  const shown = scenes.map(readScene);
  return {
    kind: "timeline",
    seconds: read.number("total_duration_sec"),
    resolution: read.text("resolution"),
    fps: read.number("fps"),
    sceneCount: read.number("scene_count") ?? shown.length,
    elementCount: read.number("total_elements") ?? sum(shown.map(countElements)),
    scenes: shown,
  };
}

function readScene(scene: Readonly<Record<string, unknown>>): Scene {
  const read = fieldsOf(scene);
  const given = read.any("tracks");
  const tracks = (Array.isArray(given) ? given.filter(isRecord) : []).map((track) => {
    const own = fieldsOf(track);
    const type = own.text("type") ?? "";
    return { type, name: own.text("name") ?? type, elementCount: own.number("element_count") ?? 0 };
  });
  return {
    name: read.text("name"),
    isMain: read.any("is_main") === true,
    trackCount: read.number("track_count") ?? tracks.length,
    tracks,
  };
}

export const countElements = ({ tracks }: Scene): number =>
  sum(tracks.map(({ elementCount }) => elementCount));

const sum = (numbers: readonly number[]): number => numbers.reduce((total, one) => total + one, 0);

function readScreenshot(toolName: string, answer: Readonly<Record<string, unknown>>): Screenshot | null {
  const read = fieldsOf(answer);
  const tree = read.text("ui_tree");
  const width = read.number("screen_width") ?? read.number("width");
  if (!tree && (!TAKES_SCREENSHOTS.test(toolName) || width === undefined)) return null;
  return {
    kind: "screenshot",
    address: read.text("image_url"),
    path: read.text("file_path"),
    width,
    height: read.number("screen_height") ?? read.number("height"),
    format: read.text("format"),
    bytes: read.number("size_bytes"),
    isCompressed: read.any("base64_degraded") === true,
    tree,
    elementCount: read.number("element_count"),
    mode: read.text("mode"),
  };
}

const TAKES_SCREENSHOTS = /screen_?shot|capture/i;

function fieldsOf(record: Readonly<Record<string, unknown>>) {
  const any = (name: string) =>
    record[name] ?? record[name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())];
  return {
    any,
    text: (name: string) => text(any(name)),
    number(name: string) {
      const value = any(name);
      return typeof value === "number" && Number.isFinite(value) ? value : undefined;
    },
  };
}
