import { setTimeout as delay } from 'node:timers/promises';
import { z } from 'zod';
import { desktop } from '#main/contracts/desktop.ts';
import { createLogger } from '#main/log/index.ts';
import type { DeviceLogin } from '#shared/schemas/account.ts';
import { authFetch, authFetchJson } from './authFetch.ts';
import { completeSignIn, requireKeychain, SignInAnswerSchema, type SignIn } from './signInAnswer.ts';

const SLOW_DOWN_SECONDS = 5;

const log = createLogger('github-login');

const DeviceCodeSchema = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  verification_uri: z.url({ protocol: /^https?$/ }),
  interval: z.number().positive().default(5),
  expires_in: z.number().positive().default(900),
});

const PollAnswerSchema = z.union([SignInAnswerSchema, z.object({ error: z.string().min(1) })]);

interface PendingLogin {
  deviceCode: string;
  /** In seconds; grows when the service asks for patience. */
  interval: number;
  /** In seconds. */
  expiresIn: number;
  startedAt: number;
}

/** How the login tells the time and waits; tests hand in their own. */
export interface Timing {
  now(): number;
  wait(milliseconds: number, signal: AbortSignal): Promise<void>;
}

const systemTiming: Timing = {
  now: Date.now,
  wait: (milliseconds, signal) => delay(milliseconds, undefined, { signal }),
};

let pendingLogin: PendingLogin | undefined;
let polling: AbortController | undefined;

/**
 * Starts a login that the owner approves on a page in their browser. The account service on this
 * computer is signed in to in the same way, on a page of its own.
 */
export async function startGithubLogin({ now }: Pick<Timing, 'now'> = systemTiming): Promise<DeviceLogin> {
  requireKeychain();
  cancelGithubLogin();
  const answer = await authFetchJson('/auth/oauth/github/start', {}, DeviceCodeSchema);
  cancelGithubLogin();
  pendingLogin = {
    deviceCode: answer.device_code,
    interval: answer.interval,
    expiresIn: answer.expires_in,
    startedAt: now(),
  };
  try {
    await desktop.openExternal(answer.verification_uri);
  } catch {
    // The reason may quote the address, which can carry a secret.
    log.warn('The browser could not be opened for the sign-in page — the owner gets its address');
  }
  return {
    verificationUri: answer.verification_uri,
    userCode: answer.user_code,
    expiresIn: answer.expires_in,
  };
}

/** Ends the login that waits for the owner's approval, if there is one. */
export function cancelGithubLogin(): void {
  pendingLogin = undefined;
  polling?.abort(new Error('This sign-in was cancelled. Start it again to sign in.'));
}

/** Waits until the owner has approved. One caller waits at a time: a newer one takes over. */
export async function pollGithubLogin({
  signal,
  timing = systemTiming,
}: { signal?: AbortSignal; timing?: Timing } = {}): Promise<SignIn> {
  const login = pendingLogin;
  if (!login) throw new Error('No pending GitHub login — call startGithubLogin first');

  polling?.abort(new Error('This sign-in goes on elsewhere.'));
  const current = new AbortController();
  polling = current;
  const stop = signal ? AbortSignal.any([signal, current.signal]) : current.signal;
  try {
    return completeSignIn(await approval(login, timing, stop));
  } catch (error) {
    // A wait that was aborted says so in words of its own.
    stop.throwIfAborted();
    throw error;
  } finally {
    if (polling === current) polling = undefined;
  }
}

async function approval(login: PendingLogin, timing: Timing, signal: AbortSignal) {
  const deadline = login.startedAt + login.expiresIn * 1000;
  while (timing.now() < deadline) {
    await timing.wait(login.interval * 1000, signal);
    const answer = await ask(login.deviceCode, signal);
    if (answer === null) continue;
    if ('accessToken' in answer) {
      forget(login);
      return answer;
    }
    if (answer.error === 'slow_down') login.interval += SLOW_DOWN_SECONDS;
    else if (answer.error !== 'authorization_pending') {
      forget(login);
      throw new Error(answer.error);
    }
  }
  forget(login);
  throw new Error('GitHub authorization timed out');
}

function forget(login: PendingLogin): void {
  if (pendingLogin === login) pendingLogin = undefined;
}

/** Null when the service gave no answer that counts: the code stays good, so the next poll asks again. */
async function ask(deviceCode: string, signal: AbortSignal) {
  try {
    const response = await authFetch('/auth/oauth/github/poll', { device_code: deviceCode }, { signal });
    const answer: unknown = await response.json();
    return PollAnswerSchema.parse(answer);
  } catch (error) {
    signal.throwIfAborted();
    log.warn({ err: error }, 'Polling for the sign-in failed — asking again');
    return null;
  }
}
