import { timestamp } from '#main/db/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { cheapestSelectableModel } from '#shared/schemas/modelCatalog.ts';
import { isConnectionFailure } from '../errors/explainModelFailure.ts';
import { llmGateway } from '../gateway/llmGateway.ts';
import { recordApiKeyCheck } from './apiKeyChecks.ts';
import type { ApiKeyProvider } from './apiKeys.ts';

const TIMEOUT_MS = 30_000;

const REJECTION = /invalid x-api-key|authentication_error|api[ _-]?key|401|unauthor/i;

const REJECTED =
  'The saved API key was rejected as invalid. Re-paste your complete, current key and click Save (the compare below shows which key is stored).';
const NOT_REACHED = 'The AI provider could not be reached. Check your internet connection.';

export interface ApiKeyTest {
  ok: boolean;
  latencyMs: number;
  error?: string;
  /** It is the key that is wrong. */
  rejected?: true;
}

type SearchWeb = (
  query: string,
  options: { maxResults: number },
) => Promise<{ results: unknown[] } | { error: string }>;

/** Tries a stored key with the cheapest real call there is, and keeps the outcome. Searching stands higher, so it is handed in. */
export async function testApiKey(provider: ApiKeyProvider, searchWeb: SearchWeb): Promise<ApiKeyTest> {
  const start = performance.now();
  const at = timestamp();
  const answer = (outcome: { ok: true } | { ok: false; error: string }): ApiKeyTest => ({
    ...outcome,
    ...(!outcome.ok && outcome.error === REJECTED && { rejected: true }),
    latencyMs: Math.round(performance.now() - start),
  });

  const model = cheapestSelectableModel(provider)?.id;
  if (!model && provider !== 'tavily') {
    return answer({ ok: false, error: `No model available to test ${provider}` });
  }
  const error = await (model ? askModel(model) : searchTheWeb(searchWeb)).catch(messageOf);
  const outcome = error === null ? ({ ok: true } as const) : ({ ok: false, error } as const);
  recordApiKeyCheck(provider, { at, ...outcome });
  return answer(outcome);
}

async function searchTheWeb(searchWeb: SearchWeb): Promise<string | null> {
  const found = await searchWeb('test', { maxResults: 1 });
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
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    if (isLate || isConnectionFailure(error)) return NOT_REACHED;
    const message = messageOf(error);
    return REJECTION.test(message) ? REJECTED : message;
  } finally {
    // Ends the call: nothing after its first chunk is read.
    await answer.return(undefined);
  }
}
