import { timestamp } from '#main/db/index.ts';
import { messageOf } from '#shared/messageOf.ts';
import { cheapestSelectableModel } from '#shared/schemas/modelCatalog.ts';
import { ClassifiedError } from '../errors/classifyError.ts';
import { isConnectionFailure } from '../errors/explainModelFailure.ts';
import { recordApiKeyCheck } from './apiKeyChecks.ts';
import { getApiKey, type ApiKeyProvider } from './apiKeys.ts';
import { askCheaply } from './askCheaply.ts';

const REJECTION = /invalid x-api-key|authentication_error|api[ _-]?key|401|unauthor/i;
/** A line break, or the "…" of a key that was shown cut short: such a key never leaves, as if there were no connection. */
const UNSENDABLE = /[^\x20-\x7E]/;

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

type Failure = Pick<ApiKeyTest, 'rejected'> & { error: string };
const REFUSED_KEY: Failure = { error: REJECTED, rejected: true };

type SearchWeb = (
  query: string,
  options: { maxResults: number; newKey: string | undefined },
) => Promise<{ results: unknown[] } | Failure>;

/**
 * Tries the stored key, or a new one before it is stored, with the cheapest real call there is. The outcome is kept,
 * unless it is about a new key that is wrong. Searching stands higher, so it is handed in.
 */
export async function testApiKey(
  provider: ApiKeyProvider,
  searchWeb: SearchWeb,
  newKey?: string,
): Promise<ApiKeyTest> {
  const start = performance.now();
  const at = timestamp();
  const answer = (failure: Failure | null): ApiKeyTest => ({
    ok: failure === null,
    ...failure,
    latencyMs: Math.round(performance.now() - start),
  });

  const model = cheapestSelectableModel(provider)?.id;
  if (!model && provider !== 'tavily') return answer({ error: `No model available to test ${provider}` });
  const isSendable = !UNSENDABLE.test(newKey ?? getApiKey(provider) ?? '');
  const failure = isSendable
    ? await (model ? askModel(model, newKey) : searchTheWeb(searchWeb, newKey))
    : REFUSED_KEY;
  if (!newKey || !failure?.rejected) {
    recordApiKeyCheck(provider, { ok: failure === null, at, ...(failure && { error: failure.error }) });
  }
  return answer(failure);
}

async function searchTheWeb(searchWeb: SearchWeb, newKey: string | undefined): Promise<Failure | null> {
  const found = await searchWeb('test', { maxResults: 1, newKey });
  return 'error' in found ? found : null;
}

async function askModel(model: string, newKey: string | undefined): Promise<Failure | null> {
  try {
    await askCheaply(model, newKey);
    return null;
  } catch (error) {
    const isLate = error instanceof Error && error.name === 'TimeoutError';
    if (isLate || isConnectionFailure(error)) return { error: NOT_REACHED };
    const message = messageOf(error);
    // A provider that is too busy says nothing of the key.
    const isBusy = error instanceof ClassifiedError && error.retryable;
    return !isBusy && REJECTION.test(message) ? REFUSED_KEY : { error: message };
  }
}
