/*
 * Puts a cache in front of the claim extractor: it looks up a stored result by workspace, content
 * hash and extractor version, and asks the model if there is none. Cache errors are logged and
 * never reach the caller.
 */
import { createLogger } from '#main/log/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { hashExtractionInput, readCachedResult, storeCachedResult, type CacheKey } from './cacheRows.ts';
import { claimExtractor, type ExtractionInput } from './claimExtractor.ts';
import type { ExtractionResult } from './extractionResult.ts';
import { EXTRACTOR_VERSION } from './prompts.ts';

const log = createLogger('extraction-cache');

const isResult = (value: unknown): value is ExtractionResult =>
  isRecord(value) && [value.entities, value.claims, value.edges].every(Array.isArray);

function read(key: CacheKey): ExtractionResult | undefined {
  try {
    // A missing row becomes JSON `null`, which fails the shape check and so counts as a miss, as
    // does stored JSON of another shape.
    const stored: unknown = JSON.parse(readCachedResult(key) ?? 'null');
    return isResult(stored) ? stored : undefined;
  } catch (err) {
    log.warn({ err }, 'extraction-cache: read failed — falling back to live extraction');
    return undefined;
  }
}

/** A text goes to the model once. Never fails; what failed or was skipped is tried again next time. */
export async function extractClaimsCached(
  input: ExtractionInput,
): Promise<{ result: ExtractionResult; cached: boolean }> {
  const { workspaceId, sourceKind, content } = input;
  // The source kind is hashed too, because it decides the prompt. A changed extractor version no
  // longer matches older rows.
  const key = {
    workspaceId,
    contentHash: hashExtractionInput(sourceKind, content),
    extractorVersion: EXTRACTOR_VERSION,
  };
  const known = read(key);
  if (known) return { result: known, cached: true };
  const result = await claimExtractor.extractClaims(input);
  try {
    if (!result.error && !result.skipped) storeCachedResult(key, sourceKind, result);
  } catch (err) {
    log.debug({ err }, 'An extraction was not cached');
  }
  return { result, cached: false };
}
