/*
 * Builds a preview from the output of a passed rehearsal and the acts it held back, or gives
 * undefined when nothing current can be shown.
 */
import { readRun } from '#main/engine/index.ts';
import type { AuthoringSession } from '#shared/schemas/authoringSession.ts';
import type { OutputPreview } from '#shared/schemas/planView.ts';
import { heldBackActs } from './heldBackActs.ts';
import { extractChainArtifact } from './outputJudge.ts';
import { hasMovedOn } from './rehearsalStatus.ts';

/** What the owner will get, as the rehearsal of the draft as it stands has made it. */
export function rehearsedResult(session: AuthoringSession): OutputPreview | undefined {
  const { chainRehearsalRunId: runId, chainRehearsalStatus: status } = session;
  // The stored status can still be 'passed' after an edit until a sync runs, hence the look at the
  // revisions.
  if (!runId || status !== 'passed' || hasMovedOn(session)) return undefined;
  const output = extractChainArtifact(runId)?.output;
  const text = typeof output === 'string' ? output : '';
  const acts = heldBackActs(runId);
  // Held-back acts alone are enough for a preview.
  if (!text && acts.length === 0) return undefined;
  const lastUpdated = readRun(runId)?.endTime ?? session.chainRehearsalCompletedAt ?? '';
  return { kind: 'rehearsed', runId, text, acts, lastUpdated };
}
