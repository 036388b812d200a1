import { readFileSync, statSync } from "node:fs";
import { z } from "zod";

const name = z.string().trim().min(1).max(100);
const id = z.string().regex(/^[\w.-]{1,64}$/);
const address = z.url({ protocol: /^https?$/ });
const count = z.number().int().min(0).nullable().default(null);
/** An amount of money, read as text, since fractions of a computer aren't exact. */
const money = z.string().regex(/^\d{1,7}(\.\d{1,2})?$/);
const credits = z.string().regex(/^\d{1,9}(\.\d{1,6})?$/);

const limits = { storage_bytes: count, max_documents: count, max_tables: count, max_groups: count };

const terms = z.strictObject({
  payments: z
    .strictObject({ url: address, secret: z.string().startsWith("whsec_"), methods: z.array(id).min(1) })
    .optional(),
  plans: z
    .array(
      z.strictObject({
        id,
        tier_type: id,
        name,
        monthly_price: money,
        included_credits: credits,
        max_members: count,
        ...limits,
        recommended: z.boolean().default(false),
      }),
    )
    .refine(areDifferent, "two have the same id")
    .default([]),
  credit_packages: z
    .array(z.strictObject({ id, name, credits, price: money }))
    .refine(areDifferent, "two have the same id")
    .default([]),
  extensions: z
    .array(
      z.strictObject({
        id,
        name,
        adds: z.strictObject({ max_members: count, ...limits }).partial(),
        months: z.number().int().min(1).max(120),
        price: money,
      }),
    )
    .refine(areDifferent, "two have the same id")
    .default([]),
  /** Everybody on this installation can use them. */
  models: z
    .array(
      z.strictObject({
        service: id,
        base_url: address.transform((text) => text.replace(/\/+$/, "")),
        api_key: z
          .string()
          .regex(/^[\x21-\x7e]{1,10000}$/)
          .optional(),
        model_name: name,
        display_name: name.optional(),
        context_window_tokens: z.number().int().min(1).optional(),
        supports_vision: z.boolean().optional(),
        /** The price in credits for 1,000 tokens. */
        price: z.strictObject({ input: credits, cached: credits, output: credits }),
      }),
    )
    .refine(
      (models) => new Set(models.map((one) => `${one.base_url} ${one.model_name}`)).size === models.length,
      "the same model stands there twice",
    )
    .default([]),
  contact: address.optional(),
  website: address.optional(),
  /** Where days and months begin for everybody; by default where this machine is. */
  time_zone: z
    .string()
    .refine(isTimeZone, "no such time zone")
    .default(() => Intl.DateTimeFormat().resolvedOptions().timeZone),
});

/** On which terms people use this installation, if whoever runs it for others has written them down. */
export type Terms = z.infer<typeof terms>;

/**
 * Nothing is sold where there is no such file, unless somebody has named one. A fault in it ends the start: wrong prices are
 * worse than a late one.
 */
export function readTerms(path: string, { mayBeMissing = true } = {}): Terms {
  let text: string;
  try {
    text = readFileSync(path, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT" && mayBeMissing) return terms.parse({});
    throw new Error(`${path} can't be read: ${(error as Error).message}`, { cause: error });
  }
  if (process.platform !== "win32" && statSync(path).mode & 0o004)
    console.warn(`[backend] everybody on this machine can read the keys in ${path}: "chmod 600" helps.`);
  const result = terms.safeParse(parse(text, path));
  if (result.success) return result.data;
  const faults = result.error.issues.map(
    (issue) => `  ${issue.path.join(".") || "the file"}: ${issue.message}`,
  );
  throw new Error(`${path} can't be used:\n${faults.join("\n")}`);
}

function parse(text: string, path: string): unknown {
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${path} is no JSON: ${(error as Error).message}`, { cause: error });
  }
}

function areDifferent(listed: { id: string }[]): boolean {
  return new Set(listed.map((one) => one.id)).size === listed.length;
}

export function isTimeZone(timeZone: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat("en", { timeZone }));
  } catch {
    return false;
  }
}
