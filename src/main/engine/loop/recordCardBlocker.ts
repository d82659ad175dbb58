import { roomRuns } from '#main/contracts/engine.ts';
import { roomBlockers } from '#main/contracts/roomBlockers.ts';
import { createLogger } from '#main/log/index.ts';
import type { RunRow } from '../runs.ts';
import { readStepEvents } from './stepRow.ts';

const log = createLogger('run-loop');

/**
 * Lets the room note why a run has left its card unresolved. It comes before anybody hears of the run's end:
 * what starts next binds the card at its revision. It reads the stored events, whose secrets are masked.
 */
export function recordCardBlocker({ id, workspaceId, inputs }: RunRow): void {
  if (!inputs.roomResultUpdate) return;
  try {
    const scope = roomRuns.resolveProgramRoomRequestScope(workspaceId, id);
    const card = scope && roomRuns.canonicalRoomResultBinding(workspaceId, id);
    if (!scope || !card) return;
    const { programId } = scope;
    const isMissing = !roomRuns.matchingRoomResolutionReceipt(workspaceId, programId, id);
    const events = readStepEvents(id);
    roomBlockers.persistRoomResolutionBlocker(workspaceId, programId, id, card.id, events, isMissing);
  } catch (err) {
    log.warn({ err, runId: id }, 'What blocks the card of a run could not be recorded');
  }
}
