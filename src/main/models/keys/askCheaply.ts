import { llmGateway } from '../gateway/llmGateway.ts';

const TIMEOUT_MS = 30_000;

/** The cheapest real call there is, which fails as any other would. `newKey` takes the place of the stored one. */
export async function askCheaply(model: string, newKey?: string): Promise<void> {
  const answer = llmGateway.stream({
    model,
    messages: [{ role: 'user', content: 'Hi' }],
    // Some models refuse to be asked for less.
    maxTokens: 16,
    signal: AbortSignal.timeout(TIMEOUT_MS),
    newKey,
  });
  try {
    await answer.next();
  } finally {
    // Ends the call: nothing after its first chunk is read.
    await answer.return(undefined);
  }
}
