import type { ChargeStatus, UsePurpose } from "#protocol/api/billing.ts";
import { creditsOf, type ModelPrice, USUAL_PRICE } from "#protocol/agent/credits.ts";
import type { TokenUsage } from "#protocol/agent/messages.ts";
import type { ModelScope } from "#protocol/api/llm.ts";
import { isPrivateHost } from "#machine/privateAddresses.ts";
import type { Backend } from "../core/backend.ts";
import { isoTime } from "../core/time.ts";
import { toParts } from "./amounts.ts";
import { creditsLeft, promise, spend } from "./books/holds.ts";
import { bringUpToDate, sellsCredits } from "./books/plans.ts";
import { topUp, warnOfBalance } from "./books/wishes.ts";
import { budgetOf, reachedLimit, tellLimit } from "./budgets.ts";
import { dayAt } from "./calendar.ts";
import { billingFailure } from "./failures.ts";
import { requireService } from "./services.ts";

/** A request to a model, before it is sent. */
export interface IntendedUse {
  userId: string;
  provider: { scope: ModelScope; base_url: string };
  model: { model_name: string; display_name: string };
  about: UsePurpose;
  /** About how many tokens the model will read; asked only where that costs credits. */
  reads: () => number;
}

/** How many tokens one answer took. */
export interface Figures {
  /** All that the model has read. */
  read: number;
  /** How many of those the service found in its cache. */
  cached: number;
  written: number;
  /** Whether the numbers are guesses, as the service didn't say. */
  isEstimated: boolean;
}

const METER = "llm.tokens";
/** What an answer may have, for want of anything better. */
const WRITTEN = 4_000;

/**
 * Refuses what may not be used, before the service hears anything. `end` hears once how much it was, whatever has
 * happened; nothing where the service refused or wasn't reached.
 */
export function beginUse(backend: Backend, use: IntendedUse) {
  const promised = requireUse(backend, use);
  const { userId, model, about } = use;
  const holder = {
    organizationId: about.organization_id,
    userId,
    runId: about.run_id,
    model: model.display_name,
  };
  if (promised !== null) promise(backend, holder, promised);
  return {
    end(figures: Figures | null) {
      try {
        backend.db.transaction(() => {
          const credits = figures ? record(backend, use, figures) : 0;
          if (promised !== null) spend(backend, holder, promised, credits);
        });
        if (promised !== null) warnOfBalance(backend, about.organization_id);
      } catch (error) {
        // the answer has come, and stays
        console.error("[backend] what a request to a model took wasn't counted:", error);
      }
    },
  };
}

/** Answers how much it may take of the organisation's credits; null where it takes none of them. */
export function requireUse(backend: Backend, use: IntendedUse): number | null {
  const { organization_id } = use.about;
  requireService(backend, organization_id, METER);
  if (countsForBudget(use)) requireBudget(backend, organization_id, use.userId);
  if (statusOf(use) !== "charged" || !sellsCredits(backend.terms)) return null;
  const cost = toParts(costOf(backend, use, { read: use.reads(), cached: 0, written: WRITTEN }));
  bringUpToDate(backend, organization_id);
  if (creditsLeft(backend, organization_id) < cost) topUp(backend, organization_id);
  // the last answer may cost more than there is: it comes whole, and the next request is refused
  if (cost > 0 && creditsLeft(backend, organization_id) <= 0)
    throw billingFailure("ORGANIZATION_INSUFFICIENT_CREDITS", { data: { organization_id } });
  return cost;
}

function requireBudget(backend: Backend, organization_id: string, userId: string): void {
  const reached = reachedLimit(budgetOf(backend, organization_id, userId));
  if (!reached) return;
  const { ends, monthEnds } = dayAt(backend.now(), backend.terms.time_zone);
  const isMonth = reached === "month";
  throw billingFailure(isMonth ? "MEMBER_MONTHLY_LIMIT" : "MEMBER_DAILY_LIMIT", {
    data: { organization_id, resets_at: isoTime(isMonth ? monthEnds : ends) },
  });
}

/** The credits that an organisation pays for a request. */
export const costOf = (
  backend: Pick<Backend, "terms">,
  use: Pick<IntendedUse, "provider" | "model">,
  tokens: Omit<Figures, "isEstimated">,
) => (statusOf(use) === "charged" ? creditsOf(usageOf(tokens), priceOf(backend, use)) : 0);

/** The file names one for each model that is for everybody; all others count as usual. */
export function priceOf(
  { terms }: Pick<Backend, "terms">,
  { provider, model }: Pick<IntendedUse, "provider" | "model">,
): ModelPrice {
  const isMeant = (one: (typeof terms.models)[number]) =>
    one.base_url === provider.base_url && one.model_name === model.model_name;
  const price = provider.scope === "global" ? terms.models.find(isMeant)?.price : undefined;
  if (!price) return USUAL_PRICE;
  return { input: Number(price.input), cached: Number(price.cached), output: Number(price.output) };
}

/** Whoever runs the installation charges for their models wherever these run. */
function statusOf({ provider }: Pick<IntendedUse, "provider">): ChargeStatus {
  if (provider.scope === "global") return "charged";
  if (isPrivateHost(provider.base_url)) return "local";
  return provider.scope === "user" ? "personal" : "own_key";
}

const countsForBudget = (use: IntendedUse) => ["charged", "own_key"].includes(statusOf(use));

/** Notes a request: by itself for a year, and in the sums of its day for good. Answers its credits. */
function record(backend: Backend, use: IntendedUse, told: Figures): number {
  const { db, now, terms } = backend;
  const { userId, provider, model, about } = use;
  const { model_name, display_name } = model;
  const { organization_id, scene, session_id = null, run_id = null } = about;
  const status = statusOf(use);
  const { read, cached, written } = told;
  const credits = status === "local" ? 0 : toParts(creditsOf(usageOf(told), priceOf(backend, use)));
  const isPrivate = Number(provider.scope === "user");
  const at = now();
  db.transaction(() => {
    db.run`INSERT INTO usage_events (organization_id, user_id, at, meter_key, scene_key, model_name,
        model_display_name, read_tokens, cached_tokens, written_tokens, is_estimated, credits, charge_status,
        is_private, session_id, run_id)
      VALUES (${organization_id}, ${userId}, ${at}, ${METER}, ${scene}, ${model_name}, ${display_name}, ${read},
        ${cached}, ${written}, ${Number(told.isEstimated)}, ${credits}, ${status}, ${isPrivate}, ${session_id},
        ${run_id})`;
    db.run`INSERT INTO usage_days (organization_id, user_id, day, meter_key, scene_key, model_name,
        model_display_name, charge_status, is_private, events, tokens, credits)
      VALUES (${organization_id}, ${userId}, ${dayAt(at, terms.time_zone).date}, ${METER}, ${scene}, ${model_name},
        ${display_name}, ${status}, ${isPrivate}, 1, ${read + written}, ${credits})
      ON CONFLICT DO UPDATE SET model_display_name = excluded.model_display_name, events = events + 1,
        tokens = tokens + excluded.tokens, credits = credits + excluded.credits`;
  });
  if (countsForBudget(use) && reachedLimit(budgetOf(backend, organization_id, userId)))
    tellLimit(backend, organization_id, [userId]);
  return credits;
}

const usageOf = ({ read, cached, written }: Omit<Figures, "isEstimated">): TokenUsage => ({
  input_tokens: read - cached,
  cache_read_input_tokens: cached,
  output_tokens: written,
});
