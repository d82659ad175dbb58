/*
 * Calls the voice router against local web services that stand in for the account's proxy and the
 * vendor, and checks both the answers and the requests that arrived. The way taken depends on the
 * owner's state: their own key comes first, then the account, and with neither the caller is told
 * what is missing. A test therefore sets the owner and the environment before it calls the router.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { credentialVault, type CredentialVault } from '#main/contracts/credentials.ts';
import { provide } from '#main/contracts/service.ts';
import { startWebService } from '#tests/support/webService.ts';
import { voiceRouter } from './voice.ts';

const voice = voiceRouter.createCaller({});
const recording = { audioBase64: Buffer.from('sound').toString('base64'), durationMs: 900 };

/**
 * The vault below reads this object at call time, so a test can change who the owner is after the
 * vault has been provided.
 */
const owner = { key: null as string | null, token: null as string | null };
beforeEach(() => {
  // Resets the object in place; the vault's functions and the tests share this one reference.
  Object.assign(owner, { key: null, token: null });
  onTestFinished(
    provide(credentialVault, {
      // Returns the same key for whatever is asked for.
      readCredentialRow: () => owner.key,
      isSignedIn: () => owner.token !== null,
      ensureFreshAccessToken: async () => owner.token,
    } as Partial<CredentialVault> as CredentialVault),
  );
});
afterEach(() => vi.unstubAllEnvs());

async function startProxy() {
  // The service hands out this same object for each request, so a test scripts the next reply by
  // changing its fields, even between two calls.
  const answer: { status?: number; body?: unknown } = {};
  const proxy = await startWebService(() => answer);
  vi.stubEnv('TAVRIN_PROXY_URL', proxy.url);
  return { ...proxy, answer };
}

it('uses the own key of the owner for everything, even when they are signed in', async () => {
  Object.assign(owner, { key: 'key-o', token: 'account' });
  const proxy = await startProxy();
  // One service plays both vendor endpoints: the path decides between a short-lived secret and a
  // transcript.
  const vendor = await startWebService(({ path }) => ({
    body: path === '/v1/realtime/client_secrets' ? { value: 'short', expires_at: 1 } : { text: 'Hello' },
  }));
  vi.stubEnv('OPENAI_BASE_URL', `${vendor.url}/v1`);

  const session = {
    type: 'transcription',
    audio: {
      input: {
        format: { type: 'audio/pcm', rate: 24_000 },
        transcription: { model: 'gpt-live-transcribe' },
        turn_detection: null,
      },
    },
  };
  // The session handed to the window must be the same one that the vendor was asked for.
  expect(await voice.createLiveSession()).toEqual({ mode: 'live', clientSecret: 'short', session });
  expect(vendor.requests[0]).toMatchObject({
    authorization: 'Bearer key-o',
    body: { expires_after: { anchor: 'created_at', seconds: 60 }, session },
  });

  // The last entry is the fallback: audio/mpeg has no extension of its own here and is sent as
  // recording.webm, while its Content-Type stays audio/mpeg.
  const types = { 'audio/ogg;codecs=opus': 'ogg', 'audio/mp4': 'mp4', 'audio/mpeg': 'webm' };
  for (const [mimeType, extension] of Object.entries(types)) {
    expect(await voice.transcribeAudio({ ...recording, mimeType })).toEqual({ transcript: 'Hello' });
    const sent = vendor.requests.at(-1)?.body;
    expect(sent).toContain(`filename="recording.${extension}"`);
    expect(sent).toContain(`Content-Type: ${mimeType}`);
    // Accepts the sound and the model name in either order, since form parts have no fixed one;
    // [^]* also matches line breaks.
    expect(sent).toMatch(/sound[^]*whisper-1|whisper-1[^]*sound/);
  }
  // Being signed in must not send a copy through the account when there is a key.
  expect(proxy.requests).toEqual([]);
});

it('goes through the account without a key', async () => {
  const { requests, answer } = await startProxy();
  owner.token = 'account';
  // One body serves both endpoints; each call picks out the fields it needs.
  answer.body = { clientSecret: 'short', session: { any: 1 }, transcript: 'Hello' };
  expect(await voice.createLiveSession()).toEqual({
    mode: 'live',
    clientSecret: 'short',
    session: { any: 1 },
  });
  expect(await voice.transcribeAudio(recording)).toEqual({ transcript: 'Hello' });
  const authorization = 'Bearer account';
  // The recording was sent without a mimeType, so audio/webm here is the default filled in by the
  // router's schema.
  expect(requests).toEqual([
    { path: '/v1/realtime/transcription-token', authorization, body: {} },
    { path: '/v1/audio/transcriptions', authorization, body: { ...recording, mimeType: 'audio/webm' } },
  ]);

  // A secret without a session is no use for a live recording, so the window falls back to batch.
  // The missing transcript becomes an empty text, not an error.
  answer.body = { clientSecret: 'short' };
  expect(await voice.createLiveSession()).toEqual({ mode: 'batch' });
  expect(await voice.transcribeAudio(recording)).toEqual({ transcript: '' });
  // A failing proxy does not make the live call throw either.
  answer.status = 500;
  expect(await voice.createLiveSession()).toEqual({ mode: 'batch' });
});

// 413 and 502 share a code, so the message is what tells the owner to try a shorter clip.
it.each([
  [401, 'UNAUTHORIZED', 'Sign in to Tavrin to use voice input.'],
  [413, 'INTERNAL_SERVER_ERROR', 'Recording is too long. Try a shorter clip.'],
  [429, 'TOO_MANY_REQUESTS', 'Voice input limit reached for this hour. Try again later.'],
  [502, 'INTERNAL_SERVER_ERROR', 'Voice transcription failed. Please try again.'],
])('explains a refusal with status %i', async (status, code, message) => {
  const { answer } = await startProxy();
  owner.token = 'account';
  answer.status = status;
  await expect(voice.transcribeAudio(recording)).rejects.toMatchObject({ code, message });
});

it('says what is missing when there is no way to a transcription', async () => {
  const { requests } = await startProxy();
  const signedOut = 'Sign in to Tavrin to use voice input.';
  // Before anything is recorded.
  expect(await voice.createLiveSession()).toEqual({ mode: 'batch', refusal: signedOut });
  await expect(voice.transcribeAudio(recording)).rejects.toMatchObject({
    code: 'UNAUTHORIZED',
    message: signedOut,
  });
  // Both refusals are decided locally, without asking the proxy.
  expect(requests).toEqual([]);

  // There is a token now, but neither address is set, so the account leads nowhere and the advice
  // changes from signing in to adding a key.
  owner.token = 'of this computer';
  vi.stubEnv('TAVRIN_PROXY_URL', undefined);
  vi.stubEnv('TAVRIN_AUTH_URL', undefined);
  const message = 'Voice input needs an OpenAI API key. Go to Settings to add it.';
  expect(await voice.createLiveSession()).toEqual({ mode: 'batch', refusal: message });
  await expect(voice.transcribeAudio(recording)).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
    message,
  });
});
