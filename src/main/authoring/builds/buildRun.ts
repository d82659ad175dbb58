import { createLogger } from '#main/log/index.ts';
import { endCompileSession } from '../buildState/endings.ts';
import type { ActiveTimeClock } from '../buildState/gates.ts';

export const log = createLogger('compile-agent');

/** A build as its loop holds it. */
export interface BuildRun {
  compileSessionId: string;
  authoringSessionId: string;
  workspaceId: string;
  chatSessionId: string;
  wallClockMaxMs: number;
  /** Aborted as soon as the build has ended, by whatever road. */
  signal: AbortSignal;
  clock: ActiveTimeClock;
}

/** Throws when the build has ended, or ends it now because its working time is up. */
export function assertMayWork({ compileSessionId, clock, wallClockMaxMs, signal }: BuildRun): void {
  signal.throwIfAborted();
  if (clock.elapsedMs >= wallClockMaxMs) endCompileSession(compileSessionId, { state: 'timed_out' });
  signal.throwIfAborted();
}

export const cut = (text: string, cap: number): string =>
  text.length > cap ? `${text.slice(0, cap)}… (truncated)` : text;
