/*
 * Checks that a small token cap stays whole for the answer, with room for reasoning added on top
 * only where the model thinks regardless.
 */
import { expect, onTestFinished, test } from 'vitest';
import { CATALOG_BY_ID, type ModelCatalogEntry } from '#shared/schemas/modelCatalog.ts';
import { createWireToolNames } from '../wireToolNames.ts';
import { buildAnthropicRequest } from './buildAnthropicRequest.ts';

// Each last element holds the expected max_tokens and thinking type. In the third row 4 + 4096
// gives 4100.
test.each([
  ['claude-sonnet-5', undefined, [4, 'disabled']],
  ['claude-haiku-4-5', undefined, [4, undefined]],
  // None of today's models is like this.
  ['claude-sonnet-5', 'always', [4100, undefined]],
] as const)(
  'a cap of 4 tokens is left to the answer of %s (thinks unasked: %s)',
  (id, thinksUnasked, sent) => {
    const entry = CATALOG_BY_ID.get(id)!;
    const catalog = CATALOG_BY_ID as Map<string, ModelCatalogEntry>;
    // The catalog is shared by the whole module, so the changed entry is put back when the test
    // finishes.
    if (thinksUnasked) catalog.set(id, { ...entry, requestShape: { ...entry.requestShape, thinksUnasked } });
    onTestFinished(() => void catalog.set(id, entry));
    const messages = [{ role: 'user' as const, content: 'Yes or no?' }];
    const request = { model: id, messages, maxTokens: 4 };
    const { max_tokens, thinking } = buildAnthropicRequest(request, createWireToolNames(64));
    expect([max_tokens, thinking?.type]).toEqual(sent);
  },
);
