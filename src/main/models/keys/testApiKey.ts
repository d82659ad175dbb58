import { webSearch } from '#main/contracts/webSearch.ts';
import { timestamp } from '#main/db/index.ts';
import { cheapestSelectableModel } from '#shared/schemas/modelCatalog.ts';
import { llmGateway } from '../gateway/llmGateway.ts';
import { recordApiKeyCheck } from './apiKeyChecks.ts';
import type { ApiKeyProvider } from './apiKeys.ts';

const TIMEOUT_MS = 30_000;

const REJECTION = /invalid x-api-key|authentication_error|api[ _-]?key|401|unauthor/i;

export interface ApiKeyTest {
  ok: boolean;
  latencyMs: number;
  error?: string;
}

/** Tries a stored key with the cheapest real call there is, and keeps the outcome. */
export async function testApiKey(provider: ApiKeyProvider): Promise<ApiKeyTest> {
  const start = performance.now();
  const at = timestamp();
  const answer = (outcome: { ok: true } | { ok: false; error: string }): ApiKeyTest => ({
    ...outcome,
    latencyMs: Math.round(performance.now() - start),
  });

  const model = cheapestSelectableModel(provider)?.id;
  if (!model && provider !== 'tavily') {
    return answer({ ok: false, error: `No model available to test ${provider}` });
  }
  const error = await (model ? askModel(model) : searchTheWeb()).catch(messageOf);
  const outcome = error === null ? ({ ok: true } as const) : ({ ok: false, error } as const);
  recordApiKeyCheck(provider, { at, ...outcome });
  return answer(outcome);
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

async function searchTheWeb(): Promise<string | null> {
  const found = await webSearch.searchWeb('test', { maxResults: 1 });
  return 'error' in found ? found.error : null;
}

async function askModel(model: string): Promise<string | null> {
  const answer = llmGateway.stream({
    model,
    messages: [{ role: 'user', content: 'Hi' }],
    maxTokens: 1,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  try {
    await answer.next();
    return null;
  } catch (error) {
    const message = messageOf(error);
    return REJECTION.test(message)
      ? 'The saved API key was rejected as invalid. Re-paste your complete, current key and click Save (the compare below shows which key is stored).'
      : message;
  } finally {
    // Ends the call: nothing after its first chunk is read.
    await answer.return(undefined);
  }
}
