import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { localAccountService, type LocalAccountService } from '#main/contracts/accountService.ts';
import { provide } from '#main/contracts/service.ts';
import { createLogger } from '#main/log/index.ts';
import { randomSecret } from './secrets.ts';
import type { ServiceSettings } from './settings.ts';

const log = createLogger('account-service');

/** Long, because a first start on a slow or busy computer is. A program that ends is noticed at once. */
const startTimeoutMs = 90_000;
/** A service that lived shorter than this is started by the next call only, so that it cannot fail in a loop. */
const steadyAfterMs = 5000;

export class AccountServiceError extends Error {
  override readonly name = 'AccountServiceError';
}

export interface LocalAccountServiceHost extends LocalAccountService {
  stop(): Promise<void>;
}

interface HostOptions {
  dataDir: string;
  nodePath?: string;
}

/** Resolves with the port once the program listens. */
async function readPort(child: ChildProcessWithoutNullStreams): Promise<number> {
  const signal = AbortSignal.timeout(startTimeoutMs);
  const lines = createInterface({ input: child.stdout });
  const ended = once(child, 'exit', { signal }).then(([code]) => {
    throw new Error(`It ended with ${String(code)} before it listened`);
  });
  const [line] = (await Promise.race([once(lines, 'line', { signal }), ended])) as [string];
  return (JSON.parse(line) as { port: number }).port;
}

/** Runs the account service as a process of its own, from the first call until `stop()`. */
export function createLocalAccountService({
  dataDir,
  nodePath = process.execPath,
}: HostOptions): LocalAccountServiceHost {
  const secret = randomSecret();
  const documentsSecret = randomSecret();
  let run: { child: ChildProcessWithoutNullStreams; origin: Promise<string> } | null = null;
  let port = 0;
  let stopped = false;

  async function waitForOrigin(child: ChildProcessWithoutNullStreams): Promise<string> {
    const settings: ServiceSettings = { file: join(dataDir, 'accounts.db'), secret, documentsSecret, port };
    child.stdin.write(`${JSON.stringify(settings)}\n`);
    try {
      port = await readPort(child);
      return `http://127.0.0.1:${port}`;
    } catch (cause) {
      child.kill();
      if (run?.child === child) run = null;
      throw new AccountServiceError('Signing in could not be prepared. Restart Tavrin and try again.', {
        cause,
      });
    }
  }

  function start() {
    mkdirSync(dataDir, { recursive: true });
    const child = spawn(nodePath, [fileURLToPath(new URL('main.ts', import.meta.url))], {
      windowsHide: true,
    });
    const startedAt = Date.now();
    createInterface({ input: child.stderr }).on('line', (line) => log.warn(line));
    child.on('error', (err) => log.error({ err }, 'The account service on this computer failed'));
    // Writing to a program that has just ended fails here; its end is what counts.
    child.stdin.on('error', () => {});
    child.on('exit', (code, signal) => {
      if (run?.child !== child) return;
      run = null;
      log.warn({ code, signal }, 'The account service on this computer ended by itself');
      if (Date.now() - startedAt > steadyAfterMs) getOrigin().catch((err: unknown) => log.error({ err }));
    });
    return { child, origin: waitForOrigin(child) };
  }

  async function getOrigin(): Promise<string> {
    if (stopped) throw new AccountServiceError('Tavrin is closing.');
    run ??= start();
    return run.origin;
  }

  return {
    baseUrl: async () => `${await getOrigin()}/${secret}`,
    documentUrl: async (document) => `${await getOrigin()}/${documentsSecret}/${document}`,
    async stop() {
      stopped = true;
      const child = run?.child;
      run = null;
      if (!child || child.exitCode !== null || child.signalCode !== null) return;
      const ended = once(child, 'exit');
      child.kill();
      await ended;
    },
  };
}

/** Offers the account service on this computer, which starts when it is first needed. Returns what stops it. */
export function provideLocalAccountService(dataDir: string): () => Promise<void> {
  const accounts = createLocalAccountService({ dataDir });
  provide(localAccountService, accounts);
  return () => accounts.stop();
}
