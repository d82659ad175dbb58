/*
 * Compares the verdict of the playbook check with that of the dependency report for one start and
 * writes the result as a single log-only event. The validation is translated first, then both
 * sides are reduced to their blockers and matched by kind and subject. prepareRun calls this for
 * refused starts and for runs already created, so errors are caught here and the start goes its
 * own way.
 */
import type { PlaybookReport } from '#main/contracts/playbookChecks.ts';
import { createLogger } from '#main/log/index.ts';
import type { DependencyReport, Resolution } from '../dependencies/dependencyReport.ts';
import type { RunPreparationRequest } from '../request.ts';
import { fromValidationReport, type TranslatedReport } from './fromValidationReport.ts';
import { recordEvent } from './recordReadiness.ts';

const log = createLogger('readiness-parity');

/**
 * Notes whether the dependency report would have decided as the playbook check did. Without a run the start was
 * refused. Never fails.
 */
export function recordParity(
  request: RunPreparationRequest,
  report: DependencyReport,
  validation: PlaybookReport,
  runId?: string,
): void {
  const { playbookId, workspaceId, mode, force = false } = request;
  try {
    const comparison = compareReadiness(fromValidationReport(validation, { mode, force }), report);
    const { verdict, legacyOnlyReasons, resolverOnlyReasons, sharedReasons, blockingUntranslated } =
      comparison;
    const uncovered = comparison.uncovered.map(({ code }) => code);
    // legacyRefusedThisRun follows from the missing run id and not from the verdict: prepareRun
    // starts a reducer even when the check refuses, and that event can say false beside a blocking
    // verdict. The outcome is 'blocked' as soon as the resolver has a blocker, otherwise the
    // status of the report.
    recordEvent({
      workspaceId,
      runId,
      kind: 'dependency_parity',
      reasonCode: verdict,
      outcome: comparison.resolverBlocks ? 'blocked' : report.status,
      detail: {
        executionMode: mode,
        playbookId,
        forced: force,
        legacyRefusedThisRun: runId === undefined,
        legacyOnly: legacyOnlyReasons,
        resolverOnly: resolverOnlyReasons,
        shared: sharedReasons,
        uncovered,
        blockingUntranslated,
        manifestHash: report.manifestHash,
      },
    });
    // Something keeps runs from starting today that the dependency report would let pass.
    if (legacyOnlyReasons.length + blockingUntranslated.length > 0) {
      // uncovered is logged but doesn't trigger this entry: such findings count only if they also
      // refuse the run, as blockingUntranslated.
      log.info(
        { playbookId, mode, verdict, legacyOnly: legacyOnlyReasons, uncovered, blockingUntranslated },
        'D.2b: enforcement would LOSE coverage on this run — not safe to promote',
      );
    }
  } catch (err) {
    log.warn({ err, playbookId }, 'parity comparison failed — ignored (measurement only)');
  }
}

interface ReadinessComparison {
  /** `legacy` is the check that refuses runs today, `resolver` the dependency report. */
  verdict: 'agree_block' | 'legacy_only_block' | 'resolver_only_block' | 'agree_allow';
  legacyBlocks: boolean;
  resolverBlocks: boolean;
  legacyOnlyReasons: string[];
  resolverOnlyReasons: string[];
  sharedReasons: string[];
  uncovered: TranslatedReport['uncovered'];
  blockingUntranslated: string[];
}

/**
 * Keys look like 'connection:mail'. A second blocker with the same key replaces the reason of the
 * first, and findings that only degrade or inform are dropped.
 */
const blockersOf = (resolutions: readonly Resolution[]): ReadonlyMap<string, string> =>
  new Map(
    resolutions
      .filter(({ severity }) => severity === 'blocking')
      .map(({ kind, subject, reasonCode }) => [`${kind}:${subject}`, reasonCode]),
  );

/** Whether both would let the run begin, and if not, over what they differ. */
export function compareReadiness(
  { resolutions, blocks, uncovered, blockingUntranslated }: TranslatedReport,
  report: Pick<DependencyReport, 'resolutions'>,
): ReadinessComparison {
  const legacy = blockersOf(resolutions);
  const resolver = blockersOf(report.resolutions);
  // Different things can fail for the same reason, so codes are listed once: two missing tools
  // give one 'tool_unavailable'.
  const reasonsOf = (from: ReadonlyMap<string, string>, isWanted: (key: string) => boolean) =>
    unique([...from].filter(([key]) => isWanted(key)).map(([, reasonCode]) => reasonCode));

  // A refusal for 'agent-not-found' yields no resolution, so legacy is empty and blocks alone
  // makes this true. With no resolver blocker the verdict is then legacy_only_block with empty
  // legacyOnlyReasons.
  const legacyBlocks = blocks || legacy.size > 0;
  const resolverBlocks = resolver.size > 0;
  return {
    verdict: verdictOf(legacyBlocks, resolverBlocks),
    legacyBlocks,
    resolverBlocks,
    legacyOnlyReasons: reasonsOf(legacy, (key) => !resolver.has(key)),
    resolverOnlyReasons: reasonsOf(resolver, (key) => !legacy.has(key)),
    sharedReasons: reasonsOf(legacy, (key) => resolver.has(key)),
    uncovered,
    blockingUntranslated: unique(blockingUntranslated),
  };
}

function verdictOf(legacyBlocks: boolean, resolverBlocks: boolean): ReadinessComparison['verdict'] {
  if (legacyBlocks) return resolverBlocks ? 'agree_block' : 'legacy_only_block';
  return resolverBlocks ? 'resolver_only_block' : 'agree_allow';
}

const unique = (codes: readonly string[]): string[] => [...new Set(codes)];
