/*
 * Turns a recording into text, with the owner's OpenAI key when one is stored and otherwise
 * through the proxy. The proxy route first asks refusalToTranscribe, which createLiveSession uses
 * as well, and turns a failed status into a ServiceError with words for the owner. Errors of the
 * own-key route pass through as the client throws them.
 */
import { getStoredApiKey, isManagedRouteAvailable } from '#main/models/index.ts';
import { isRecord } from '#shared/isRecord.ts';
import { ServiceError } from '#main/lib/index.ts';
import { openaiClient } from './openai.ts';
import { postToProxy, proxyAccessToken } from './proxy.ts';

export interface Recording {
  audioBase64: string;
  mimeType: string;
  /** As the window measured it. */
  durationMs?: number | undefined;
}

/** The words of a recording. */
export async function transcribeAudio(recording: Recording): Promise<string> {
  const apiKey = getStoredApiKey('openai');
  return apiKey ? transcribeViaByok(apiKey, recording) : transcribeViaProxy(recording);
}

const FILE_EXTENSIONS = ['mp4', 'ogg', 'wav'];

async function transcribeViaByok(apiKey: string, { audioBase64, mimeType }: Recording): Promise<string> {
  // The service goes by the extension of the file name, so one is derived from the type:
  // "audio/mp4" gives recording.mp4, and "audio/webm;codecs=opus" matches none of the three and
  // gives recording.webm.
  const extension = FILE_EXTENSIONS.find((known) => mimeType.includes(known)) ?? 'webm';
  const file = new File([Buffer.from(audioBase64, 'base64')], `recording.${extension}`, { type: mimeType });
  const client = await openaiClient(apiKey);
  const { text } = await client.audio.transcriptions.create({ file, model: 'whisper-1' });
  return text;
}

/** Why no recording can be written down now. Undefined where one can. */
export async function refusalToTranscribe(): Promise<ServiceError | undefined> {
  if (getStoredApiKey('openai')) return undefined;
  // Asked before the managed route, so an owner who is signed out is told to sign in and not to
  // add a key.
  if (!(await proxyAccessToken())) return signedOut();
  return isManagedRouteAvailable()
    ? undefined
    : new ServiceError(
        'PRECONDITION_FAILED',
        'Voice input needs an OpenAI API key. Go to Settings to add it.',
      );
}

const signedOut = () => new ServiceError('UNAUTHORIZED', 'Sign in to Tavrin to use voice input.');

async function transcribeViaProxy({ audioBase64, mimeType, durationMs }: Recording): Promise<string> {
  const refused = await refusalToTranscribe();
  if (refused) throw refused;
  // The check above returns a reason and no token, so the token is fetched here, and it may be
  // gone by now.
  const token = await proxyAccessToken();
  if (!token) throw signedOut();
  const response = await postToProxy('/v1/audio/transcriptions', token, {
    audioBase64,
    mimeType,
    durationMs,
  });
  if (!response.ok) throw refusal(response.status);
  const answer: unknown = await response.json();
  // An answer without a transcript in text form gives an empty string, not an error.
  return isRecord(answer) && typeof answer.transcript === 'string' ? answer.transcript : '';
}

/**
 * Called only for a response that is not ok. A 401 gets the same words as having no token at all.
 */
function refusal(status: number): ServiceError {
  switch (status) {
    case 401:
      return signedOut();
    case 429:
      return new ServiceError(
        'TOO_MANY_REQUESTS',
        'Voice input limit reached for this hour. Try again later.',
      );
    case 413:
      return new ServiceError('INTERNAL_SERVER_ERROR', 'Recording is too long. Try a shorter clip.');
    default:
      return new ServiceError('INTERNAL_SERVER_ERROR', 'Voice transcription failed. Please try again.');
  }
}
