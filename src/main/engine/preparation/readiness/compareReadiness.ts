/*
 * Sets the blockers of the playbook check against those of the dependency report and sorts them
 * into reasons on one side, on the other, or on both. Both sides are reduced to maps keyed by kind
 * and subject, so a match means the same thing is blocked, even where the two give different
 * reason codes.
 */
import type { DependencyReport, Resolution } from '../dependencies/dependencyReport.ts';
import type { TranslatedReport } from './fromValidationReport.ts';

export interface ReadinessComparison {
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
 * Two blockers on the same thing share a key, and the later one's reason code is kept.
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
  const reasonsOf = (from: ReadonlyMap<string, string>, isWanted: (key: string) => boolean) =>
    unique([...from].filter(([key]) => isWanted(key)).map(([, reasonCode]) => reasonCode));

  // blocks also covers a refusal whose findings have no resolution, so an empty map doesn't mean
  // that the check would pass.
  const legacyBlocks = blocks || legacy.size > 0;
  const resolverBlocks = resolver.size > 0;
  // agree_block says only that both refuse: mail blocked by one and crm by the other gives that
  // verdict with no shared reasons.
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
