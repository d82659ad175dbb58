/*
 * Opens model calls by two routes: on an own key, with one provider for each vendor, or on the
 * account through a proxy. Both routes only settle the access, then hand the request to
 * callVendor, which picks the vendor by the model's catalog entry, passes its chunks on and turns
 * failures into model call errors. The streams are generators, so no key, slot or token is asked
 * for before the caller starts to read.
 */
import { getCatalogEntry, modelIds, type ModelProvider } from '#shared/schemas/modelCatalog.ts';
import { accountAccessToken, managedProxyUrl } from '../callAccess.ts';
import { toModelCallError } from '../errors/ModelCallError.ts';
import { API_KEY_PROVIDER_NAMES, getApiKey, type ApiKeyProvider } from '../keys/apiKeys.ts';
import { managedCallSlots } from '../proxy/ProxyCallSlots.ts';
import { ModelUnavailableError } from './ModelUnavailableError.ts';
import { anthropic } from './anthropic/anthropic.ts';
import { google } from './google/google.ts';
import { openai } from './openai/openai.ts';
import type { LlmProvider, LlmStreamChunk, ModelAccess, Vendor, VendorRequest } from './types.ts';

export type OwnKeyProviderId = Exclude<ApiKeyProvider, 'tavily'>;

function noAccess(provider: OwnKeyProviderId | undefined): ModelUnavailableError {
  return new ModelUnavailableError(
    provider
      ? `${API_KEY_PROVIDER_NAMES[provider]} API key not configured. Go to Settings to add it.`
      : 'This model is reached through your Tavrin account. Sign in to use it.',
  );
}

async function* callVendor(request: VendorRequest, access: ModelAccess): AsyncGenerator<LlmStreamChunk> {
  const vendor = vendorOf(request.model);
  if (!vendor) throw new ModelUnavailableError(`Tavrin does not know the model "${request.model}".`);
  // Tells toModelCallError whether a chunk had already come when the call broke off.
  let midAnswer = false;
  try {
    for await (const chunk of vendor.call(request, access)) {
      midAnswer = true;
      yield chunk;
    }
  } catch (error) {
    throw toModelCallError(error, [access.secret, access.proxyUrl ?? ''], midAnswer);
  }
}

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

function ownKeyProvider(name: OwnKeyProviderId): LlmProvider & { name: OwnKeyProviderId } {
  return {
    name,
    models: modelIds({ provider: name, byok: true }),
    async *stream(request) {
      // An empty newKey does not fall back to the saved key, since ?? passes over only null and
      // undefined; it ends in noAccess.
      const key = request.newKey ?? getApiKey(name);
      if (!key) throw noAccess(name);
      yield* callVendor(request, { secret: key });
    },
  };
}

export const AnthropicProvider = ownKeyProvider('anthropic');
export const GoogleProvider = ownKeyProvider('google');
export const OpenAIProvider = ownKeyProvider('openai');

export const ownKeyProviders = [AnthropicProvider, GoogleProvider, OpenAIProvider];

/** The account's proxy speaks each vendor's own protocol below its address, and admits by bearer token. */
export const ManagedProvider: LlmProvider = {
  name: 'managed',
  models: modelIds({ managed: true }),
  async *stream(request) {
    // Stands before the try, so that a wait that fails does not release a slot it never got.
    const release = await managedCallSlots.acquire(request.signal);
    try {
      // Asked for only now: the wait for the slot may outlast a token.
      const token = await accountAccessToken();
      // A model that an own key also reaches brings the advice to add that key, any other the
      // advice to sign in.
      if (!token) throw noAccess(ownKeyProviders.find(({ models }) => models.includes(request.model))?.name);
      yield* callVendor(request, { secret: token, proxyUrl: await managedProxyUrl() });
    } finally {
      // Runs also when the reader leaves its loop early, as that ends the generator.
      release();
    }
  },
};
