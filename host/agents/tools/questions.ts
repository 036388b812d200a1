import { randomUUID } from "node:crypto";
import { z } from "zod";
import { FORM_FIELD_TYPES } from "#protocol/agent/interactions.ts";
import type { MessageAttachment } from "#protocol/agent/messages.ts";
import type { Answer, Interaction, Tool, ToolJob, ToolSurroundings } from "../contracts.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";

const option = z.object({ id: z.string().optional(), label: z.string(), description: z.string().optional() });

const choiceInput = z.object({
  title: z.string().optional(),
  questions: z
    .array(
      z.object({
        id: z.string().optional(),
        prompt: z.string(),
        header: z.string().optional().describe("One or two words"),
        options: z.array(option).min(1).describe("The person can always write an answer of their own"),
        allow_multiple: z.boolean().optional(),
      }),
    )
    .min(1)
    .max(5),
});

/** Every request to a model carries this, so a field inside something else isn't described once more. */
const innerField = z
  .record(z.string(), z.unknown())
  .pipe(z.looseObject({ key: z.string(), type: z.enum(FORM_FIELD_TYPES), label: z.string() }));

/** Describes arguments in words: as a schema they are four times as long. */
const described = (shape: z.ZodRawShape, words: string) =>
  z
    .record(z.string(), z.unknown())
    .pipe(z.looseObject(shape).partial())
    .optional()
    .meta({ description: words });

const DEFAULTS = [{ type: ["string", "number", "boolean"] }, { type: "array", items: { type: "string" } }];

const field = z.looseObject({
  key: z.string(),
  type: z
    .enum([...FORM_FIELD_TYPES, "group"])
    .describe('The answers to the fields of a "group" are one object'),
  label: z.string(),
  placeholder: z.string().optional(),
  description: z.string().optional(),
  required: z.boolean().optional(),
  default: z
    .unknown()
    .optional()
    .meta({ anyOf: DEFAULTS })
    .describe('A date as "2030-12-31", a color as "#3498db"'),
  options: z
    .array(z.object({ id: z.string(), label: z.string() }))
    .optional()
    .describe("Of a select or multiselect"),
  validation: described(
    {
      pattern: z.string(),
      type: z.enum(["integer"]),
      min: z.number(),
      max: z.number(),
      maxLength: z.number(),
    },
    'pattern ("url", "email" or a regular expression), type ("integer"), min, max, maxLength',
  ),
  visible_when: z
    .object({ field: z.string(), equals: z.union([z.string(), z.number(), z.boolean()]) })
    .optional()
    .describe("Shown only while the field with this key has this answer"),
  group: z.string().optional().describe("Fields with the same heading stand together"),
  col: z.number().optional().describe("Width in twelfths"),
  config: described(
    {
      fields: z.array(innerField).min(1),
      variant: z.enum(["dropdown", "button-group"]),
      step: z.number(),
      suffix: z.string(),
      accept: z.string(),
      maxCount: z.number(),
    },
    'Of a group: fields, each like any field. Of a select: variant ("dropdown", "button-group"). Of a number: step, suffix (its unit). Of an upload: accept ("image/*", ".pdf,.docx"), maxCount',
  ),
});

const formInput = z.object({
  title: z.string(),
  message: z.string().optional(),
  fields: z.array(field).min(1),
  addons: z
    .array(
      z.object({
        key: z.string(),
        label: z.string(),
        default_active: z.boolean().optional(),
        fields: z.array(innerField).min(1),
      }),
    )
    .optional()
    .describe("More fields, which the person can add"),
  submit_label: z.string().optional(),
});

const confirmationInput = z.object({
  title: z.string(),
  rationale: z.string().describe("What you want to do, and why"),
  risk_level: z.enum(["safe", "review", "high"]).optional(),
  details: z
    .union([z.string(), z.record(z.string(), z.unknown())])
    .optional()
    .describe('What the person should know for it, in lines of text such as "Customers: 41". No JSON'),
  submit_label: z.string().optional(),
  decline_label: z.string().optional(),
});

