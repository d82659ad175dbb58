/*
 * Signs in through the OAuth device flow: a code is requested, the owner is sent to the page where
 * they type it, and the token endpoint is polled until it yields an access token, refuses or the
 * time runs out. The functions share no state, so the caller carries the device code, interval and
 * expiry from the first step to the last.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import { postForm } from './postForm.ts';
import { TokenAnswerSchema, type TokenAnswer } from './tokenAnswer.ts';

const log = createLogger('device-code');

export const MIN_POLL_INTERVAL_SEC = 5;
export const DEFAULT_EXPIRY_SEC = 900;

const EXPIRED = 'Device code expired. Please try again.';

/**
 * The defaults fill in for a provider that leaves out the timings; without any one of the three
 * strings, parsing throws.
 */
const DeviceCodeSchema = z.object({
  device_code: z.string(),
  user_code: z.string(),
  verification_uri: z.string(),
  expires_in: z.number().default(DEFAULT_EXPIRY_SEC),
  interval: z.number().default(MIN_POLL_INTERVAL_SEC),
});
export type DeviceCode = z.infer<typeof DeviceCodeSchema>;

/** Asks for a code that the owner types on the provider's page. */
export async function requestDeviceCode(
  deviceCodeUrl: string,
  clientId: string,
  scopes: string,
): Promise<DeviceCode> {
  const response = await postForm(deviceCodeUrl, { client_id: clientId, scope: scopes });
  if (!response.ok) {
    throw new Error(`Device code request failed: HTTP ${response.status} ${await response.text()}`);
  }
  return DeviceCodeSchema.parse(await response.json());
}

/** Never fails: the owner sees the address and can open it themselves. */
export async function openVerificationPage(verificationUri: string): Promise<void> {
  // An address that cannot be parsed gives an empty protocol, so it is dropped like any scheme
  // other than http and https.
  if (!/^https?:$/.test(URL.parse(verificationUri)?.protocol ?? '')) return;
  await desktop.openExternal(verificationUri).catch(() => {});
}

/** Waits until the owner has approved. The provider's whole answer, with what else it grants, goes to `keep`. */
export async function pollForToken(
  tokenUrl: string,
  clientId: string,
  deviceCode: string,
  intervalSec: number,
  expiresInSec: number,
  keep: (answer: TokenAnswer) => void = () => {},
): Promise<string> {
  const deadline = Date.now() + expiresInSec * 1000;
  // A provider's 2 is raised to 5, while 8 stays 8.
  let interval = Math.max(intervalSec, MIN_POLL_INTERVAL_SEC);
  while (Date.now() < deadline) {
    // Waiting comes first, so the first question is asked one interval after the start. With ref
    // set to false the timer does not keep the process alive.
    await delay(interval * 1000, undefined, { ref: false });
    const response = await postForm(tokenUrl, {
      client_id: clientId,
      device_code: deviceCode,
      grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    }).catch((err: unknown) => log.warn({ err }, 'Device flow: no answer, asking again'));
    if (!response) continue;
    // The HTTP status is not checked, because a pending approval also arrives as an error whose
    // body says what it is.
    const answer = TokenAnswerSchema.parse(await response.json());
    const { access_token: accessToken, error } = answer;
    if (accessToken) {
      // Runs before the token is returned: if it throws, the whole poll rejects.
      keep(answer);
      return accessToken;
    }
    switch (error) {
      case 'authorization_pending':
        break;
      case 'slow_down':
        // The longer wait lasts for the rest of the poll: 5 becomes 10, and a second slow_down
        // makes it 15.
        interval += MIN_POLL_INTERVAL_SEC;
        log.info({ interval }, 'Device flow: slowing down poll interval');
        break;
      case 'expired_token':
        throw new Error(EXPIRED);
      case 'access_denied':
      // Microsoft's own word for it.
      case 'authorization_declined':
        throw new Error('Authorization was denied by the user.');
      default:
        throw new Error(
          `Device flow error: ${typeof error === 'string' ? error : 'unknown'} — ${JSON.stringify(answer)}`,
        );
    }
  }
  throw new Error(EXPIRED);
}
