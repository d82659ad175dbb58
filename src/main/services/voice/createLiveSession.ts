/*
 * Opens a live transcription session for the window and falls back to batch mode when none can be
 * had. A stored OpenAI key is used first, and only without one the owner's account through the
 * proxy; both helpers return a live session or throw. A throw is logged and ends in batch mode,
 * where refusalToTranscribe tells whether a recorded clip could be written down at all.
 */
import { createLogger } from '#main/log/index.ts';
import { getStoredApiKey, isManagedRouteAvailable } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { openaiClient } from './openai.ts';
import { postToProxy, proxyAccessToken } from './proxy.ts';
import { refusalToTranscribe } from './transcribeAudio.ts';

const log = createLogger('voice');

const LIVE_TRANSCRIBE_MODEL = 'gpt-live-transcribe';
/** The secret has to last until the window has connected; an open session goes on without it. */
const SECRET_LIFETIME_S = 60;

/**
 * On the own-key route this goes out with the request for the secret and also to the window, so
 * both sides agree on the format. On the proxy route the session comes with the answer instead.
 */
const liveSessionConfig = {
  type: 'transcription',
  audio: {
    input: {
      format: { type: 'audio/pcm', rate: 24_000 },
      transcription: { model: LIVE_TRANSCRIBE_MODEL },
      turn_detection: null,
    },
  },
} as const;

export type LiveSession =
  | { mode: 'live'; clientSecret: string; session: Record<string, unknown> }
  /** The window records a clip instead and sends it whole, unless `refusal` says why nobody could write it down. */
  | { mode: 'batch'; refusal?: string };

/** What the window needs to have speech written down while it is spoken. Never fails. */
export async function createLiveSession(): Promise<LiveSession> {
  try {
    const apiKey = getStoredApiKey('openai');
    // The await keeps a rejection inside this try; a bare return would pass it to the caller. A
    // key that fails leads to batch mode, not to the proxy.
    if (apiKey) return await openOwnSession(apiKey);
    const token = isManagedRouteAvailable() ? await proxyAccessToken() : null;
    if (token) return await openAccountSession(token);
    log.info('live transcription skipped: signed out with no OpenAI key; using batch');
  } catch (err) {
    log.warn(
      { reason: err instanceof Error ? err.message : String(err) },
      'live transcription unavailable; using batch',
    );
  }
  // This check can fail too, for instance while the token is refreshed. That counts as no refusal,
  // so the window may still record.
  const refusal = await refusalToTranscribe().catch(() => undefined);
  return { mode: 'batch', ...(refusal && { refusal: refusal.message }) };
}

async function openOwnSession(apiKey: string): Promise<LiveSession> {
  const client = await openaiClient(apiKey);
  const { value } = await client.realtime.clientSecrets.create({
    expires_after: { anchor: 'created_at', seconds: SECRET_LIFETIME_S },
    session: liveSessionConfig,
  });
  log.info({ via: 'byok' }, 'live transcription session started');
  return { mode: 'live', clientSecret: value, session: liveSessionConfig };
}

async function openAccountSession(token: string): Promise<LiveSession> {
  const response = await postToProxy('/v1/realtime/transcription-token', token, {});
  if (!response.ok) throw new Error(`proxy ${response.status}`);
  const answer: unknown = await response.json();
  const { clientSecret, session } = isRecord(answer) ? answer : {};
  // An answer that is no object was turned into an empty one above, so it ends here as well.
  if (typeof clientSecret !== 'string' || !isRecord(session))
    throw new Error('proxy returned no client secret');
  log.info({ via: 'proxy' }, 'live transcription session started');
  return { mode: 'live', clientSecret, session };
}
