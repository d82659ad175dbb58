/*
 * Records and publishes a compile_start_suggested event for a session, unless a check speaks
 * against it. The checks run in order, for live steps, compile errors and a recent suggestion, and
 * the first that applies becomes the skippedReason.
 */
import { createLogger } from '#main/log/index.ts';
import { hasRecentCompileStartSuggested, recordAndPublish } from '../events/eventLog.ts';
import { stepStateService } from '../steps/stepStateService.ts';

const log = createLogger('compile-cta-emitter');

/**
 * Five minutes, passed in place of the shorter default of hasRecentCompileStartSuggested.
 */
const QUIET_MS = 300_000;

type Suggestion =
  | { emitted: true; stepCount: number }
  | { emitted: false; skippedReason: 'no_live_steps' | 'has_compile_errors' | 'recently_emitted' | 'error' };

/** Offers the owner to test a plan that has compiled without errors. Never fails. */
export function maybeEmitCompileStartSuggested({
  authoringSessionId,
  compileErrorCount = 0,
}: {
  authoringSessionId: string;
  compileErrorCount?: number;
}): Suggestion {
  try {
    const stepCount = stepStateService.countLive(authoringSessionId);
    if (stepCount === 0) return { emitted: false, skippedReason: 'no_live_steps' };
    if (compileErrorCount > 0) {
      log.info({ authoringSessionId }, 'compile_start_suggested skipped — compile result has soft errors');
      return { emitted: false, skippedReason: 'has_compile_errors' };
    }
    // The stored events are the only memory of earlier suggestions: what is recorded below is what
    // this finds next time. A lookup that fails reads as "none recent" and lets the suggestion
    // through.
    if (hasRecentCompileStartSuggested(authoringSessionId, QUIET_MS)) {
      log.info({ authoringSessionId }, 'compile_start_suggested dedup — skipping');
      return { emitted: false, skippedReason: 'recently_emitted' };
    }
    const summary =
      stepCount === 1
        ? 'Test the 1-step plan against your sample input.'
        : `Test the ${stepCount}-step plan end-to-end against your sample input.`;
    recordAndPublish(authoringSessionId, 'compile_start_suggested', {
      authoringSessionId,
      summary,
      stepCount,
    });
    log.info({ authoringSessionId, stepCount }, 'published compile_start_suggested');
    return { emitted: true, stepCount };
  } catch (err) {
    log.warn(
      { err, authoringSessionId },
      'maybeEmitCompileStartSuggested failed (non-fatal — Start CTA can still be triggered manually)',
    );
    // Errors from counting or recording end here as a result, so a caller needs no catch.
    return { emitted: false, skippedReason: 'error' };
  }
}
