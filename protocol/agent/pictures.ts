import type { ContentBlock, MessageAttachment } from "./messages.ts";

/** A picture that a tool showed the model: as it was then, whatever becomes of the file. */
export interface KeptPicture {
  media_type: string;
  /** The name of the picture's file beside the outputs of commands, on the computer where the agent worked. */
  file: string;
  width?: number;
  height?: number;
}

/** Whether an attachment is a picture that models can see. */
export const isPicture = ({ mime_type }: MessageAttachment): boolean =>
  /^image\/(png|jpeg|gif|webp)$/.test(mime_type);

const SNAPSHOT = "data:image/png;base64,";

/** How a page looked when somebody pointed an agent to things on it: a picture as an address that holds it. */
export function snapshotIn(block: ContentBlock): string | undefined {
  const { ppt_selection: selection } = block as { ppt_selection?: { visualPreview?: { dataUrl?: unknown } } };
  const address = selection?.visualPreview?.dataUrl;
  return typeof address === "string" && address.startsWith(SNAPSHOT) ? address : undefined;
}

/** What a tool's stored answer shows besides its words. */
export function pictureIn(result: string): KeptPicture | null {
  if (!result.includes('"picture"')) return null;
  try {
    const { success, data } = JSON.parse(result);
    return success === true && data.picture?.file && data.picture.media_type ? data.picture : null;
  } catch {
    return null;
  }
}

/** What a call says to people in a presentation of the kind "pictures": what a tool has made, as large as it made it. */
export interface MadePictures {
  pictures: Pick<KeptPicture, "media_type" | "file">[];
}

export interface PictureOperations {
  /** Reads a picture that an agent has made; null on another computer than the one where it worked. */
  readMadePicture(request: {
    sessionId: string;
    organizationId: string;
    file: string;
  }): Promise<{ data: Uint8Array } | null>;
}
