import { eventBus } from '#main/lib/index.ts';
import type { ConnectionConfig } from '#shared/schemas/connectionConfig.ts';
import { friendlyError, sanitize, unfinishedSignIn } from '../bridge/errors/friendlyError.ts';
import { ConnectCancelledError } from '../bridge/lifetime.ts';
import { mcpBridge } from '../bridge/theBridge.ts';
import { logAuditEvent } from './logAuditEvent.ts';

/** The owner could not be signed in to a service. Its message tells why. */
export class SignInError extends Error {
  override readonly name = 'SignInError';
}

/** Connects for the owner, who may be asked to sign in; gives the number of tools. */
export const bringUp = async (connectionId: string, config: ConnectionConfig): Promise<number> =>
  (await mcpBridge.connect(connectionId, config, { anew: true })).length;

export function announceConnected(connectionId: string, toolCount: number, how = ''): void {
  eventBus.emit({ type: 'connection.connected', connectionId, toolCount });
  logAuditEvent(connectionId, 'connect', `${how}${toolCount} tools`);
}

/** Keeps with the connection why it is not up. One that was closed meanwhile did not fail. */
export function recordFailure(connectionId: string, error: unknown): void {
  if (error instanceof ConnectCancelledError) return;
  mcpBridge.setConnectionError(connectionId, error, wordsFor(error));
}

/** Runs the steps that bring a connection up. A failure is recorded and told in words for the owner. */
export async function settingUp<Result>(connectionId: string, steps: () => Promise<Result>): Promise<Result> {
  try {
    return await steps();
  } catch (error) {
    recordFailure(connectionId, error);
    throw new Error(wordsFor(error), { cause: error });
  }
}

/** The reasons of a provider are no failures of a server, whatever words they have in common. */
const wordsFor = (error: unknown): string =>
  error instanceof SignInError
    ? (unfinishedSignIn(error.message) ?? sanitize(error.message))
    : friendlyError(error, 'connect');