/** Questions to the person. Whatever they answer, also nothing, is the call's result. */
export function questionTools({
  interactions,
  describeFile,
}: Pick<ToolSurroundings, "interactions" | "describeFile">) {
  const askUser: Tool<z.infer<typeof choiceInput>> = {
    name: "ask_user",
    description:
      "Asks the person to choose, when you can't go on without knowing and can't find it out yourself. Ask all you need at once.",
    input: choiceInput,
    access: () => [{ kind: "question" }],

    async run({ title, questions }, job) {
      const asked = questions.map(({ options, id, ...question }, index) => ({
        ...question,
        id: id ?? `question_${index + 1}`,
        options: options.map(({ id: own, ...each }, place) => ({
          ...each,
          id: own ?? `option_${place + 1}`,
        })),
      }));
      const request = { ...aboutCall(job, title), questions: asked };
      return ask(job, { kind: "choice", request }, (payload) => ({
        ...payload,
        questions: asked.map(({ id, prompt, options }) => ({
          questionId: id,
          prompt,
          answers: answersTo(id, options, payload),
        })),
      }));
    },
  };

  const askForm: Tool<z.infer<typeof formInput>> = {
    name: "ask_form",
    description: "Asks the person to fill in several fields.",
    input: formInput,
    access: () => [{ kind: "question" }],

    run({ title, message, fields, addons, submit_label }, job) {
      const request = {
        ...aboutCall(job, title),
        ...(message && { message }),
        ...(submit_label && { submit_label }),
        fields,
        ...(addons && { addons }),
        form_mode: "fields" as const,
      };
      return ask(job, { kind: "form", request }, (payload) => withFiles(payload, job));
    },
  };

  const requestApproval: Tool<z.infer<typeof confirmationInput>> = {
    name: "request_approval",
    description:
      "Asks the person for a yes or no before something of weight that no other tool asks about, such as a plan.",
    input: confirmationInput,
    access: () => [{ kind: "question" }],

    run({ title, risk_level = "review", ...more }, job) {
      return ask(job, { kind: "confirmation", request: { ...aboutCall(job, title), risk_level, ...more } });
    },
  };

  return [askUser, askForm, requestApproval] as const;

  async function ask(
    job: ToolJob,
    interaction: Interaction,
    read: (payload: Payload) => Payload | Promise<Payload> = (payload) => payload,
  ) {
    return resultOf(await interactions.ask(job.run, interaction, job.signal), read);
  }

  /** A form's files come by their address, which leads agents nowhere: they get them like those of a message. */
  async function withFiles({ attachments, ...payload }: Payload, { run }: ToolJob): Promise<Payload> {
    const files = z.array(givenFile).safeParse(attachments).data ?? [];
    const given = files.filter(({ url }) => JSON.stringify(payload).includes(JSON.stringify(url)));
    if (given.length === 0) return payload;
    const names = new Map(given.map(({ url, filename }) => [url, filename]));
    const named = JSON.parse(JSON.stringify(payload), (_key, value) => names.get(value) ?? value) as Payload;
    return { ...named, files: await Promise.all(given.map((file) => describeFile(run.session, file))) };
  }
}

type Payload = Record<string, unknown>;

const givenFile: z.ZodType<MessageAttachment & { url: string }> = z.object({
  type: z.string(),
  filename: z.string(),
  mime_type: z.string(),
  size: z.number(),
  file_id: z.string(),
  url: z.string(),
});

function aboutCall({ callId }: ToolJob, title: string | undefined) {
  const id = randomUUID();
  return {
    request_id: id,
    interrupt_id: id,
    tool_call_id: callId,
    message_id: randomUUID(),
    blocking_policy: "soft" as const,
    ...(title && { title }),
  };
}

async function resultOf(
  answer: Answer,
  read: (payload: Payload) => Payload | Promise<Payload>,
): Promise<ToolResult> {
  if (answer.kind === "answer") {
    const { payload } = answer;
    return { success: true, data: payload.skipped ? payload : await read(payload) };
  }
  const reason = answer.kind === "dismissed" ? answer.reason : "";
  return { success: true, data: { skipped: true, ...(reason && { dismissed: reason }) } };
}

/**
 * The answers in words, so that neither the model nor the conversation's reader must look up what an option's id meant.
 */
function answersTo(id: string, options: { id: string; label: string }[], { answers }: Payload): string[] {
  if (!Array.isArray(answers)) return [];
  const answer = answers.find((given) => given?.question_id === id);
  const chosen: unknown[] = Array.isArray(answer?.selected_options) ? answer.selected_options : [];
  const labels = options.filter((option) => chosen.includes(option.id)).map(({ label }) => label);
  const text = typeof answer?.free_text === "string" ? answer.free_text.trim() : "";
  return text ? [...labels, text] : labels;
}
