/*
 * Validates the three blocks that an override can push: models, tunables and prices. Each check
 * walks its block level by level and throws at the first breach, with a message that names the
 * path to it. Nothing is copied or corrected: a block that passes is returned as the same object
 * under a narrower type. Whether a pushed model has a price isn't decided here.
 */
import type { PriceRow } from '../../models/modelTable.ts';
import type { PriceTable } from '../../models/pricing.ts';
import { isProviderId, type ProviderId } from '../../models/providerIds.ts';
import { MODEL_REGISTRY, type ModelRole } from '../../models/roleModels.ts';
import { isRecord, type UnknownRecord } from '../../shared/input.ts';
import { type RoleTunables, TUNABLE_ROLES, type TunablesOverlay } from './tunables.ts';

/**
 * Both levels are partial, so a push can change one provider of one role and leave the rest alone.
 */
export type PushedModels = Partial<Record<ModelRole, Partial<Record<ProviderId, string>>>>;

/** Why an override is refused, worded for the log. */
export class OverrideRejection extends Error {}

/**
 * The `asserts` type lets the compiler narrow the tested value after the call, which is why
 * `demandRecord` needs no cast.
 */
function demand(condition: boolean, reason: string): asserts condition {
  if (!condition) throw new OverrideRejection(reason);
}

/** Returns the block as a record. Anything else causes the override to be refused. */
function demandRecord(value: unknown, name: string): UnknownRecord {
  demand(isRecord(value), `${name}: not an object`);
  return value;
}

// An id may be any word, even "constructor", so look it up only as an own property.
const MODEL_ID = /^[A-Za-z0-9][A-Za-z0-9._:/-]{0,127}$/;

/** The lowest and the highest value, both allowed. */
const RANGES: Readonly<Record<keyof RoleTunables, readonly [low: number, high: number]>> = {
  timeoutMs: [10_000, 600_000],
  maxTokens: [256, 65_536],
  thinkingBudget: [-1, 32_768],
};

const PRICE_FIELDS = [
  'inputPerMTok',
  'outputPerMTok',
  'cachedInputPerMTok',
  'audioInputPerMTok',
] as const;
const MAX_PRICE = 1000;

export function checkModels(block: unknown): PushedModels {
  for (const [role, providers] of Object.entries(demandRecord(block, 'models'))) {
    // `Object.hasOwn` refuses names such as `constructor`, which `in` would find on the prototype.
    demand(Object.hasOwn(MODEL_REGISTRY, role), `models: unknown role ${role}`);
    for (const [provider, model] of Object.entries(demandRecord(providers, `models.${role}`))) {
      demand(isProviderId(provider), `models.${role}: unknown provider ${provider}`);
      demand(
        typeof model === 'string' && MODEL_ID.test(model),
        `models.${role}.${provider}: malformed model id`,
      );
    }
  }
  return block as PushedModels;
}

export function checkTunables(block: unknown): TunablesOverlay {
  for (const [role, fields] of Object.entries(demandRecord(block, 'tunables'))) {
    demand(
      TUNABLE_ROLES.some((known) => known === role),
      `tunables: unknown role ${role}`,
    );
    for (const [field, value] of Object.entries(demandRecord(fields, `tunables.${role}`))) {
      // This has to come before the lookup below: `valueOf` would otherwise yield an inherited
      // function, which can't be destructured into a range.
      demand(Object.hasOwn(RANGES, field), `tunables.${role}: unknown field ${field}`);
      const [low, high] = RANGES[field as keyof RoleTunables];
      // A string is refused even if it looks like a number, so '4000' is reported as outside [256,
      // 65536]. The message is built even when the value passes, and `String` throws a TypeError
      // for a value like `{ toString: 1 }`, so callers must expect errors other than
      // `OverrideRejection`.
      demand(
        typeof value === 'number' && Number.isInteger(value) && value >= low && value <= high,
        `tunables.${role}.${field}: ${String(value)} outside [${low}, ${high}]`,
      );
    }
  }
  return block as TunablesOverlay;
}

export function checkPricing(block: unknown): PriceTable {
  for (const [provider, models] of Object.entries(demandRecord(block, 'pricing'))) {
    demand(isProviderId(provider), `pricing: unknown provider ${provider}`);
    for (const [model, row] of Object.entries(demandRecord(models, `pricing.${provider}`))) {
      // Only the form of the id is checked, so a price can arrive for a model that the program
      // doesn't know yet.
      demand(MODEL_ID.test(model), `pricing.${provider}: malformed model id`);
      checkPriceRow(row, `pricing.${provider}.${model}`);
    }
  }
  return block as PriceTable;
}

function checkPriceRow(value: unknown, name: string): void {
  const row = demandRecord(value, name);
  for (const [field, price] of Object.entries(row)) {
    demand(
      PRICE_FIELDS.some((known) => known === field),
      `${name}: unknown field ${field}`,
    );
    // Zero is refused and 1000 is accepted. A JSON number too large for a double parses as
    // Infinity and fails the upper bound.
    demand(
      typeof price === 'number' && price > 0 && price <= MAX_PRICE,
      `${name}.${field}: ${String(price)} outside (0, ${MAX_PRICE}]`,
    );
  }
  // The loop has already checked each value that is there, so presence is enough here. A wrong
  // field is therefore reported before a missing rate.
  const required: (keyof PriceRow)[] = ['inputPerMTok', 'outputPerMTok'];
  demand(
    required.every((field) => Object.hasOwn(row, field)),
    `${name}: input and output rates are required`,
  );
}
