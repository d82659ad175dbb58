import type { OpenAI } from 'openai';

const REQUEST_TIMEOUT_MS = 60_000;

/** The vendor itself, with the owner's own key. Loaded with the first recording. */
export async function openaiClient(apiKey: string): Promise<OpenAI> {
  const { default: Client } = await import('openai');
  return new Client({ apiKey, maxRetries: 0, timeout: REQUEST_TIMEOUT_MS, logLevel: 'off' });
}
