import { eventBus } from '#main/lib/index.ts';
import { createLogger } from '#main/log/index.ts';
import { distillGaps, type GapDistillResult } from './distillGaps.ts';
import { publishOpenGaps } from './gapCards.ts';
import { storeGapSignal, workspacesAskedIn, type GapSignalInput } from './signals.ts';

const log = createLogger('knowledge-gaps');

/** Long enough for the signals of one run to share a pass. */
const DISTILL_DELAY_MS = 60_000;

const inFlight = new Set<string>();
/** The passes that wait, by workspace. Null while background work is not running. */
let timers: Map<string, NodeJS.Timeout> | null = null;

/** Notes that an agent lacked something, once in each run or chat. Never fails. */
export function recordGapSignal(input: GapSignalInput): void {
  try {
    if (storeGapSignal(input)) scheduleGapDistill(input.workspaceId);
  } catch (err) {
    log.warn({ err, kind: input.kind }, 'recordGapSignal failed (non-fatal)');
  }
}

function scheduleGapDistill(workspaceId: string): void {
  if (!timers || timers.has(workspaceId)) return;
  const start = () => {
    timers?.delete(workspaceId);
    void runGapDistillSafe(workspaceId);
  };
  timers.set(workspaceId, setTimeout(start, DISTILL_DELAY_MS).unref());
}

/** A chat may have taught what its owner is still asked on Home. */
const followMemory = ({ sessionId }: { sessionId: string }): void => {
  for (const workspaceId of workspacesAskedIn(sessionId)) publishOpenGaps(workspaceId);
};

/** Lets new signals start a pass, until the returned function is called. */
export function startGapDistills(): () => void {
  timers ??= new Map();
  eventBus.on('memory.saved', followMemory);
  return () => {
    eventBus.off('memory.saved', followMemory);
    for (const timer of timers?.values() ?? []) clearTimeout(timer);
    timers = null;
  };
}

/** Undefined when a pass was running already, or this one failed. */
export async function runGapDistillSafe(workspaceId: string): Promise<GapDistillResult | undefined> {
  if (inFlight.has(workspaceId)) return undefined;
  inFlight.add(workspaceId);
  try {
    return await distillGaps(workspaceId);
  } catch (err) {
    log.warn({ err, workspaceId }, 'knowledge-gap distill failed (non-fatal)');
    return undefined;
  } finally {
    inFlight.delete(workspaceId);
  }
}
