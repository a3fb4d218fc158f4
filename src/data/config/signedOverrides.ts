import { verify } from 'node:crypto';

import semver from 'semver';

import type { PriceRow } from '../../models/modelTable.ts';
import type { PriceTable } from '../../models/pricing.ts';
import { isRecord, parseJson, type UnknownRecord } from '../../shared/input.ts';
import {
  checkModels,
  checkPricing,
  checkTunables,
  OverrideRejection,
  type PushedModels,
} from './overrideChecks.ts';
import type { SigningKeys } from './signingKeys.ts';
import type { TunablesOverlay } from './tunables.ts';

/** A signed change of models, tunables and prices, as contained in a bundle. */
export interface SignedOverrideEntry {
  /** The JSON text exactly as it was signed. */
  readonly payload: string;
  /** The Ed25519 signature of the payload's UTF-8 bytes, in base64. */
  readonly signature: string;
  readonly keyid: string;
}

export interface MergedOverrides {
  readonly models: PushedModels;
  readonly tunables: TunablesOverlay;
  readonly pricing: PriceTable;
  /** The reasons given in the accepted entries, in order. */
  readonly applied: readonly string[];
  readonly rejected: readonly { readonly index: number; readonly reason: string }[];
}

interface OverrideOptions {
  readonly appVersion: string;
  readonly keys: SigningKeys;
  /** Returns whether the program itself knows what the model costs. */
  hasCompiledPricing(provider: string, model: string): boolean;
}

/** Nothing else can be pushed: no credentials, endpoints, permissions or privacy settings. */
const TOP_LEVEL = [
  'reason',
  'issuedAt',
  'minAppVersion',
  'maxAppVersion',
  'models',
  'tunables',
  'pricing',
];

/** The signature of each entry has to be checked, valid or not, while everything else waits. */
const MAX_ENTRIES = 100;

/**
 * Merges the entries that pass every check, with later ones overriding earlier ones. An entry is
 * accepted completely or not at all, and a refused one never affects those after it.
 */
export function verifyAndMergeOverrides(
  entries: unknown,
  options: OverrideOptions,
): MergedOverrides {
  const models: PushedModels = {};
  const tunables: TunablesOverlay = {};
  const pricing: Record<string, Record<string, PriceRow>> = {};
  const applied: string[] = [];
  const rejected: { index: number; reason: string }[] = [];

  const merge = (entry: unknown) => {
    const payload = verifiedPayload(entry, options.keys);
    const reason = checkEnvelope(payload, options.appVersion);
    const pushed = {
      models: 'models' in payload ? checkModels(payload['models']) : {},
      tunables: 'tunables' in payload ? checkTunables(payload['tunables']) : {},
      pricing: 'pricing' in payload ? checkPricing(payload['pricing']) : {},
    };
    const isPriced = (provider: string, model: string) =>
      provider === 'local' ||
      hasPrice(pushed.pricing, provider, model) ||
      hasPrice(pricing, provider, model) ||
      options.hasCompiledPricing(provider, model);
    for (const [role, providers] of Object.entries(pushed.models)) {
      for (const [provider, model] of Object.entries(providers)) {
        if (!isPriced(provider, model)) {
          throw new OverrideRejection(`models.${role}.${provider}: ${model} has no pricing row`);
        }
      }
    }
    mergeFields(models, pushed.models);
    mergeFields(tunables, pushed.tunables);
    mergeFields(pricing, pushed.pricing);
    applied.push(reason);
  };

  const list: readonly unknown[] = Array.isArray(entries) ? entries : [];
  list.slice(0, MAX_ENTRIES).forEach((entry, index) => {
    try {
      merge(entry);
    } catch (error) {
      const reason = error instanceof OverrideRejection ? error.message : 'invalid entry';
      rejected.push({ index, reason });
    }
  });
  if (list.length > MAX_ENTRIES) {
    rejected.push({ index: MAX_ENTRIES, reason: `list: only ${MAX_ENTRIES} entries count` });
  }
  return { models, tunables, pricing, applied, rejected };
}

/** Returns the payload, parsed from exactly the bytes that were signed. */
function verifiedPayload(entry: unknown, keys: SigningKeys): UnknownRecord {
  if (!isRecord(entry)) throw new OverrideRejection('entry: not an object');
  const { payload, signature, keyid } = entry;
  if (typeof payload !== 'string' || typeof signature !== 'string' || typeof keyid !== 'string') {
    throw new OverrideRejection('entry: payload, signature and keyid must be strings');
  }
  const key = Object.hasOwn(keys, keyid) ? keys[keyid] : undefined;
  if (!key) throw new OverrideRejection(`unknown keyid ${keyid}`);
  const bytes = Buffer.from(payload, 'utf8');
  if (!isSignedBy(key, bytes, signature)) throw new OverrideRejection('bad signature');
  const parsed = parseJson(bytes.toString('utf8'));
  if (parsed === undefined) throw new OverrideRejection('payload: not JSON');
  if (!isRecord(parsed)) throw new OverrideRejection('payload: not an object');
  return parsed;
}

function isSignedBy(key: SigningKeys[string], bytes: Buffer, signature: string): boolean {
  try {
    return verify(null, bytes, key, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}

/** Checks everything except the pushed blocks, and returns the reason to log with the entry. */
function checkEnvelope(payload: UnknownRecord, appVersion: string): string {
  const stranger = Object.keys(payload).find((key) => !TOP_LEVEL.includes(key));
  if (stranger !== undefined) {
    throw new OverrideRejection(`payload: field ${stranger} is not allowed`);
  }
  const { reason } = payload;
  if (typeof reason !== 'string' || reason === '') {
    throw new OverrideRejection('payload: reason is required');
  }
  const minAppVersion = versionField(payload, 'minAppVersion');
  const maxAppVersion = versionField(payload, 'maxAppVersion');
  if (!semver.valid(appVersion)) throw new OverrideRejection('app version unknown');
  if (minAppVersion !== undefined && semver.lt(appVersion, minAppVersion)) {
    throw new OverrideRejection(`version: build below ${minAppVersion}`);
  }
  if (maxAppVersion !== undefined && semver.gt(appVersion, maxAppVersion)) {
    throw new OverrideRejection(`version: build above ${maxAppVersion}`);
  }
  return reason;
}

function versionField(payload: UnknownRecord, name: string): string | undefined {
  const version = payload[name];
  if (version === undefined) return undefined;
  if (typeof version !== 'string' || !semver.valid(version)) {
    throw new OverrideRejection(`payload: ${name} is not a version`);
  }
  return version;
}

function hasPrice(table: PriceTable, provider: string, model: string): boolean {
  return Object.hasOwn(table, provider) && Object.hasOwn(table[provider] ?? {}, model);
}

/**
 * Merges the fields of each group into the existing ones. Groups and fields that aren't named stay
 * unchanged.
 */
function mergeFields<Group extends object>(
  target: Record<string, Group>,
  source: Readonly<Record<string, Group>>,
): void {
  for (const [name, group] of Object.entries(source)) {
    target[name] = { ...target[name], ...group };
  }
}
