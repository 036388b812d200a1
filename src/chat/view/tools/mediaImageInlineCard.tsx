import type { ToolResultBlock } from "#protocol/agent/messages.ts";
import type { MadePictures as Made } from "#protocol/agent/pictures.ts";
import { norvane } from "#src/bridge/host.ts";
import { isRecord, text } from "#src/bridge/values.ts";
import { conversationOf } from "#src/chat/runtime/subagents.ts";
import type { ToolCall } from "#src/chat/runtime/toolCards.tsx";
import { useChatStore } from "#src/chat/runtime/useChatStore.ts";
import { accounts } from "#src/services/accountsPort.ts";
import { late } from "#src/ui/late.ts";
import { LateParts } from "#src/ui/lateParts.tsx";
import { ToolPicture } from "./toolPicture.tsx";

const ImageGeneratingCard = late(async () => ({
  default: (await import("./imageGeneratingCard.tsx")).ImageGeneratingCard,
}));

interface MediaImageInlineCardProps {
  call: ToolCall;
  result: ToolResultBlock | undefined;
  sessionId: string;
}

/** Pictures that a tool has made, or where they will be. They show without a press. */
export function MediaImageInlineCard({ call, result, sessionId }: MediaImageInlineCardProps) {
  const { name, input, phase } = call;
  const prompt = text(input["prompt"]) ?? text(input["description"]);
  if (phase === "running" && MAKES_PICTURES.test(name))
    return (
      <LateParts>
        <ImageGeneratingCard promptPreview={prompt} />
      </LateParts>
    );
  const pictures = picturesIn(result);
  if (pictures.length === 0) return null;
  return (
    <div className="my-1 flex flex-wrap gap-2">
      {pictures.map(({ file, media_type: type }) => (
        <div key={file} className="overflow-hidden rounded-card border border-line bg-sunken">
          <ToolPicture
            name={file}
            address={[sessionId, file]}
            load={() => readPicture(sessionId, file, type)}
          />
        </div>
      ))}
    </div>
  );
}

/** Connectors call such tools "generate_image", "edit_photo" or "text_to_image". */
const MAKES_PICTURES =
  /(generate|create|make|draw|edit|text_to)_?(\w*_)?(image|picture|photo|illustration)|image_generation/i;

function picturesIn(result: ToolResultBlock | undefined): Made["pictures"] {
  const { kind, data } = result?.presentation ?? {};
  const { pictures } = (kind === "pictures" && isRecord(data) ? data : {}) as Partial<Made>;
  return Array.isArray(pictures) ? pictures : [];
}

async function readPicture(sessionId: string, file: string, type: string): Promise<Blob | null> {
  // a subagent's lie with the conversation that it works for
  const id = conversationOf(sessionId);
  const organizationId =
    useChatStore.getState().getSessionById(id)?.organization_id ?? accounts().organizationId() ?? "";
  const read = await norvane()?.agentEngine?.readMadePicture?.({ sessionId: id, organizationId, file });
  return read ? new Blob([read.data as BlobPart], { type }) : null;
}
