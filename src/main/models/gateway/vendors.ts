/*
 * Finds the vendor that serves a model by the provider in its catalog entry; a model without an
 * entry gives undefined instead of an error.
 */
import { getCatalogEntry, type ModelProvider } from '#shared/schemas/modelCatalog.ts';
import { anthropic } from './anthropic/anthropic.ts';
import { google } from './google/google.ts';
import { openai } from './openai/openai.ts';
import type { Vendor } from './types.ts';

const vendors: Record<ModelProvider, Vendor> = {
  anthropic,
  google,
  openai,
  // Speaks OpenAI's protocol.
  fireworks: openai,
};

export function vendorOf(model: string): Vendor | undefined {
  const entry = getCatalogEntry(model);
  return entry && vendors[entry.provider];
}
